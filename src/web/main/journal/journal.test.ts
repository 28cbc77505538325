/*
 * Exercises the journal against real files in a temporary profile, with a clock that moves by hand
 * and a file system that can be made to fail. Most tests send inputs with counted steps, then open
 * a second journal on the same folder to see what outlives a restart. Together they pin down when
 * an input may act, when it blocks others, and what a review releases. Rows are also read from the
 * file or damaged there directly, so these tests depend on its line format.
 */
import { appendFileSync, chmodSync, readdirSync, readFileSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { inputOf } from '../../../../test/crash/web.ts';
import { type FileOperation, systemError, watchedFs } from '../../../../test/faults.ts';
import { createWorld } from '../../../../test/world.ts';
import type { WebCommand } from '../../records.ts';
import { CalledOff } from '../gateway/failure.ts';
import { waits } from '../waits.ts';
import { createJournal } from './index.ts';

const CLIENT = 'tab-one';

function open(folder = join(createWorld().profile, 'journal')) {
  const clock = manualClock();
  // The file system looks up see at each operation, so a test can swap it in the middle to make
  // the disk fail and later recover.
  const disk = { see: (_: FileOperation): void => {} };
  const onTimeout = vi.fn();
  const fs = watchedFs((operation) => disk.see(operation));
  const services = { fs, clock, platform: process.platform };
  const begin = (epoch = 'one') => createJournal({ services, folder, epoch, onTimeout });
  const journal = begin();
  let last = journal;
  // Stands for a restart of the server. It first lets the previous journal's queue run dry, since
  // that may still be tidying the same file. Without an argument the new journal has epoch "one"
  // again.
  async function start(epoch?: string) {
    await last.observe(() => {});
    last = begin(epoch);
    return last;
  }
  return { folder, file: join(folder, 'commands.jsonl'), clock, disk, onTimeout, start, journal };
}

/**
 * The spy on act lets a test count how often an input really ran. There is no save step here, so
 * the row is confirmed right after act.
 */
const steps = (act: () => unknown = () => 'done', validate: () => unknown = () => {}) => ({
  act: vi.fn(async () => act()),
  validate: async () => validate(),
});

/**
 * Gives back a function that throws, to be used as a step. Where the throw is wanted at once, it
 * is called twice, as in fail('disk full')().
 */
const fail = (message: string) => () => {
  throw new Error(message);
};

test('an input acts once, however often it comes, also over starts', async () => {
  const { journal, start } = open();
  const [first, again, later] = [steps(), steps(), steps()];
  // Both are sent before either has ended. The queue lets the second begin only after the first is
  // confirmed, so it finds the row and gets the stored answer.
  expect(
    await Promise.all([journal.execute(CLIENT, inputOf(1), first), journal.execute(CLIENT, inputOf(1), again)]),
  ).toEqual(['done', 'done']);
  const next = await start('two');
  // The input still carries the old epoch. Repeats are looked up before the epoch is checked, so a
  // browser can ask for its answer after a restart.
  expect(await next.execute(CLIENT, inputOf(1), later)).toBe('done');
  expect([first, again, later].map(({ act }) => act.mock.calls.length)).toEqual([1, 0, 0]);
  expect([next.next(CLIENT), next.hasPending()]).toEqual([2, false]);
  // The same id with other data gives another digest, so it is refused instead of being answered
  // with the old result.
  await expect(next.execute(CLIENT, inputOf(1, { data: { key: 'x' } }), steps())).rejects.toThrow('command conflict');
  await expect(next.execute(CLIENT, inputOf(2), steps())).rejects.toThrow('stale epoch');
  // The epoch is right this time, but only number 1 is used up, so 2 must come before 3.
  await expect(next.execute(CLIENT, inputOf(3, { epoch: 'two' }), steps())).rejects.toThrow('sequence gap');
});

test('what failed on the way holds up everybody until the user has looked, and never runs again', async () => {
  const { journal, start } = open();
  await expect(journal.execute(CLIENT, inputOf(1), steps(fail('page broke')))).rejects.toThrow('page broke');
  const next = await start();
  // The old journal knows of the pending row from memory, the new one from the file. Both must
  // refuse.
  for (const each of [journal, next]) {
    await expect(each.execute('tab-two', inputOf(1), steps())).rejects.toThrow('ambiguous earlier command');
    // The sender itself gets a different message, since its own row is found before the check for
    // pending rows of others.
    await expect(each.execute(CLIENT, inputOf(1), steps())).rejects.toThrow('ambiguous command');
  }
  const [row] = next.reviewPending();
  expect(row).toMatchObject({ event: 'click', node: 'n1' });
  // The guard runs inside the queue before the review. When it throws, the row stays pending, and
  // the next line can still settle it.
  await expect(next.reconcile(row?.key ?? '', fail('no control'))).rejects.toThrow('no control');
  await next.reconcile(row?.key ?? '', () => {});
  await expect(next.execute(CLIENT, inputOf(1), steps())).rejects.toThrow('reviewed command will not repeat');
  // The reviewed input keeps its number, so the client goes on with 2.
  expect(await next.execute(CLIENT, inputOf(2), steps())).toBe('done');
});

test('of several in one go the last waits until all is saved, and those behind a refused one come again', async () => {
  const { journal, start, folder } = open();
  const seen: string[] = [];
  const onDisk = () =>
    readFileSync(join(folder, 'commands.jsonl'), 'utf8')
      .split('\n')
      .flatMap((line) => (line ? `${JSON.parse(line).seq} ${JSON.parse(line).status}` : []));
  // The file ends with a line break, so the last piece of the split is empty and is left out.
  const together = {
    // Only a throw refuses an input. The false that other nodes yield here is ignored.
    validate: async ({ node }: WebCommand) => node === 'n3' && fail('stale node')(),
    act: async ({ seq }: WebCommand) => ({ seq, saved: false }),
    save: async () => {
      seen.push(...onDisk());
      return { saved: true };
    },
  };
  const inputs = [inputOf(1), inputOf(2), inputOf(3, { node: 'n3' }), inputOf(4)];
  const results = [
    { seq: 1, saved: false },
    { seq: 2, saved: true },
  ];
  // Inputs 1 and 2 act, 3 is refused and ends the round, and 4 is never looked at. The save result
  // is merged into the last answer only, so the first still says false.
  expect(await journal.executeAll(CLIENT, inputs, together)).toEqual(results);
  // Sent again, 1 and 2 are answered from their rows. The search stops at 3, which has none, and
  // the call returns without trying it.
  expect(await journal.executeAll(CLIENT, inputs, together)).toMatchObject(results);
  // Taken while save ran: input 1 was confirmed in the same write that noted input 2, and 2 was
  // still open.
  expect(seen).toEqual(['1 pending', '1 committed', '2 pending']);
  expect([journal.next(CLIENT), journal.hasPending()]).toEqual([3, false]);
  const unsaved = { ...together, save: async () => fail('disk full')() };
  await expect(journal.executeAll(CLIENT, [inputOf(3), inputOf(4)], unsaved)).rejects.toThrow('disk full');
  // Input 3 was confirmed when 4 was noted, so the failed save leaves only 4 for the user to look
  // at.
  expect((await start()).reviewPending()).toMatchObject([{ key: `${CLIENT}:${inputOf(4).id}` }]);
});

test('what is called off before it begins never runs, asks nobody, and leaves those before it to be saved', async () => {
  const { journal } = open();
  const off = () => {
    throw new CalledOff(409, 'no control');
  };
  await expect(journal.execute(CLIENT, inputOf(1), steps(off))).rejects.toThrow('no control');
  // The row was closed as reviewed, so the same input is refused for good, although nobody had to
  // review it.
  await expect(journal.execute(CLIENT, inputOf(1), steps())).rejects.toThrow('will not repeat');
  const together = {
    validate: async () => {},
    act: async ({ seq }: WebCommand) => (seq === 3 ? off() : { seq, saved: false }),
    save: async () => ({ saved: true }),
  };
  // Input 3 is called off after 2 has acted. The save still runs for 2, and the call answers with
  // that one result instead of throwing.
  expect(await journal.executeAll(CLIENT, [inputOf(2), inputOf(3)], together)).toEqual([{ seq: 2, saved: true }]);
  // The input that was called off has used up number 3, so the next is 4.
  expect([journal.hasPending(), journal.next(CLIENT)]).toEqual([false, 4]);
  expect(journal.status(CLIENT, inputOf(3).id)?.status).toBe('reviewed');
});

test('a refusal in time leaves no trace', async () => {
  const { journal, file } = open();
  await expect(journal.execute(CLIENT, inputOf(1), steps(undefined, fail('stale node')))).rejects.toThrow('stale node');
  // Validation comes before the first write, so there is no commands.jsonl yet, only the key for
  // the digests, and the number 1 is still free.
  expect([journal.next(CLIENT), journal.hasPending(), readdirSync(join(file, '..'))]).toEqual([
    1,
    false,
    ['digest-key.json'],
  ]);
});

test('a page that hangs is told of, and its late end is waited for before a review', async () => {
  const { journal, clock, onTimeout } = open();
  let end = () => {};
  const acting = steps(() => new Promise<void>((resolve) => (end = resolve)));
  // The expectation is attached before the clock moves, so that the rejection already has a
  // handler when it comes.
  const failed = expect(journal.execute(CLIENT, inputOf(1), acting)).rejects.toThrow('operation deadline exceeded');
  // The promise that end resolves is made only when act runs. The deadline also has to be under
  // way before the clock is moved past it.
  await vi.waitFor(() => expect(acting.act).toHaveBeenCalled());
  await clock.advance(waits.effect);
  await failed;
  // The row is pending, but it is not offered for review while its effect still runs.
  expect([onTimeout.mock.calls.length, journal.reviewPending()]).toEqual([1, []]);
  const key = `${CLIENT}:${inputOf(1).id}`;
  await expect(journal.reconcile(key, () => {})).rejects.toThrow('original effect is still running');
  end();
  // Once the effect ends, late as it is, the key is no longer live and the user can be asked.
  await expect.poll(journal.reviewPending).toHaveLength(1);
});

// The second column names the file operations that fail.
test.each([
  ['is full', ['write']],
  ['cannot be reached', ['open']],
  ['takes nothing any more, not even half a row back', ['write', 'truncate']],
])('a disk that %s costs only the input in hand, and the next one acts as soon as it can', async (_, refused) => {
  const { journal, disk, start } = open();
  await journal.execute(CLIENT, inputOf(1), steps());
  disk.see = ({ name, tear }) => {
    if (!refused.includes(name)) return;
    tear?.();
    throw systemError('ENOSPC');
  };
  const lost = steps();
  await expect(journal.execute(CLIENT, inputOf(2), lost)).rejects.toThrow('ENOSPC');
  // The row has to be on disk before the input acts, so a failed write means that nothing happened
  // in the page.
  expect(lost.act).not.toHaveBeenCalled();
  disk.see = () => {};
  // The failed write used up no number, so the same input 2 is accepted as new.
  expect(await journal.execute(CLIENT, inputOf(2), steps())).toBe('done');
  const next = await start();
  expect([next.next(CLIENT), next.reviewPending()]).toEqual([3, []]);
});

test('a lost answer comes again whole, but what the user typed is in no file, and not held for ever', async () => {
  const { journal, file, start } = open();
  const answer = { state: 'persisted', revision: 1, edited: { node: 'n7', value: 'the vault password' } };
  await journal.execute(
    CLIENT,
    inputOf(1, { data: { value: 'the vault password' } }),
    steps(() => answer),
  );
  // The full answer comes from memory, where the last one of each recent client is held.
  expect(journal.status(CLIENT, inputOf(1).id)?.result).toEqual(answer);
  expect(readFileSync(file, 'utf8')).not.toContain('password');
  const written = { state: 'persisted', revision: 1 };
  // After a restart only the file is left, and the edited part was taken out before the row was
  // written.
  expect((await start()).status(CLIENT, inputOf(1).id)?.result).toEqual(written);
  // Twenty answers are held. With twenty more tabs there are 21, and this client, the one that
  // acted longest ago, drops out.
  for (let tab = 0; tab < 20; tab++) await journal.execute(`later-tab-${tab}`, inputOf(1), steps());
  expect(journal.status(CLIENT, inputOf(1).id)?.result).toEqual(written);
});

test.each<[string, (file: string) => void]>([
  ['was cut', (file) => truncateSync(file, readFileSync(file).length - 9)],
  ['cannot be read', (file) => appendFileSync(file, '{"key":\n')],
])('a journal whose last line %s asks the user once and goes on', async (_, damage) => {
  const { journal, start, file, folder } = open();
  await journal.execute(CLIENT, inputOf(1), steps());
  damage(file);
  const whole = readFileSync(file);
  // Two starts in a row must ask the same question, not add a new one each time.
  const [once, twice] = [(await start()).reviewPending(), (await start()).reviewPending()];
  const next = await start();
  const kept = JSON.parse(readFileSync(join(folder, 'torn-recovery.json'), 'utf8'));
  // The damaged file is kept byte for byte, so nothing is lost by going on without the broken
  // line.
  expect(Buffer.from(kept.originalBase64, 'base64').equals(whole)).toBe(true);
  const unconfirmed = next.reviewPending();
  expect(unconfirmed.map(({ event }) => event)).toContain('recovery');
  expect([once, twice]).toEqual([unconfirmed, unconfirmed]);
  for (const { key } of unconfirmed) await next.reconcile(key, () => {});
  expect((await start()).reviewPending()).toEqual([]);
  expect(await next.execute('tab-two', inputOf(1), steps())).toBe('done');
});

test('a full disk keeps no server with a damaged journal from its start', async () => {
  const { journal, disk, start, file, folder } = open();
  await journal.execute(CLIENT, inputOf(1), steps());
  appendFileSync(file, '{"key":');
  const whole = readFileSync(file, 'base64');
  // Reading still works, while each operation whose name begins with write or append fails.
  disk.see = ({ name }) => {
    if (/^(write|append)/.test(name)) throw systemError('ENOSPC');
  };
  const next = await start();
  const [asked] = next.reviewPending();
  expect(asked?.event).toBe('recovery');
  // A review has to be written down to count. While the disk is full it fails, and the question
  // stays open for the next try.
  await expect(next.reconcile(asked?.key ?? '', () => {})).rejects.toThrow('ENOSPC');
  disk.see = () => {};
  await next.reconcile(asked?.key ?? '', () => {});
  expect(await next.execute(CLIENT, inputOf(2), steps())).toBe('done');
  expect((await start()).reviewPending()).toEqual([]);
  expect(readFileSync(join(folder, 'torn-recovery.json'), 'utf8')).toContain(whole);
});

test.each([
  ['over many starts', 13_000, 0],
  ['without a new start', 11_990, 20],
])('a long life %s leaves a short file, which still knows how far each tab was', async (_, before, now) => {
  const { file, journal, start } = open();
  await journal.execute('other-tab', inputOf(1), steps());
  // The second line is the confirming row of the first input. It serves as the pattern for
  // thousands of rows, which is far quicker than running that many inputs.
  const [, committed = ''] = readFileSync(file, 'utf8').split('\n');
  const row = JSON.parse(committed);
  const rows = Array.from({ length: before }, (_, at) =>
    JSON.stringify({ ...row, client: CLIENT, key: `${CLIENT}:${at}`, seq: at + 1 }),
  );
  appendFileSync(file, `${rows.join('\n')}\n`);
  const next = await start();
  // Each of these inputs writes two rows, one pending and one confirming. In the second case
  // 11,992 rows plus 40 would make 12,032 if nothing were shortened.
  for (let seq = before + 1; seq <= before + now; seq++) await next.execute(CLIENT, inputOf(seq), steps());
  // Tidying is queued behind the last input without anybody waiting for it. An empty job in the
  // same queue ends only after it.
  await next.observe(() => {});
  expect(readFileSync(file, 'utf8').split('\n').length).toBeLessThan(10_050);
  const last = await start();
  // The other tab has only the oldest rows in the file. Shortening must still keep its last
  // number, or its next input would be refused as a gap.
  expect([last.next('other-tab'), last.next(CLIENT)]).toEqual([2, before + now + 1]);
});

test('a folder that others can read is refused', () => {
  const { folder } = open();
  // Mode 755 lets the group and others read and enter the folder. The refusal is thrown while the
  // journal is created, before any input can be written there.
  chmodSync(folder, 0o755);
  expect(() => open(folder)).toThrow('Private directory required');
});
