/*
 * Checks that a sign-in is offered only with xAI's own device page and the very code shown; most
 * rows spoil a single part of a valid pair.
 */
import { expect, test } from 'vitest';
import { isDeviceAuth } from './device-code.ts';

const code = 'AB12-CD34';
const PAGE = 'https://accounts.x.ai/oauth2/device';

// The code in the address is upper-cased before comparing, so `ab12-cd34` there matches, while the
// code beside it must already be upper-case with its hyphen. A user name needs a row because the
// origin of a URL leaves it out.
test.each([
  ['as xAI sends it', `${PAGE}?user_code=${code}`, code, true],
  ['a lower-case code in the address', `${PAGE}?user_code=ab12-cd34`, code, true],
  ['a lower-case code', `${PAGE}?user_code=ab12-cd34`, 'ab12-cd34', false],
  ['a code of another form', `${PAGE}?user_code=AB12CD34`, 'AB12CD34', false],
  ['the address of another code', `${PAGE}?user_code=AB12-CD35`, code, false],
  ['a second parameter', `${PAGE}?user_code=${code}&next=https://evil.com`, code, false],
  ['the code twice', `${PAGE}?user_code=${code}&user_code=${code}`, code, false],
  ['another path', `${PAGE}/x?user_code=${code}`, code, false],
  ['a fragment', `${PAGE}?user_code=${code}#a`, code, false],
  ['a user name', `https://a@accounts.x.ai/oauth2/device?user_code=${code}`, code, false],
  ['another host', `https://accounts.x.ai.evil.com/oauth2/device?user_code=${code}`, code, false],
  ['no encryption', `http://accounts.x.ai/oauth2/device?user_code=${code}`, code, false],
  ['no address', 'hola', code, false],
  ['nothing', undefined, undefined, false],
])('%s', (_, url, code, isValid) => {
  expect(isDeviceAuth({ url, code })).toBe(isValid);
});
