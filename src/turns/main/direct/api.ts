// One exchange with the Messages API.
import { hideKey } from '../../../accounts/main/service/key.ts';
import type { OAuthSession } from '../../../accounts/main/sign-in/index.ts';
import { type Fields, firstText, isRecord, parseJson, recordOf } from '../../../base/json.ts';
import type { Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';

const ANSWER_CAP = 16 * MiB;
const HALF_A_CHARACTER = /\p{Surrogate}/gu;

export const textBlock = (text: string) => ({ type: 'text', text });

/** Cutting a text to a length can split an emoji, and the API refuses the whole request for that. */
const wellFormed = (_key: string, value: unknown) =>
  typeof value === 'string' ? value.replace(HALF_A_CHARACTER, '\ufffd') : value;

export async function callAnthropic(
  { https, endpoints }: Services,
  { access_token }: OAuthSession,
  request: Fields,
  signal: AbortSignal,
): Promise<Fields> {
  const { status, body } = await https({
    url: `${endpoints.anthropicApi}/v1/messages`,
    method: 'POST',
    headers: {
      'content-type': 'application/json',
      authorization: `Bearer ${access_token}`,
      'anthropic-version': '2023-06-01',
      'anthropic-beta': 'oauth-2025-04-20',
    },
    body: JSON.stringify(request, wellFormed),
    timeoutMs: waits.directCall,
    maxBytes: ANSWER_CAP,
    signal,
  });
  const answer = parseJson(body.toString());
  if (status < 200 || status >= 300) {
    const reason = firstText(recordOf(recordOf(answer).error).message) || `Anthropic HTTP ${status}`;
    throw new Error(hideKey(reason, access_token));
  }
  if (!isRecord(answer) || !Array.isArray(answer.content))
    throw new Error('La respuesta de Anthropic no se pudo leer.');
  return answer;
}
