/*
 * Feeds a mixed standard error to `spokenIn` and checks that only the CLI's own words and the
 * refused sign-in come through, unchanged and in order.
 */
import { expect, it } from 'vitest';
import { spokenIn } from './spoken.ts';

const TIME = '2026-12-26T21:42:22.384986Z';
const REFUSED = `${TIME} ERROR codex_login::auth::manager: Failed to refresh token status=401 Unauthorized\n`;
const GONE = 'Error: thread/resume: thread/resume failed: no rollout found for thread id 01a2b44e (code -32600)\n';

it('keeps what the CLI says, and of its log only a refused sign-in', () => {
  // The slow statement spans two lines, and the second has no time stamp. A filter by single lines
  // would let `quota` through as if the CLI had said it.
  const printed = [
    'WARNING: proceeding, even though we could not create PATH aliases: Cannot create Codex helper binaries\n',
    `${TIME} ERROR codex_models_manager::manager: failed to refresh available models: unexpected status 404 Not Found\n`,
    `${TIME}  WARN codex_mcp_startup: MCP server unavailable server_name="codex_apps" reason="HTTP 401 Unauthorized"\n`,
    REFUSED,
    `${TIME}  WARN sqlx::query: slow statement: db.statement="SELECT\nquota" slow_threshold=1s\n`,
    `${TIME} ERROR codex_core::session: failed to record rollout items: thread 01a2b44e-06f7 not found\n`,
    GONE,
  ];
  expect(spokenIn(printed.join(''), false)).toBe(REFUSED + GONE);
});
