/*
 * Drives the newcomers module with a clock that the tests advance by hand, and checks what is
 * asked, stored and let in. A test fills `state`, which stands for the disk and the page, then
 * calls `meet` or `lookAgain`, advances the clock until the question is there and answers it by
 * its index. Each `start` begins another run over the same `state` with questions of its own, so
 * decisions made in one run show in the next. Advancing between the steps matters: nothing is
 * decided yet when `meet` returns.
 */
import { expect, test } from 'vitest';
import { openInstallation, space } from '../../../test/newcomers.ts';
import { MINUTE } from '../../base/durations.ts';
import { writeStored } from '../../base/storage.ts';
import type { Companions, Undecided } from './records.ts';

const HOOK = { commands: ['./hook.sh'] };

/**
 * The data root is a flag and not a workspace, so it gets the word `root` here, ahead of the ids
 * in their order.
 */
const idsOf = ({ workspaces, root }: Undecided) => [...(root ? ['root'] : []), ...workspaces.map(({ id }) => id)];

/** Loops, say, of these workspaces. `isSaved`: a no reaches the disk. */
function companions(log: string[], lines: Record<string, string[] | undefined> = {}) {
  // Handed back to the test, which can change both in the middle of a run: `describe` and `refuse`
  // read them anew at each call.
  const state = { lines, isSaved: true };
  const kind: Companions = {
    describe(newcomers) {
      // `in` keeps two cases apart: an id listed with undefined is not known yet, while an id that
      // is not listed has nothing, which gives an empty list.
      const told = idsOf(newcomers).map((id) => (id in state.lines ? state.lines[id] : []));
      // One unknown id makes the whole answer undefined, which holds the question back for the
      // others too. For `{ a: undefined }` and the newcomers a and b, `told` is `[undefined, []]`
      // and the result is undefined.
      return told.includes(undefined) ? undefined : told.flatMap((some) => some ?? []);
    },
    async refuse(newcomers) {
      log.push(`off: ${idsOf(newcomers)}`);
      return state.isSaved;
    },
    welcome: (known) => void log.push(`welcome: ${idsOf(known)}`),
  };
  return { state, kind };
}

test('what brings nothing is let in without a question, and all the others are asked about in one', async () => {
  const { state, start, may, clean } = openInstallation();
  state.workspaces = ['plain', 'hooks', 'loops', 'away'].map((id) => space(id));
  // The empty key is the data root. `plain` has no entry and brings nothing; `away` is null, and
  // as long as it is, it is neither let in nor asked about.
  state.brought = { hooks: HOOK, away: null, '': { skills: ['a', 'b'] } };
  const { newcomers, clock, log, questions } = start();
  newcomers.add(companions(log, { loops: ['Un bucle activo'] }).kind);
  newcomers.meet();
  // Even a workspace that brings nothing is not known in the same turn as the meeting. Advancing
  // by 0 is enough for it, as no question is involved.
  expect(newcomers.isKnown('/data/plain')).toBe(false);
  await clock.advance(0);
  expect([newcomers.isKnown('/data/plain'), newcomers.isKnown('/data/hooks')]).toEqual([true, false]);

  // Made right after the others, so it stands in the same question.
  state.workspaces = [...state.workspaces, space('servers')];
  state.brought.servers = { servers: ['npx tools'] };
  newcomers.meet();
  await clock.advance(MINUTE / 2);
  expect(questions.map(({ about }) => about)).toEqual([
    [
      'Carpeta raíz de datos: Skills: a, b',
      'hooks: Comando: ./hook.sh',
      'loops: Un bucle activo',
      'servers: Servidor: npx tools',
    ],
  ]);
  // Emptied so that the next check sees only what the answer sets off.
  log.length = 0;
  await questions[0]?.answer('yes');
  // The order counts: the decision comes first, then the links, and the companions are welcomed
  // last. The nothing before the first comma is the empty id of the data root, which has no entry
  // among the links.
  expect(log).toEqual([
    'let in: ,hooks,loops,servers',
    'linked: /data/hooks,/data/loops,/data/servers',
    'welcome: root,hooks,loops,servers',
  ]);

  state.brought.away = HOOK;
  await clock.advance(2 * MINUTE);
  expect(questions.map(({ about }) => about.length)).toEqual([4, 1]);
  // `loops` needed a yes although only a companion spoke for it. `away` is in neither map, because
  // its question is still open.
  expect([[...may.keys()].sort(), [...clean.keys()]]).toEqual([['', 'hooks', 'loops', 'servers'], ['plain']]);
});

test('a question waits for the screen, for every kind and for the one before it, and is put once', async () => {
  const { state, start } = openInstallation('');
  state.workspaces = [space('a'), space('plain')];
  state.brought = { a: HOOK, b: HOOK };
  const { newcomers, clock, log, questions } = start();
  // Even `plain`, which brings nothing itself, is listed as unknown, so that nothing can be
  // settled before the companions have answered.
  const { kind, state: loops } = companions(log, { a: undefined, plain: undefined });
  newcomers.add(kind);
  newcomers.meet();
  await clock.advance(MINUTE);
  loops.lines = {};
  state.isScreenFree = false;
  await clock.advance(MINUTE);
  // The screen holds back only the question. `plain` needs none and is let in meanwhile.
  expect([questions, newcomers.isKnown('/data/plain')]).toEqual([[], true]);
  state.isScreenFree = true;
  await clock.advance(MINUTE);
  // Undefined means that another question took its place, so this one must be put again: that is
  // the second `a:` below.
  await questions[0]?.answer(undefined);
  await clock.advance(MINUTE);
  // `b` joins while the second question about `a` is open. It must neither change that question
  // nor open one beside it.
  state.workspaces = [space('a'), space('b')];
  newcomers.meet();
  await clock.advance(MINUTE);
  expect(questions.map(({ about }) => about.length)).toEqual([1, 1]);
  await questions[1]?.answer('yes');
  await clock.advance(MINUTE);
  expect(questions.map(({ about }) => about[0]?.slice(0, 2))).toEqual(['a:', 'a:', 'b:']);
});

test('"later" is no answer: nothing starts, and the next start asks again', async () => {
  const { state, start, may } = openInstallation('');
  state.workspaces = [space('a')];
  state.brought = { a: HOOK };
  // The same installation goes through both words. Had "later" been stored as an answer, the
  // second run would have no question to say yes to.
  for (const word of ['later', 'yes'] as const) {
    const { newcomers, clock, questions, toasts } = start();
    newcomers.meet();
    await clock.advance(MINUTE);
    await questions[0]?.answer(word);
    // Another meeting in the same run must not bring the question back after "later".
    state.workspaces = [...state.workspaces, space('plain')];
    newcomers.meet();
    await clock.advance(MINUTE);
    expect([questions.length, toasts.length]).toEqual([1, word === 'later' ? 1 : 0]);
    expect(newcomers.isKnown('/data/a')).toBe(word === 'yes');
  }
  expect(may.get('a')).toBe(true);
});

test('a no is stored once nothing of theirs can start any more', async () => {
  const { state, start, may } = openInstallation();
  state.workspaces = [space('a')];
  state.brought = { a: HOOK, '': HOOK };
  const { newcomers, clock, log, questions } = start();
  const { kind, state: loops } = companions(log);
  newcomers.add(kind);
  // The companions cannot save the no yet, so `refuse` returns false and has to be called again.
  loops.isSaved = false;
  newcomers.meet();
  await clock.advance(MINUTE / 2);
  await questions[0]?.answer('no');
  expect([may.has('a'), newcomers.isKnown('/data/a')]).toEqual([false, false]);
  loops.isSaved = true;
  await clock.advance(2 * MINUTE);
  // The first `off` failed and the second got through, and only then came `refused`. Stored
  // earlier, the no could outlast a loop that still starts by itself. The data root is missing
  // from `refused`: its no holds for this run alone, and the next start asks about it again.
  expect(log).toEqual(['off: root,a', 'off: root,a', 'refused: a']);
  // What reaches it later starts nothing either.
  expect([newcomers.isKnown('/data/a'), questions.length]).toEqual([false, 1]);

  const next = start();
  next.newcomers.meet();
  await next.clock.advance(MINUTE);
  expect(next.questions.map(({ about }) => about)).toEqual([['Carpeta raíz de datos: Comando: ./hook.sh']]);
});

test('a yes says so where it waits for that to the data root', async () => {
  const { state, start } = openInstallation();
  // What `a` brings is there from the start, but counts only once `a` is in the list. The first
  // question is therefore about the data root alone.
  state.brought = { '': HOOK, a: HOOK };
  state.workspaces = [space('plain')];
  const { newcomers, clock, questions, toasts } = start();
  newcomers.meet();
  await clock.advance(MINUTE);
  await questions[0]?.answer('no');
  state.workspaces = [space('plain'), space('a')];
  newcomers.meet();
  await clock.advance(MINUTE);
  await questions[1]?.answer('yes');
  expect([questions.length, toasts]).toEqual([2, [expect.stringContaining('carpeta raíz')]]);
});

test('a word that the profile does not take counts for now, and the user is told', async () => {
  const { state, start } = openInstallation('');
  state.workspaces = [space('a')];
  state.brought = { a: HOOK };
  state.isWritable = false;
  const { newcomers, clock, questions, toasts } = start();
  newcomers.meet();
  await clock.advance(MINUTE);
  await questions[0]?.answer('yes');
  expect([newcomers.isKnown('/data/a'), toasts]).toEqual([true, [expect.stringContaining('guardar')]]);
});

test('the first meeting tells whose loops an earlier version would have asked about', async () => {
  const { state, start, storage } = openInstallation('');
  writeStored(storage, 'loopWorkspaces', '["a"]');
  state.workspaces = [space('a')];
  const { newcomers, clock, log } = start();
  newcomers.meet();
  await clock.advance(0);
  state.workspaces = [space('a', '/data/moved')];
  newcomers.meet();
  await clock.advance(0);
  expect(log.filter((line) => line.startsWith('known before'))).toEqual(['known before: a']);
  // Folders are compared as places and not as text: a slash at the end and a folder further down
  // both belong to the workspace.
  expect([newcomers.isKnown('/data/moved/'), newcomers.isKnown('/data/moved/sub')]).toEqual([true, true]);
});

// Each row has the command and the line expected of it. A run of unseen characters becomes one
// space, so a newline with a tab gives a single one, and those at the end are trimmed. The last
// row has about a million characters: of these, 70 from the start and 40 from the end remain.
test.each([
  ['one line', 'a\n\tb\u2028c', 'Comando: a b c'],
  ['no other direction', 'echo \u202egpj.exe\u2066', 'Comando: echo gpj.exe'],
  ['no terminal codes', 'a\x1b[2K\0b\u200b\u3164c', 'Comando: a [2K b c'],
  ['both ends of a long one', `start ${'x '.repeat(500_000)}; rm -rf ~`, /^Comando: start x.{60,} … x.*; rm -rf ~$/],
])('of a stranger’s command the user reads %s', async (_what, command, line) => {
  const { state, start } = openInstallation('');
  state.workspaces = [space('a')];
  state.brought = { a: { commands: [command, ...Array.from({ length: 300 }, (_, at) => `hook ${at}`)] } };
  const { newcomers, clock, questions } = start();
  newcomers.meet();
  await clock.advance(MINUTE);
  const lines = questions[0]?.about[0]?.replace('a: ', '').split(' | ') ?? [];
  expect(lines[0]).toEqual(typeof line === 'string' ? line : expect.stringMatching(line));
  // With one workspace all 9 lines are its own. Of 301 commands 8 are shown, and the ninth line
  // counts the rest: 301 - 8 = 293.
  expect([lines.length, lines.at(-1)]).toEqual([9, 'y 293 más']);
});

test('a workspace that is given its first folder is asked about like a new one', async () => {
  const { state, start } = openInstallation('');
  state.workspaces = [{ ...space('first'), folder: undefined }];
  const { newcomers, clock, questions } = start();
  newcomers.meet();
  await clock.advance(0);

  state.workspaces = [space('first')];
  state.brought.first = HOOK;
  newcomers.meet();
  await clock.advance(0);
  // The meeting without a folder has settled nothing for the folder that came later.
  expect(newcomers.isKnown('/data/first')).toBe(false);
  await clock.advance(MINUTE / 2);
  expect(questions.map(({ about }) => about)).toEqual([['first: Comando: ./hook.sh']]);
});

test.each(['yes', 'no'] as const)(
  'what reaches those that brought nothing is asked about once, after the strangers (%s)',
  async (word) => {
    const { state, start, clean } = openInstallation();
    state.workspaces = [space('a'), space('b')];
    const first = start();
    first.newcomers.meet();
    await first.clock.advance(MINUTE);
    expect([...clean.keys()]).toEqual(['', 'a', 'b']);

    // `b` still brings nothing, which is why it is not trusted at the end, whatever the answer.
    state.brought = { '': HOOK, a: HOOK, stranger: HOOK };
    state.workspaces = [...state.workspaces, space('stranger')];
    const { newcomers, clock, questions, log } = start();
    newcomers.add(companions(log).kind);
    newcomers.meet();
    await clock.advance(0);
    // Everything else goes on at once.
    expect([null, '/data/a', '/data/b'].map(newcomers.isKnown)).toEqual([true, true, true]);
    await clock.advance(MINUTE);
    await questions[0]?.answer('yes');
    await clock.advance(MINUTE);
    expect(questions.map(({ about }) => about)).toEqual([
      ['stranger: Comando: ./hook.sh'],
      ['Carpeta raíz de datos: Comando: ./hook.sh', 'a: Comando: ./hook.sh'],
    ]);
    log.length = 0;
    await questions[1]?.answer(word);
    // The unfinished tasks of a data root in use are at work already.
    expect(log.filter((line) => line.startsWith('welcome'))).toEqual(word === 'yes' ? ['welcome: a'] : []);
    expect([null, '/data/a'].map(newcomers.isKnown)).toEqual([true, true]);
    // A no takes nothing away from a folder in use: it stays known, and only the trust in later
    // arrivals depends on the word.
    expect([null, '/data/a', '/data/b'].map(newcomers.isTrusted)).toEqual([word === 'yes', word === 'yes', false]);

    // Nobody can make the data root anew.
    const next = start();
    next.newcomers.meet();
    await next.clock.advance(MINUTE);
    expect(next.questions.map(({ about }) => about.length)).toEqual(word === 'yes' ? [] : [1]);
    expect(next.newcomers.isKnown('/data/a')).toBe(true);
  },
);

test('what a run meets in a folder in use is asked about soon', async () => {
  const { state, start } = openInstallation('');
  state.workspaces = [space('a')];
  const { newcomers, clock, questions } = start();
  newcomers.meet();
  await clock.advance(MINUTE);
  state.brought.a = HOOK;
  // The list is as it was, so it is this call and not a meeting that leads to the question.
  newcomers.lookAgain();
  await clock.advance(MINUTE);
  expect(questions.map(({ text }) => text)).toEqual([expect.stringContaining('una carpeta que ya usas')]);
});

test('a run that meets something before the list is loaded makes no meeting of it', async () => {
  const { state, start, storage } = openInstallation('', 'a');
  writeStored(storage, 'loopWorkspaces', '["a"]');
  const { newcomers, clock, log } = start();
  newcomers.lookAgain();
  await clock.advance(MINUTE);
  // Had this counted as the first meeting, the message about earlier loops would have been spent
  // on an empty list.
  expect(log).toEqual([]);
  state.workspaces = [space('a')];
  newcomers.meet();
  await clock.advance(0);
  expect(log[0]).toBe('known before: a');
});

test.each(['yes', 'no'] as const)(
  'in a copy of the own data root, what was unfinished waits for a question of its own (%s)',
  async (word) => {
    const { state, start } = openInstallation();
    state.workspaces = [space('a'), space('plain'), space('stranger')];
    // `plain` is copied as well but has nothing unfinished, so it is known without a question.
    state.copied = ['', 'a', 'plain'];
    state.brought = { stranger: HOOK };
    const { newcomers, clock, questions, log } = start();
    newcomers.add(companions(log, { root: ['Un chat'], a: ['Un bucle activo'] }).kind);
    newcomers.meet();
    await clock.advance(MINUTE);
    expect([null, '/data/a', '/data/plain'].map(newcomers.isKnown)).toEqual([false, false, true]);
    // The strangers get a yes in both rows; `word` answers only the question about the copy.
    await questions[0]?.answer('yes');
    await clock.advance(MINUTE);
    expect(questions.map(({ about }) => about)).toEqual([
      ['stranger: Comando: ./hook.sh'],
      ['Carpeta raíz de datos: Un chat', 'a: Un bucle activo'],
    ]);
    expect(questions[1]?.text).toContain('es una copia');
    log.length = 0;
    await questions[1]?.answer(word);
    expect(log).toContain(word === 'yes' ? 'welcome: root,a' : 'off: root,a');
  },
);
