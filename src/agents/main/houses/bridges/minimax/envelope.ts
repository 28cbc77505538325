// MiniMax's errors: what counts as one, and what the CLI may read of it.
import { type Fields, isRecord, parseJson, recordOf, textOf } from '../../../../../base/json.ts';
import { isContextError } from '../envelope.ts';

const TIPOS = new Set([
  'invalid_request_error',
  'authentication_error',
  'permission_error',
  'not_found_error',
  'request_too_large',
  'rate_limit_error',
  'api_error',
  'overloaded_error',
]);

export function tipoDe(value: unknown): string {
  const type = textOf(recordOf(recordOf(value).error).type);
  return TIPOS.has(type) ? type : 'api_error';
}

function hasFailed({ base_resp }: Fields): boolean {
  return !(isRecord(base_resp) && (base_resp.status_code === 0 || base_resp.status_code === '0'));
}

export function esErrorJSON(value: unknown): boolean {
  if (!isRecord(value)) return false;
  return (
    value.type === 'error' || Object.hasOwn(value, 'error') || (Object.hasOwn(value, 'base_resp') && hasFailed(value))
  );
}

/** What an answer with an error status says, in the bridge's own words: MiniMax's never reach the CLI. */
export function errorMessage(status: number, body: string): string {
  const { error, message } = recordOf(parseJson(body));
  const said = isRecord(error) ? error.message : message;
  return status === 400 && isContextError(textOf(said)) ? 'prompt is too long' : `MiniMax ${status}`;
}
