// Anthropic's errors, as the bridges word them for the CLI.
const TIPO_ERROR = new Map([
  [400, 'invalid_request_error'],
  [401, 'authentication_error'],
  [403, 'permission_error'],
  [404, 'not_found_error'],
  [413, 'request_too_large'],
  [429, 'rate_limit_error'],
  [529, 'overloaded_error'],
]);

export const errorTypeOf = (status: number): string =>
  TIPO_ERROR.get(status) ?? (status >= 500 ? 'api_error' : 'invalid_request_error');

export const errorEnvelope = (type: string, message: string): string =>
  JSON.stringify({ type: 'error', error: { type, message } });

const CONTEXTO = new RegExp(
  [
    'input length|too long|too many tokens',
    'context[ _](?:length|window|size)',
    'maximum.{0,20}tokens',
    'exceed(?:s|ed)?.{0,20}(?:length|tokens?|context)',
  ].join('|'),
  'i',
);

/** Whether the conversation is too long for the model. The CLI compacts it when it reads "prompt is too long". */
export const isContextError = (message: string): boolean => CONTEXTO.test(message);
