// The user's key to the accounts service.

export const NOT_CONFIGURED = 'subscriptions_not_configured';

const KEY = /^zuv_[\w-]{20,}$/;
const KEY_SHAPED = /zuv_[\w-]+/g;
const BULLETS = '••••••';

/** The trimmed key. Throws "invalid_api_key". */
export function validateApiKey(text: unknown): string {
  const key = typeof text === 'string' ? text.trim() : '';
  if (!KEY.test(key)) throw new Error('invalid_api_key');
  return key;
}

/** Hides this key alone, so that the service's codes, which begin alike, stay readable. */
export const hideKey = (text: string, key: string): string => (key ? text.replaceAll(key, BULLETS) : text);

export const hideAnyKey = (text: string): string => text.replace(KEY_SHAPED, BULLETS);

export function requireKey(key: string): string {
  if (!key) throw new Error(NOT_CONFIGURED);
  return key;
}
