// Questions to the Anthropic API in the name of a Claude subscription.
import { attemptAsync } from '../../../base/answer.ts';
import { type Fields, isRecord, parseJson, recordOf } from '../../../base/json.ts';
import type { Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';

export const USAGE_PATH = '/api/oauth/usage';

export interface AnthropicQuestion {
  /** The path, with its query if it has one. */
  path: string;
  /** An OAuth access token. Without one nothing is sent. */
  token: string;
  timeoutMs: number;
  /** Headers beside those that every such request carries. */
  headers?: Record<string, string>;
}

/** The JSON object of an answer with status 200, else null. Never rejects. */
export async function askAnthropic(
  { https, endpoints }: Pick<Services, 'https' | 'endpoints'>,
  { path, token, timeoutMs, headers }: AnthropicQuestion,
): Promise<Fields | null> {
  if (!token) return null;
  const response = await attemptAsync(() =>
    https({
      url: endpoints.anthropicApi + path,
      method: 'GET',
      headers: {
        Authorization: `Bearer ${token}`,
        'anthropic-beta': 'oauth-2025-04-20',
        'anthropic-client-platform': 'cli',
        ...headers,
      },
      timeoutMs,
      maxBytes: 4 * MiB,
    }),
  );
  const answer = response?.status === 200 ? parseJson(response.body.toString()) : undefined;
  return isRecord(answer) ? answer : null;
}

/** How much of a usage window is used, as a whole percent from 0 to 100; null when it does not say. */
export function windowPercent(window: unknown): number | null {
  const { utilization } = recordOf(window);
  return typeof utilization === 'number' ? Math.max(0, Math.min(100, Math.round(utilization))) : null;
}
