/*
 * Feeds small written samples to the four readers of this folder: the sign-in file, the billing
 * answer, the device code and the model listing. The readers take text or parsed values, so
 * nothing here starts a program or opens a connection. Most samples are near misses, and their
 * rows expect the reader to answer with its empty result instead of a guess or an exception.
 */
import { expect, test } from 'vitest';
import { parseAuthStore } from './auth-store.ts';
import { parseBillingResult } from './billing.ts';
import { parseDeviceAuthOutput } from './device-auth.ts';
import { parseModelsText } from './model-list.ts';

const AUTH = 'https://auth.invalid';
const ACCOUNTS = 'https://accounts.invalid';
const END = '2026-02-01T00:00:00Z';

const browser = { auth_mode: 'oidc', key: 'token', email: 'a@b.c', user_id: 'u1' };
const apiKey = { auth_mode: 'api_key', key: 'xai-1', email: null };

test.each([
  ['a sign-in in the browser', { [`${AUTH}::client-1`]: browser }, 'a@b.c', 'oidc'],
  ['a key behind a blank one', { [AUTH]: { ...browser, key: ' ' }, 'xai::api_key': apiKey }, '', 'api_key'],
  ['an unknown mode', { 'xai::api_key': { ...apiKey, auth_mode: 'other' } }, '', ''],
  ['an address that only begins alike', { [`${AUTH}.evil.com`]: browser }, '', ''],
  ['a list', [browser], '', ''],
])('the sign-in of a file with %s', (_case, store, email, authMode) => {
  // An empty mode in a row stands for signed out, so one column gives both `authMode` and
  // `loggedIn`.
  expect(parseAuthStore(store, AUTH)).toMatchObject({ loggedIn: authMode !== '', email, authMode });
});

const page = (rest: string) => `Open ${ACCOUNTS}/oauth2/device${rest} now.\n`;
/**
 * The bold codes around the code would break the match if they were not stripped first, and the
 * small letters show that the code comes out in capitals.
 */
const CONFIRM = 'Confirm this code in your browser:\n\n  \x1b[1mabcd-12ef\x1b[0m\n';

test.each([
  ['the code before the address', CONFIRM + page('?user_code=ABCD-12EF'), true],
  ['a bare address first', page('') + page('?user_code=abcd-12ef') + CONFIRM, true],
  ['no code yet', page('?user_code=ABCD-12EF'), false],
  ['another code', page('?user_code=ABCD-12EE') + CONFIRM, false],
  ['a second parameter', page('?user_code=ABCD-12EF&next=//evil') + CONFIRM, false],
  ['a fragment', page('?user_code=ABCD-12EF#x') + CONFIRM, false],
  ['another host', `https://accounts.invalid@evil.com/oauth2/device?user_code=ABCD-12EF\n${CONFIRM}`, false],
])('where a sign-in is confirmed: %s', (_case, output, isFound) => {
  const found = parseDeviceAuthOutput(output, ACCOUNTS);
  expect(found?.code).toBe(isFound ? 'ABCD-12EF' : undefined);
  // Compared in capitals on both sides, because the address keeps the case in which it was
  // printed: the second row has `abcd-12ef` there, while `code` is `ABCD-12EF`.
  if (isFound) expect(found?.url.toUpperCase()).toBe(`${ACCOUNTS}/oauth2/device?user_code=abcd-12ef`.toUpperCase());
});

const monthly = { type: 'USAGE_PERIOD_TYPE_MONTHLY', end: END };
const weekly = { type: 'USAGE_PERIOD_TYPE_WEEKLY' };
/**
 * Without a percentage of its own, the answer is worked out from these: 200 / 800 * 100 = 25.
 */
const amounts = { monthlyLimit: { val: 800 }, used: { val: 200 } };

test.each([
  ['its own percentage', { creditUsagePercent: 37.5, currentPeriod: monthly }, 37.5],
  ['amounts alone', { ...amounts, billingPeriodEnd: END }, 25],
  ['more than the limit', { monthlyLimit: 1, used: 3, billingPeriodEnd: END }, 100],
  ['a zero left out', { isUnifiedBillingUser: true, currentPeriod: weekly, billingPeriodEnd: END }, 0],
  ['no figure at all', { currentPeriod: monthly }, null],
  ['an empty percentage', { creditUsagePercent: null, ...amounts, billingPeriodEnd: END }, null],
  ['an unknown period', { creditUsagePercent: 5, currentPeriod: { type: 'DAILY', end: END } }, null],
  ['a period without facts', { creditUsagePercent: 5, currentPeriod: {}, billingPeriodEnd: END }, null],
  ['two ends, one of them no date', { creditUsagePercent: 5, currentPeriod: monthly, billingPeriodEnd: 'soon' }, null],
  ['no end', { creditUsagePercent: 5 }, null],
])('the usage in a billing answer with %s', (_case, config, usedPercent) => {
  const usage = parseBillingResult({ result: { subscriptionTier: ' ', subscription_tier: 'Heavy ', config } });
  // The blank `subscriptionTier` gives way to `subscription_tier`, which is trimmed to `Heavy`. A
  // null in the table means no usage at all, so the `?? 0` only satisfies the types.
  const figures = { available: true, usedPercent, remainingPercent: 100 - (usedPercent ?? 0), tier: 'Heavy' };
  expect(usage).toEqual(usedPercent === null ? { available: false } : { ...figures, periodEnd: END });
});

test('the models in the listing of the CLI', () => {
  const rows = [
    'You are signed in.',
    'Default model: grok-4',
    'Available models:',
    '  * grok-4 (default)',
    '  - grok-fast',
  ];
  // Joined as on Windows: splitting at the line feed leaves a carriage return on the rows, which
  // the `\s*` at the end of both patterns takes up.
  expect(parseModelsText(rows.join('\r\n'))).toEqual([
    { id: 'grok:grok-4', name: 'grok-4', default: true },
    { id: 'grok:grok-fast', name: 'grok-fast', default: false },
  ]);
  expect(parseModelsText('Default model: grok-4')).toMatchObject([{ id: 'grok:grok-4', default: true }]);
});
