/*
 * These tests drive the two stores that let a chat's next turn continue an earlier session, one
 * for Claude and one for Codex. A run is recorded with the history it answered, and a later turn
 * gets the session only if its own history still begins that way. The Claude entries live in
 * memory and become usable after the CLI exits, while the Codex entries are also written to a file
 * in the profile. Time comes from the test clock, so ages are exact.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { RunResult } from '../../records.ts';
import { type SentMessage, sha256hex } from './fingerprints.ts';
import { createContinuation, deltaTolerante } from './index.ts';

const SID = '0198a3c2-7f11-4e0a-9b2d-5c6d7e8f9a0b';
/**
 * The hidden note counts towards the history, so a run that answered these messages has seen two.
 */
const asked: SentMessage[] = [
  { role: 'user', content: 'note', _hidden: true },
  { role: 'user', content: 'first' },
];
const question: SentMessage = { role: 'user', content: 'second' };
const grown = (reply = 'Done.'): SentMessage[] => [...asked, { role: 'assistant', content: reply }, question];

/**
 * Passing an earlier app as the context gives fresh stores over the same profile and clock, which
 * is how a restart is simulated.
 */
function start(context = testContext()) {
  return { ...context, ...createContinuation(context, { casaCompat: () => null, isDead: (id) => id === 'dead' }) };
}

describe("a chat's Claude session", () => {
  function setUp() {
    const app = start();
    // Folder a holds an empty transcript and b is no folder at all, so the session can be found
    // only through the link in c.
    put(app.world.home, {
      [`moved/${SID}.jsonl`]: '{}',
      [`.claude/projects/a/${SID}.jsonl`]: '',
      '.claude/projects/b': 'a stray file',
      '.claude/projects/c': `-> ${join(app.world.home, 'moved')}`,
    });
    async function ran(changes: RunResult = {}, convId = 'chat') {
      // The context size is one token below the limit. The account 7 reported by the run differs
      // from the 3 that the recording call passes.
      const run = { text: 'Done.', sesion: SID, ctxFinal: 99_999, cuentaClaude: 7, cerrado: Promise.resolve(true) };
      app.apuntaCruce(convId, { ...run, ...changes }, 'claude-x', asked, 'fp', 3, 'req');
      // The entry becomes ready in a callback on the exit promise, so pending callbacks must run
      // before a turn asks for it.
      await app.clock.advance(0);
    }
    const next = ({ convId = 'chat', model = 'claude-x', messages = grown(), fp = 'fp', cuenta = '7' } = {}) =>
      app.cruceClaude(convId, model, messages, fp, cuenta);
    return { ...app, ran, next };
  }

  test('serves one turn, on the account that really ran it', async () => {
    const { ran, next, clock } = setUp();
    const at = clock.now();
    await ran();
    await clock.advance(55 * MINUTE - 1);
    // The first call removes the entry before it awaits anything, so the second finds nothing even
    // though both are started together.
    expect(await Promise.all([next(), next()])).toEqual([{ sid: SID, delta: [question], cuenta: 7, at }, null]);
  });

  // Only a missing account falls back to the expected 3. A reported 0 is a real value and is kept.
  test.each([
    [undefined, 3],
    [0, 0],
  ])("of a run that reports the account %s, where the caller expected 3, is account %i's", async (reported, cuenta) => {
    const { ran, next } = setUp();
    await ran({ cuentaClaude: reported });
    expect(await next({ cuenta: String(cuenta) })).toMatchObject({ cuenta });
  });

  // The last name would lead from a project folder to the whole transcript in c, so null here
  // shows that the name itself is refused.
  test.each<[string, RunResult]>([
    ['was stopped', { aborted: true }],
    ['said nothing', { text: ' \n' }],
    ['has no context size', { ctxFinal: 0 }],
    ['grew too large', { ctxFinal: 100_000 }],
    ['exited badly', { cerrado: Promise.resolve(false) }],
    ['has not exited', { cerrado: new Promise(() => {}) }],
    ['left no transcript', { sesion: SID.replace('0198', '0199') }],
    ['named a path as its session', { sesion: `../c/${SID}` }],
  ])('is not continued when the run %s', async (_name, changes) => {
    const { ran, next } = setUp();
    await ran(changes);
    expect(await next()).toBeNull();
  });

  // Without the hidden note three messages remain, still more than the two seen, so it is the
  // digest of the history that refuses the turn and not its length.
  test.each([
    ['another model', { model: 'claude-y' }],
    ['another setting', { fp: 'other' }],
    ['another account', { cuenta: '3' }],
    ['a hidden note removed', { messages: grown().slice(1) }],
    ['another reply', { messages: grown('Other.') }],
  ])('is refused, and spent, by a turn with %s', async (_name, changes) => {
    const { ran, next } = setUp();
    await ran();
    expect([await next(changes), await next()]).toEqual([null, null]);
  });

  test('lapses at 55 minutes, and with an emptied transcript', async () => {
    const { ran, next, clock, world } = setUp();
    await ran();
    // The age must be strictly below the limit, so exactly 55 minutes is already too old.
    await clock.advance(55 * MINUTE);
    expect(await next()).toBeNull();
    await ran();
    expect(await next()).not.toBeNull();
    await ran();
    put(world.home, { [`moved/${SID}.jsonl`]: '' });
    expect(await next()).toBeNull();
  });

  test("is not made ready by an earlier run's exit", async () => {
    const { ran, next, clock } = setUp();
    let exit = (_clean: boolean) => {};
    await ran({ cerrado: new Promise((resolve) => (exit = resolve)) });
    await ran({ cerrado: new Promise(() => {}) });
    // The exit marks the entry of its own run, which the second run has replaced in the map. The
    // newer entry stays unready.
    exit(true);
    await clock.advance(0);
    expect(await next()).toBeNull();
  });

  test('is dropped when 500 other chats have run since', async () => {
    const { ran, next } = setUp();
    for (let n = 0; n < 500; n++) await ran({}, `chat${n}`);
    // Running again moves chat0 to the end of the order. The 501st chat then pushes out the
    // oldest, which is now chat1.
    await ran({}, 'chat0');
    await ran({}, 'chat500');
    const kept = await Promise.all(['chat0', 'chat1', 'chat2'].map((convId) => next({ convId })));
    expect(kept.map(Boolean)).toEqual([true, false, true]);
  });

  test('knows its reply in the form in which the page stored it', async () => {
    const { ran, next, replyStored } = setUp();
    await ran();
    replyStored({ convId: 'chat', reqId: 'req', sha: sha256hex('Stored.') });
    expect(await next({ messages: grown('Stored.') })).toMatchObject({ delta: [question] });
  });
});

describe("a chat's Codex thread", () => {
  const run = { threadId: SID, cuenta: 7, fp: 'fp', messages: asked, text: 'Done.', reqId: 'req' };
  const fileOf = ({ profile }: { profile: string }) => join(profile, 'hilos-codex.json');
  const storedIn = (app: { profile: string }) => Object.keys(JSON.parse(fs.readFileSync(fileOf(app), 'utf8')));

  function loaded(context = testContext()) {
    const app = start(context);
    app.codexThreads.carga();
    return app;
  }

  test('outlives a restart with its stored reply, and is gone once taken', () => {
    const app = loaded();
    // The name of a built-in property must work as a chat id, while a deleted chat and a missing
    // id must store nothing.
    for (const convId of ['__proto__', 'dead', undefined]) app.codexThreads.arm(convId, run);
    app.replyStored({ convId: '__proto__', reqId: 'req', sha: sha256hex('Stored.') });
    expect(storedIn(app)).toEqual(['__proto__']);
    expect(fs.statSync(fileOf(app)).mode & 0o777).toBe(0o600);

    const entry = loaded(app).codexThreads.take('__proto__');
    expect(entry).toMatchObject({ threadId: SID, cuenta: 7, fp: 'fp', prevLen: 2, sinceFull: 0 });
    expect(deltaTolerante(entry, grown('Stored.'))).toEqual([question]);
    expect(storedIn(app)).toEqual([]);
  });

  test('remembers which notes it was sent, and how long ago all of them', () => {
    const app = loaded();
    const notes = { dh: { a: '1', b: '2', c: '3' }, sinceFull: 9 };
    app.codexThreads.arm('chat', { ...run, ...notes });
    expect(loaded(app).codexThreads.take('chat')).toMatchObject(notes);
  });

  test('takes one well-formed report, of the turn that armed it', () => {
    const { codexThreads, replyStored } = loaded();
    codexThreads.arm('chat', run);
    const report = (reqId: string, sha: string) => replyStored({ convId: 'chat', reqId, sha });
    // An older request, an uppercase digest and one of 63 characters all leave the entry waiting.
    // The first good report settles it, so neither a later one nor one without an id may change
    // the digest.
    report('older', sha256hex('a'));
    report('req', sha256hex('a').toUpperCase());
    report('req', sha256hex('a').slice(1));
    expect(codexThreads.get('chat')).toMatchObject({ replyHash: sha256hex('Done.'), awaitingReply: 'req' });
    report('req', sha256hex('b'));
    report('req', sha256hex('c'));
    report(undefined as never, sha256hex('d'));
    expect(codexThreads.get('chat')?.replyHash).toBe(sha256hex('b'));
  });

  test('is loaded and written only while it is under an hour old, and nothing is written before the load', async () => {
    const app = start();
    // An entry needs a text thread id and an age below one hour, so of the four in this object
    // only the one aged 59 minutes is loaded.
    const aged = (age: number) => ({ threadId: SID, at: app.clock.now() - age });
    const stored = { aging: aged(59 * MINUTE), old: aged(HOUR), odd: { ...aged(0), threadId: 1 }, none: null };
    fs.writeFileSync(fileOf(app), JSON.stringify({ ...stored, early: aged(MINUTE) }));
    // Arming before the load changes memory only, so the file keeps its five entries instead of
    // being overwritten with one.
    app.codexThreads.arm('early', run);
    expect(storedIn(app)).toHaveLength(5);

    app.codexThreads.carga();
    expect(Object.keys(stored).filter(app.codexThreads.get)).toEqual(['aging']);
    // The saved entry has no fingerprint, so finding one shows that the load did not replace what
    // was armed before it.
    expect(app.codexThreads.get('early')?.fp).toBe('fp');
    // One more minute brings the entry to exactly an hour. It is left out of the file but stays in
    // memory until taken.
    await app.clock.advance(MINUTE);
    app.codexThreads.guarda();
    expect(storedIn(app)).toEqual(['early']);
    expect(app.codexThreads.take('aging')).toBeDefined();
  });

  test('lives in memory when its file can be neither read nor written', () => {
    const context = testContext();
    // A folder in the place of the file makes both reading and writing fail.
    fs.mkdirSync(fileOf(context));
    const { codexThreads } = loaded(context);
    codexThreads.arm('chat', run);
    expect([codexThreads.delete('chat'), codexThreads.delete('chat')]).toEqual([true, false]);
  });
});
