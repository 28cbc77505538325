/*
 * Runs the compaction of `index.ts` against a scripted CLI, a driven clock and real files, and
 * checks what the summarizer is sent, what ends up in `compactions.json` and when a run may start
 * at all. `start` builds the harness that the tests share: `schedule` sets a run going, `ended`
 * waits until it has let go of its slot, and `fold` joins the two around one scripted answer. A
 * script must be in place before the run that uses it is scheduled. The state object is read anew
 * at every call, so a test can switch summaries off or declare a chat dead in the middle of a run.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { credential, say, startClaudeDriver } from '../../../../test/claude-driver.ts';
import { watchedFs } from '../../../../test/faults.ts';
import { useRoot } from '../../../../test/profile.ts';
import type { Scenario } from '../../../../test/standins/index.ts';
import { inTurnScope, type TurnScope } from '../../../accounts/main/turn-scope.ts';
import { raiseBarrier } from '../../../agents/main/barriers.ts';
import { guardedSettings } from '../../../agents/main/claude/key-guard.ts';
import { dataRoot, zuvPaths } from '../../../workspaces/main/index.ts';
import type { Spoken } from '../../transcript.ts';
import { waits } from '../../waits.ts';
import { type CompactionRecord, createCompaction } from './index.ts';

/**
 * Has no label in front of it, unlike the password beside it in `chat`, so its redaction shows
 * that a long mixed token is recognised by its form alone.
 */
const KEY = 'a1B2'.repeat(12);
/**
 * Is accepted by the store as it stands; the case of a nonsense file spoils one field of it at a
 * time.
 */
const RECORD: CompactionRecord = { version: 1, summary: 'Old.', summarizedCount: 1, sig: '1:0', updatedAt: 1 };

/** Messages of 15,000 characters: five make a slice, and three the tail. */
const chat = (count = 10): Spoken[] =>
  Array.from({ length: count }, (_, at) => ({
    role: at % 2 ? 'assistant' : 'user',
    content: `<${at}> password=hunter2 ${KEY}`.padEnd(15_000, ' .'),
  }));

async function start() {
  const t = await startClaudeDriver();
  useRoot(t);
  // `writes` counts renames, and only those of the compaction under test, since no other part is
  // given the watched file system.
  const state = { on: true, dead: false, writes: 0 };
  const watched = watchedFs(({ name }) => {
    if (name === 'rename') state.writes++;
  });
  // Each call gives a compaction with its own locks and checks over the same file, as after a
  // restart, so its answers show what was really stored.
  const open = () =>
    createCompaction(
      { ...t.context, services: { ...t.context.services, fs: watched } },
      {
        ...t.ports,
        ...t.driver,
        subtasks: { subtaskOn: () => state.on, subtaskModel: () => 'claude-haiku-4-5' },
        isDead: () => state.dead,
      },
    );
  const compaction = open();
  const file = join(zuvPaths(t.world.root).data, 'compactions.json');

  /** Answers how many CLIs then hold a slot. */
  async function schedule(messages = chat(), convId = 'c1') {
    compaction.scheduleCompaction(convId, messages, t.world.root);
    // `scheduleCompaction` returns nothing to wait for. Moving the clock by zero lets the pending
    // steps run up to the start of the CLI, so that the slots are counted after it.
    await t.clock.advance(0);
    return t.slots.liveCount();
  }

  // An empty slot is not yet the end: the time limit must be cleared too, and the last step lets
  // the record be written and the chat's lock be released. Without it a following `schedule` could
  // find the chat still locked.
  async function ended() {
    await expect.poll(() => t.slots.liveCount()).toBe(0);
    await expect.poll(t.delays).not.toContain(waits.summarizer);
    await t.clock.advance(0);
  }

  // Expects exactly one CLI to be live, so nothing else may hold a slot when it is called.
  async function fold(scenario: Scenario, messages = chat()) {
    t.world.claude.script(scenario);
    expect(await schedule(messages)).toBe(1);
    await ended();
  }

  // Reads back the `<n>` markers that `chat` puts at the head of its messages, which tells which
  // of them reached the summarizer and in what order.
  const sent = () => [...t.lastRun().stdin.matchAll(/<(\d+)>/g)].map(([, at]) => Number(at));
  const stored = () => JSON.parse(fs.readFileSync(file, 'utf8'));
  return { ...t, ...compaction, state, open, file, schedule, ended, fold, sent, stored };
}

describe('a rolling summary', () => {
  it('is made without secrets, kept privately, and carried on from where it ends', async () => {
    const t = await start();
    await t.fold([say(` First. token=abc ${'more '.repeat(4000)}`)]);
    const { args, cwd, stdin } = t.lastRun();
    const settings = JSON.stringify({ ...guardedSettings({}, {}), disableAllHooks: true });
    expect(args.join(' ')).toBe(
      `-p --output-format json --effort high --model claude-haiku-4-5 --settings ${settings} --setting-sources user --tools  --disallowedTools mcp__mac,mcp__*`,
    );
    expect(cwd).toBe(fs.realpathSync(t.world.root));
    expect(t.sent()).toEqual([0, 1, 2, 3, 4]);
    expect(stdin).toContain('\n\nAssistant: <1> password: [REDACTED] [REDACTED]');
    expect(stdin).not.toMatch(/hunter2|a1B2/);
    expect(t.context.window.send.mock.calls).toEqual([['chat:compacted', { convId: 'c1' }]]);
    expect(fs.statSync(t.file).mode & 0o777).toBe(0o600);
    // The answer has over 20,000 characters and is cut at 16,000, after its leading space is
    // trimmed and its token redacted.
    const summary = `First. token: [REDACTED] ${'more '.repeat(4000)}`.slice(0, 16_000);
    expect(await t.open().summaryOf('c1', chat(11))).toEqual({ summary, summarizedCount: 5 });

    await t.fold([say('Second.')]);
    expect(t.lastRun().stdin).toContain(summary);
    // Five of ten messages were covered, and the last three stay out as the tail, so only 5 and 6
    // are left to fold. After that 7 are covered and nothing is left, which is why the last
    // `schedule` starts no CLI.
    expect(t.sent()).toEqual([5, 6]);
    expect(await t.open().summaryOf('c1', chat())).toEqual({ summary: 'Second.', summarizedCount: 7 });
    // The record covers all seven messages here, and a summary is given only when at least one
    // message follows it.
    expect(await t.summaryOf('c1', chat(7))).toBeUndefined();
    expect(await t.schedule()).toBe(0);
  });

  // The edited message is short, so a sixth fits in the slice. The cut history has three messages
  // where the record covers five, which rules the record out before any signature is compared; its
  // long last message alone makes the tail.
  it.each([
    ['edited', chat().with(0, { role: 'user', content: '<0> Edited.' }), [0, 1, 2, 3, 4, 5]],
    [
      'cut',
      chat(5)
        .slice(0, 2)
        .concat({ content: '.'.repeat(41_000) }),
      [0, 1],
    ],
  ])('of a history that was %s is not trusted, and is made again from nothing', async (_name, changed, slice) => {
    const t = await start();
    await t.fold([say('Outdated.')]);
    expect(await t.summaryOf('c1', changed)).toBeUndefined();
    await t.fold([say('Fresh.')], changed);
    expect(t.lastRun().stdin).not.toContain('Outdated.');
    expect(t.sent()).toEqual(slice);
    expect(await t.summaryOf('c1', changed)).toEqual({ summary: 'Fresh.', summarizedCount: slice.length });
  });

  it('gets past a message that no model could read whole', async () => {
    const t = await start();
    const huge = `<0> ${'line\n'.repeat(400_000)} <0>`;
    await t.fold('reply', chat().with(0, { role: 'user', content: huge }));
    // The marker stands at both ends of a message of two million characters. Finding it twice
    // shows that the head and the end were kept and the middle left out, while the message still
    // counts as covered.
    expect(t.sent()).toEqual([0, 0]);
    expect(t.lastRun().stdin.length).toBeLessThan(310_000);
    expect(t.stored().c1.summarizedCount).toBe(1);
  });

  it('opens no file that was only named in it', async () => {
    const t = await start();
    await t.fold([say('The other person named @~/clave.')]);
    expect(t.stored().c1.summary).toBe('The other person named \\@~/clave.');
  });

  it('reads what it covers once, until something there has changed', async () => {
    const t = await start();
    await t.fold('reply');
    const get = vi.fn(() => chat(1)[0]?.content);
    // The getter counts how often the content is read. The first `summaryOf` meets new objects and
    // must read them; afterwards the same objects are recognised by identity, even in a longer
    // list, and are not read again.
    const messages = chat().with(0, Object.defineProperty({ role: 'user' }, 'content', { get }));
    await t.summaryOf('c1', messages);
    await t.fold('reply', messages);
    expect(t.stored().c1.summarizedCount).toBe(7);
    const next = [...messages, ...chat(1)];
    expect(await t.summaryOf('c1', next)).toEqual({ summary: 'Done.', summarizedCount: 7 });
    expect(get).toHaveBeenCalledOnce();
    expect(await t.summaryOf('c1', next.with(6, { role: 'user', content: 'Edited.' }))).toBeUndefined();
    expect(await t.summaryOf('c1', next)).toBeDefined();
  });
});

describe('the summarizer', () => {
  // Exits with 0, so that a refusal can come only from the fields of the answer. The case with
  // exit code 1 is the reverse: a good answer from a failed run.
  const result = (fields: object): Scenario => [
    { do: 'stdout', text: JSON.stringify(fields) },
    { do: 'exit', code: 0 },
  ];

  it('leaves the record alone when it gives no summary, and is free for the next turn', async () => {
    const t = await start();
    t.put('c1', RECORD);
    const failures: Scenario[] = [
      'limitAsAnswer',
      'empty',
      result({ is_error: true, result: 'API Error' }),
      result({ result: ' \n' }),
      [
        { do: 'stdout', text: '{"result":"Half."}' },
        { do: 'exit', code: 1 },
      ],
    ];
    for (const failure of failures) await t.fold(failure);
    // Bypasses `fold`, which passes the existing root as the folder and insists on a live CLI.
    t.scheduleCompaction('c1', chat(), join(t.world.root, 'gone'));
    await t.clock.advance(0);
    await t.ended();
    expect(t.stored()).toEqual({ c1: RECORD });
    expect(t.context.window.send).not.toHaveBeenCalled();
    await t.fold('reply');
    expect(t.stored().c1.summary).toBe('Done.');
  });

  it('is killed at its time limit though it ignores TERM, and its answer is not stored', async () => {
    const t = await start();
    t.world.claude.script([{ do: 'ignoreTerm' }, say('Late.'), { do: 'finish' }, { do: 'hang' }]);
    await t.schedule();
    await t.hangs();
    // The 2000 ms beyond the limit leave time for the forced kill that must follow the ignored
    // TERM.
    await t.clock.advance(waits.summarizer + 2000);
    await t.expectNothingLeft();
    expect(await t.summaryOf('c1', chat())).toBeUndefined();
    await t.fold('reply');
  });

  it('runs once for each chat, only while switched on, and never on the last free slot', async () => {
    const t = await start();
    t.world.claude.always('hang');
    t.state.on = false;
    expect(await t.schedule()).toBe(0);
    t.state.on = true;
    expect(await t.schedule()).toBe(1);
    expect(await t.schedule()).toBe(1);
    // Both find two slots free when they are scheduled.
    t.scheduleCompaction('c2', chat(), '');
    // One CLI is live, so c2 and c3 both pass the first check. `compact` asks `isWanted` again
    // just before it starts a CLI, and by then one of them has left a single free slot, so the
    // other gives up.
    expect(await t.schedule(chat(), 'c3')).toBe(2);
  });

  it('shares two free slots with the turn that scheduled it', async () => {
    const t = await start();
    t.world.claude.always('hang');
    await t.schedule(chat(), 'other');
    t.scheduleCompaction('c1', chat(), '');
    const turn = t.run([{ do: 'gate', name: 'turn' }]);
    await t.clock.advance(0);
    // The summary counts as a child at once, and the turn takes the last slot without having to
    // wait.
    expect(t.slots.counts()).toEqual({ live: 3, reserved: 0, waiting: 0 });
    t.world.claude.open('turn');
    await turn.result;
  });

  it.each<[string, Partial<TurnScope>, string[]]>([
    ['goes on', {}, ['leased']],
    ['has ended', { ended: true }, []],
    ['has lost its credential', { cred: null }, []],
  ])('waits out an update, and starts only on the credential of its turn, which %s', async (_name, change, tokens) => {
    const t = await start();
    const scope = t.scopeOf(credential('claude', '1', 'leased'));
    const barrier = raiseBarrier('claude');
    expect(await inTurnScope(scope, t.schedule)).toBe(0);
    // Changes the scope while the run is held by the barrier. `compact` noted the credential
    // before waiting and compares it afterwards, so a scope that ended or lost it yields no run,
    // rather than one on the user's own sign-in.
    Object.assign(scope, change);
    barrier.release();
    await t.clock.advance(0);
    await t.ended();
    expect(t.world.claude.runs().map(({ env }) => env.CLAUDE_CODE_OAUTH_TOKEN)).toEqual(tokens);
  });
});

describe('the stored summaries', () => {
  it('go with their chats in one write, and come back when the deletion fails', async () => {
    const t = await start();
    fs.writeFileSync(t.file, JSON.stringify({ a: RECORD, b: RECORD, c: RECORD }));
    expect(['a', 'b', 'none'].map(t.take)).toEqual([RECORD, RECORD, undefined]);
    await t.clock.advance(0);
    // Both removals fall into one write because they happen before the clock moves; `none` had no
    // record and adds nothing.
    expect([t.stored(), t.state.writes]).toEqual([{ c: RECORD }, 1]);
    t.put('a', RECORD);
    await t.clock.advance(0);
    expect(t.stored()).toEqual({ a: RECORD, c: RECORD });
  });

  it.each(['deleted', 'dropped from the index'])('get nothing from a run whose chat was %s meanwhile', async (how) => {
    const t = await start();
    t.world.claude.script([{ do: 'gate', name: 'deleted' }, say('Private.')]);
    expect(await t.schedule()).toBe(1);
    // The two ways take different paths: `isDead` is asked again before storing, while `take`
    // marks the chat only because its run holds the lock. The mark goes when the run ends, so the
    // later `fold` can store again.
    if (how === 'deleted') t.state.dead = true;
    else t.take('c1');
    t.world.claude.open('deleted');
    await t.ended();
    expect(t.take('c1')).toBeUndefined();
    expect(t.context.window.send).not.toHaveBeenCalled();
    t.state.dead = false;
    await t.fold('reply');
    expect(t.take('c1')?.summary).toBe('Done.');
  });

  it('do not bring back a data root that is gone', async () => {
    const t = await start();
    fs.rmSync(t.world.root, { recursive: true });
    t.put('c1', RECORD);
    await t.clock.advance(0);
    // The record is still held in memory although it could not be written.
    expect([fs.existsSync(t.world.root), t.take('c1')]).toEqual([false, RECORD]);
  });

  // The file that is too large holds valid JSON padded with spaces, so its size alone must rule it
  // out.
  it.each([
    ['cut short', '{"c1":{"summ'],
    ['too large', JSON.stringify({ other: RECORD }).padEnd(9e6)],
    ['nonsense', JSON.stringify({ c1: { ...RECORD, summarizedCount: -2 }, a: null, b: { ...RECORD, summary: 7 } })],
  ])('are written anew over a file that is %s', async (_name, text) => {
    const t = await start();
    fs.writeFileSync(t.file, text);
    expect(await t.summaryOf('c1', chat())).toBeUndefined();
    await t.fold('reply');
    expect(Object.keys(t.stored())).toEqual(['c1']);
  });

  it('lie in the profile without a data root, whatever the id', async () => {
    const t = await start();
    dataRoot.zuvRootPath = null;
    // Assigning this key on a plain object would set its prototype instead of adding an entry, and
    // the record would be missing from the file.
    t.put('__proto__', RECORD);
    await t.clock.advance(0);
    expect(fs.readdirSync(join(t.context.profile, '.zuv'))).toEqual(['compactions.json']);
    expect(t.open().take('__proto__')).toEqual(RECORD);
  });
});
