/*
 * Drives the web usage reader against a pretended server, a real session file and a clock that
 * moves only when told, and checks which account's figures `para` gives. `open` builds that world
 * afresh for each test; `begin` fills in the accounts, signs in and starts the reader. From there
 * a test changes the server's answers or the session file, advances the clock and asks `para`
 * again. The answers tell two cases apart: null for an account whose figures are too old,
 * undefined where there is no account to speak of.
 */
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../../../test/context.ts';
import { MINUTE } from '../../../../base/durations.ts';
import type { HttpsRequest } from '../../../../base/main/https.ts';
import { createWebUsage } from './index.ts';

const [SID, OTHER] = ['a'.repeat(64), 'b'.repeat(64)];

function open() {
  const server = { accounts: [] as object[], usage: [] as object[], status: 200, asked: [] as string[] };
  const https = async ({ url, headers }: HttpsRequest) => {
    const route = url.split('/').at(-1) ?? '';
    // Keeps the route and the ninth character of the cookie, which here is the first of the sid:
    // `bootstrap a` for SID, `usage b` for OTHER.
    server.asked.push(`${route} ${headers?.cookie?.slice(8, 9)}`);
    // The server runs 500 seconds ahead of the test's clock, so times in its answers must come
    // from `at`, not from the local clock.
    const now = Math.floor(context.clock.now() / 1_000) + 500;
    const body = Buffer.from(
      JSON.stringify({
        [route === 'usage' ? 'usage' : 'accounts']: server[route === 'usage' ? 'usage' : 'accounts'],
        now,
      }),
    );
    return { status: server.status, headers: {}, body };
  };
  const context = testContext({ services: { https } });
  const folder = join(context.profile, 'root', 'secrets');
  mkdirSync(folder, { recursive: true });
  let revision = 1_000;
  function sign(text: string): void {
    const file = join(folder, 'vps-session.json');
    writeFileSync(file, text);
    // Each write gets a modification time ten seconds after the last, so that two writes in quick
    // succession still differ in it.
    revision += 10;
    utimesSync(file, revision, revision);
  }
  const signIn = (sid = SID) => sign(JSON.stringify({ sid }));
  const excluded = new Set<number>();
  const web = createWebUsage(context, { alCambiar: vi.fn(), excluye: (_provider, _model, id) => excluded.has(id) });
  /** Seconds on the server's clock. */
  const at = (minutes = 0) => Math.floor(context.clock.now() / 1_000) + 500 + minutes * 60;
  const reading = (session: number | string, week: number, readAt = at()) => ({
    read_at: readAt,
    windows: [
      { kind: 'session', used_pct: session, reset_at: at(60) },
      { kind: 'week', used_pct: week, reset_at: at(9_000) },
    ],
  });
  // The session figure follows the id: account 2 has used 20 percent of its session, and 5 of its
  // week.
  const account = (id: number, changes: object = {}) => ({
    id,
    provider: 'claude',
    status: 'Conectada',
    orden: id,
    usage: reading(id * 10, 5),
    ...changes,
  });
  async function begin(accounts: object[]) {
    server.accounts = accounts;
    signIn();
    web.arranca();
    await context.clock.advance(0);
  }
  return { ...context, server, sign, signIn, excluded, web, at, reading, account, begin };
}

// Account 4 comes first by `orden` but is paused, and account 1 has a `cupo_hasta` ten minutes
// ahead, so 2 is chosen. With 2 excluded it is 3, and after eleven minutes 1 is free again and
// goes before it.
test('the number is that of the account that the engine would use', async () => {
  const t = open();
  await t.begin([
    t.account(1, { cupo_hasta: t.at(10) }),
    t.account(2),
    t.account(3),
    t.account(4, { orden: 0, paused: '1' }),
  ]);
  expect(t.web.para('claude-opus-5')).toMatchObject({ cuenta: 2, session: 20, weekly: 5, usedPercent: 20 });
  t.excluded.add(2);
  expect(t.web.para('claude-opus-5')).toMatchObject({ cuenta: 3 });
  await t.clock.advance(11 * MINUTE);
  expect(t.web.para('claude-opus-5')).toMatchObject({ cuenta: 1 });
  expect([t.web.para('gpt-5.5'), t.web.para('gemini:x'), t.web.etiqueta('gpt-5.5')]).toEqual([
    undefined,
    undefined,
    'ChatGPT',
  ]);
});

test('a number that may be wrong is not shown', async () => {
  const t = open();
  const reset = { kind: 'session', used_pct: 80, reset_at: t.at(-1) };
  const week = { kind: 'week', used_pct: '30.4', reset_at: 0 };
  await t.begin([t.account(1, { usage: { read_at: t.at(-5), windows: [reset, week] } })]);
  // The session's reset passed a minute ago, so its 80 percent no longer holds. The week's text
  // '30.4' is read as 30, and its reset of 0 does not count as passed.
  expect(t.web.para('claude-opus-5')).toMatchObject({ session: null, weekly: 30, usedPercent: 30 });
  t.server.status = 500;
  // The reading was five minutes old at the start. With the server failing it is not replaced, and
  // is 31 minutes old here.
  await t.clock.advance(26 * MINUTE);
  expect(t.web.para('claude-opus-5')).toBeNull();
});

test('a partial reading keeps the old bars, with their own age', async () => {
  const t = open();
  await t.begin([t.account(1)]);
  t.server.usage = [{ id: 1, usage: { read_at: t.at(6), parcial: true, windows: [] } }];
  await t.clock.advance(5 * MINUTE);
  expect(t.web.para('claude-opus-5')).toMatchObject({ session: 10 });
  // Now 31 minutes have passed: the bars are that old, the partial reading only 25. Null shows
  // that the partial one did not make the bars look younger.
  await t.clock.advance(26 * MINUTE);
  expect(t.web.para('claude-opus-5')).toBeNull();
});

test('another session shows nothing of the one before it, and a refused one asks no more', async () => {
  const t = open();
  await t.begin([t.account(1)]);
  t.signIn(OTHER);
  expect(t.web.para('claude-opus-5')).toBeUndefined();
  await t.clock.advance(0);
  expect(t.server.asked).toEqual(['bootstrap a', 'usage a', 'bootstrap b', 'usage b']);
  t.server.status = 401;
  // The refused question is the fifth. Twenty more minutes add none.
  await t.clock.advance(5 * MINUTE);
  await t.clock.advance(20 * MINUTE);
  expect([t.server.asked.length, t.web.para('claude-opus-5')]).toEqual([5, undefined]);
  t.server.status = 200;
  t.signIn();
  t.web.para('claude-opus-5');
  await t.clock.advance(1);
  expect(t.web.para('claude-opus-5')).toMatchObject({ cuenta: 1 });
});

test('a session file caught half written costs nothing when it is whole again', async () => {
  const t = open();
  await t.begin([t.account(1)]);
  t.sign('{"sid":"aaa');
  expect(t.web.para('claude-opus-5')).toMatchObject({ cuenta: 1 });
  await t.clock.advance(5_000);
  t.signIn();
  await t.clock.advance(10_000);
  // Still the two questions of `begin`: the broken file neither ended the session nor caused a new
  // sign-in.
  expect([t.web.para('claude-opus-5'), t.server.asked.length]).toEqual([expect.objectContaining({ cuenta: 1 }), 2]);
  t.sign('');
  t.web.para('claude-opus-5');
  await t.clock.advance(5_000);
  t.signIn();
  t.web.para('claude-opus-5');
  await t.clock.advance(3_000);
  // The whole file in between must end the first broken spell. The check three seconds from here
  // comes eleven seconds after the empty file, yet the account is still shown; eight seconds later
  // this second spell has itself lasted eleven, and it is gone.
  t.sign('{');
  t.web.para('claude-opus-5');
  await t.clock.advance(3_000);
  expect(t.web.para('claude-opus-5')).toMatchObject({ cuenta: 1 });
  await t.clock.advance(8_000);
  expect(t.web.para('claude-opus-5')).toBeUndefined();
});
