import { describe, expect, test } from 'vitest';
import { MiB } from '../../base/sizes.ts';
import { CASAS_SESION } from '../houses.ts';
import {
  esFalloDeSesion,
  esFraseDeSuscripcion,
  esMensajeDeSesion,
  esSesionCaidaCodex,
  saysSignedOut,
} from './session.ts';
import { signedOutSentence, subscriptionSentences } from './session-sentences.ts';

test.each<[string | undefined, number, boolean]>([
  ['Error: Not logged in · Please run /login', 0, true],
  ['  "Please run `/login`"', 0, true],
  ['claude: run `codex login` first', 0, true],
  ['Invalid API key', 400, true],
  ['The session has expired', 0, true],
  ['The page said: you are not logged in', 0, false],
  ['API Error: not logged in', 0, true],
  ['Page title: not logged in', 0, false],
  ['Error:\nnot logged in', 0, false],
  [`Not logged in ${'x'.repeat(300)}`, 0, false],
  ['x'.repeat(5000), 401, true],
  ['Forbidden', 403, false],
  ['Unauthorized', 0, false],
  [undefined, 0, false],
  ['{"type":"error","error":{"type" : "authentication_error"}}', 0, true],
  ['{"code":"invalid_api_key"}', 0, true],
  ['{"message": "Not logged in."}', 0, true],
  ['{"message":"the page says not logged in"}', 0, false],
  ['{"a":"not logged in"}', 0, false],
  [JSON.stringify({ message: 'it read {"type":"authentication_error"}' }), 0, false],
])('the provider has no session (%#)', (diagnostic, status, expected) => {
  expect(esFalloDeSesion(diagnostic, status)).toBe(expected);
});

describe("the application's own sentences", () => {
  const wrapped = (sentence: string) => `↻ ${sentence} — sigo desde donde se quedó.`;

  test.each(['a.es', 'panel.cuentas.example.com:8443', `${'long-label.'.repeat(22)}example.com`])(
    'are recognised inside the words of a continuation, with the panel at %s',
    (host) => {
      for (const house of CASAS_SESION) {
        for (const sentence of Object.values(subscriptionSentences(house, `${host}/modelos`)).map(wrapped)) {
          expect([esMensajeDeSesion(sentence), esFraseDeSuscripcion(sentence)], sentence).toEqual([true, true]);
        }
        const signedOut = wrapped(signedOutSentence(house, `${host}/modelos`));
        expect([esMensajeDeSesion(signedOut), esFraseDeSuscripcion(signedOut)]).toEqual([true, false]);
      }
    },
  );

  test('are content when a longer text quotes them', () => {
    const { final, rotada } = subscriptionSentences('claude', 'a.es/modelos');
    for (const sentence of [final, rotada, signedOutSentence('claude', '')]) {
      expect(esMensajeDeSesion(sentence.padEnd(330, ' y'))).toBe(false);
      expect(esMensajeDeSesion(sentence.padEnd(2000, ' y'))).toBe(false);
    }
    expect(esMensajeDeSesion(undefined)).toBe(false);
  });

  test('of a house that is connected in the service count only for that house', () => {
    const sentence = signedOutSentence('kimi', 'a.es/modelos');
    expect(saysSignedOut(sentence, 'kimi')).toBe(true);
    expect(saysSignedOut(sentence, 'glm')).toBe(false);
    expect(esMensajeDeSesion(sentence)).toBe(false);
  });
});

describe("Codex's session", () => {
  test.each<[string[] | string | undefined, boolean]>([
    [['unexpected status 401 Unauthorized'], true],
    ['Your refresh token was already used.', true],
    [['stream ended', 'token_expired'], true],
    [['Your access token could not be refreshed'], true],
    [['mcp__github__search failed:\n401 Unauthorized'], false],
    [['codex_core::mcp_connection_manager: not logged in'], false],
    [['Session expired. Please reauthenticate.'], false],
    [['MCP server gave 401', 'You were signed out'], true],
    [['request 14012 failed'], false],
    [undefined, false],
  ])('by the events %j', (events, gone) => {
    expect([esSesionCaidaCodex(events), esSesionCaidaCodex(events, false, true)]).toEqual([gone, gone]);
  });

  const MCP_RECORD = 'ERROR rmcp::transport: worker quit\n  401 Unauthorized\n  access token could not be refreshed';

  test.each<[string, boolean, boolean]>([
    [MCP_RECORD, false, false],
    [`${MCP_RECORD}\n2026-01-01T10:00:00.1Z ERROR codex_core::auth: 401 Unauthorized`, true, false],
    [`${MCP_RECORD}\r\nError: not logged in`, true, false],
    [`${MCP_RECORD}\nunexpected status 401`, true, false],
    ['ERROR codex_login: access token could not be refreshed', true, true],
    ['Your authentication session could not be refreshed', true, true],
    ['WARN codex_otel::exporter: 401 Unauthorized', false, false],
    ['WARN codex_core_extra: ERROR codex_core: access token could not be refreshed', false, false],
    ['INFO codex_core::shell: the page says signed out', false, false],
    ['ERROR codex_api: unauthorised', false, false],
    ['OAuth probe returned 401', false, false],
    ['session expired (HTTP 404)', false, false],
    ['', false, false],
  ])('by the standard error %j', (stderr, broad, strict) => {
    expect([esSesionCaidaCodex(stderr, true), esSesionCaidaCodex(stderr, true, true)]).toEqual([broad, strict]);
  });

  test.each([' ', '\n', 'ERROR ', 'ERROR a', '2026-01-01T', 'refresh token '])('survives a flood of %j', (piece) => {
    const flood = piece.repeat(MiB / piece.length);
    expect([esSesionCaidaCodex(flood, true), esSesionCaidaCodex([flood])]).toEqual([false, false]);
  });
});
