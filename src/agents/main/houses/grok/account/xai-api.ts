/*
 * Sends one request with the key as a bearer token and sorts the outcome: a failed transport, a
 * status outside 200 to 299 and an answer that is no JSON object each reject with their own
 * sentence.
 */
import { codeOf } from '../../../../../base/answer.ts';
import { type Fields, firstText, isRecord, parseJson, recordOf } from '../../../../../base/json.ts';
import { MiB } from '../../../../../base/sizes.ts';
import { waits } from '../../../../waits.ts';
import type { GrokPorts } from '../parts.ts';
import { grokFailureMessage } from '../wording.ts';

/**
 * By the code of the failure. Other failures are worded by `grokFailureMessage`.
 */
const OWN_LIMITS: Record<string, string> = {
  timeout: 'xAI API request timed out',
  response_too_large: 'xAI response exceeded the safe limit',
};

function transportFailure(failure: unknown): Error {
  return new Error(OWN_LIMITS[codeOf(failure) ?? ''] ?? grokFailureMessage(failure, 'xAI API request failed'));
}

/** The JSON object that xAI's API answers. Rejects with a sentence that may be shown. */
export async function xaiRequestJson(
  { https, endpoints }: Pick<GrokPorts['services'], 'https' | 'endpoints'>,
  path: string,
  key: string,
): Promise<Fields> {
  const { status, body } = await https({
    url: endpoints.xaiApi + path,
    headers: { Authorization: `Bearer ${key}`, Accept: 'application/json', 'User-Agent': 'ZUV-Grok/1' },
    timeoutMs: waits.xaiAnswer,
    maxBytes: 2 * MiB,
  }).catch((failure) => {
    // This catch covers the request alone, so the errors thrown below keep their own wording.
    throw transportFailure(failure);
  });
  const text = body.toString();
  const answer = parseJson(text);
  if (status < 200 || status > 299) {
    const { error, message } = recordOf(answer);
    // The most exact text comes first and the raw body last, so an answer that is not JSON still
    // tells something.
    const detail = grokFailureMessage({ message: firstText(recordOf(error).message, message, error, text) }, '');
    throw new Error(`xAI API request failed (HTTP ${status})${detail && `: ${detail}`}`);
  }
  if (!isRecord(answer)) throw new Error('xAI API returned an invalid response');
  return answer;
}
