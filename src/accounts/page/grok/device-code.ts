import type { GrokDeviceAuth } from '../../../agents/records.ts';
import { attempt } from '../../../base/answer.ts';
import { recordOf } from '../../../base/json.ts';

const XAI_ACCOUNTS = 'https://accounts.x.ai';
const CODE = /^[A-Z\d]{4}-[A-Z\d]{4}$/;

/** Whether this is xAI's own page, asked for this very code and nothing else. No other address is ever offered. */
export function isDeviceAuth(payload: unknown): payload is GrokDeviceAuth {
  const { url, code } = recordOf(payload);
  if (typeof url !== 'string' || typeof code !== 'string' || !CODE.test(code)) return false;
  const address = attempt(() => new URL(url));
  if (!address || address.origin !== XAI_ACCOUNTS || address.pathname !== '/oauth2/device') return false;
  if (address.username || address.password || address.hash) return false;
  const asked = [...address.searchParams];
  return asked.length === 1 && asked[0]?.[0] === 'user_code' && asked[0][1].toUpperCase() === code;
}
