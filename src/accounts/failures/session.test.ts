import { describe, expect, test } from 'vitest';
import { MiB } from '../../base/sizes.ts';
import { esFalloDeSesion, esSesionCaidaCodex } from './session.ts';

test.each<[string | undefined, number, boolean]>([
  ['Error: Not logged in · Please run /login', 0, true],
  ['  "Please run `/login`"', 0, true],
  ['claude: run `codex login` first', 0, true],
  ['Invalid API key', 400, true],
  ['The session has expired', 0, true],
  ['Failed to authenticate: OAuth token revoked. Log in again.', 403, true],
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
