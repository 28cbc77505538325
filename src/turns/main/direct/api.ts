// One exchange with the Messages API.
import { isLastingRefusal } from '../../../accounts/failures/refusals.ts';
import { hideKey } from '../../../accounts/main/service/key.ts';
import type { OAuthSession } from '../../../accounts/main/sign-in/index.ts';
import { codeOf, messageOf } from '../../../base/answer.ts';
import { type Fields, firstText, isRecord, numberOf, parseJson, recordOf } from '../../../base/json.ts';
import type { HttpsResponse } from '../../../base/main/https.ts';
import type { Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';
import { type TurnFailure, turnFailure } from '../turn.ts';
import type { DirectPorts } from './ports.ts';

const ANSWER_CAP = 16 * MiB;
const HALF_A_CHARACTER = /\p{Surrogate}/gu;

export const textBlock = (text: string) => ({ type: 'text', text });

/**
 * Replaces half characters. Cutting a text to a length can split an emoji, and the API refuses the whole request for
 * that.
 */
const wellFormed = (_key: string, value: unknown) =>
  typeof value === 'string' ? value.replace(HALF_A_CHARACTER, '\ufffd') : value;

/** The failure of a refused request, in the form in which an agent CLI's comes, so that both are judged alike. */
function refusalOf({ status, headers }: HttpsResponse, said: string, wording: DirectPorts['wording']): TurnFailure {
  const isSpent = status === 429 && headers['anthropic-ratelimit-unified-status'] === 'rejected';
  const message = isSpent
    ? wording.tokenLimitMsg(numberOf(headers['anthropic-ratelimit-unified-reset']) * 1000)
    : wording.friendlyCliError({ result: said || (status < 500 && `Anthropic HTTP ${status}`), status });
  // Too long a conversation may be the turn's own work, so that one is tried anew.
  const lasting = isLastingRefusal({ result: said, status }, { resumed: false, acted: true });
  return turnFailure(message, { providerDiagnostic: said, providerStatus: status, ...(lasting && { lasting }) });
}

export async function callAnthropic(
  { https, endpoints }: Services,
  wording: DirectPorts['wording'],
  { access_token }: OAuthSession,
  request: Fields,
  signal: AbortSignal,
): Promise<Fields> {
  const response = await https({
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
  }).catch((failure) => {
    const reason = codeOf(failure) ?? messageOf(failure);
    throw turnFailure(`No se pudo hablar con Claude (${reason}). Comprueba la conexión.`, { offline: true });
  });
  const answer = parseJson(response.body.toString());
  if (response.status < 200 || response.status >= 300) {
    const said = hideKey(firstText(recordOf(recordOf(answer).error).message), access_token);
    throw refusalOf(response, said, wording);
  }
  if (!isRecord(answer) || !Array.isArray(answer.content))
    throw new Error('La respuesta de Anthropic no se pudo leer.');
  return answer;
}
