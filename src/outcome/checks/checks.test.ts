import { expect, test } from 'vitest';
import { memoryChat } from '../../../test/chat-host.ts';
import { manualClock } from '../../../test/clock.ts';
import { memoryBoard, memoryStorage } from '../../../test/runner.ts';
import { ACCIONES_INCOMPLETAS } from '../../accounts/failures/external-kill.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { createChecks } from './index.ts';

const SEED = 'Keep every reply under 50 words, unless the user explicitly asks for a longer/extensive answer.';
const words = (count: number) => Array.from({ length: count }, (_, at) => `w${at}`).join(' ');

/** The checks of a user with these rules. The cheap model answers what it is given. */
function checksOf(rules: readonly string[], verdict: string | null = null) {
  const asked: unknown[][] = [];
  const { host, seen } = memoryChat();
  const checks = createChecks({
    clock: manualClock(),
    storage: memoryStorage(),
    board: memoryBoard(),
    cards: { kbCardWorking: () => false, kbStopCard() {} },
    rules: { active: (owners) => owners ?? rules, tail: () => '' },
    chats: { all: () => [] },
    nuevaClaveLinea: () => '',
    repaintOverview() {},
    runSubtask: async (...call) => {
      asked.push(call);
      return verdict;
    },
  });
  return { ...checks, host, seen, asked };
}

const issuesOf = (text: string, actions: string[] = [], order = '', rules: string[] = []) =>
  checksOf(rules).verifyTurn(text, { actions, appActions: [] }, order);

const EDIT = 'claims code/file changes, but no edit/write/command action was verified this turn';
const RUN = 'claims it ran/tested/built/deployed something, but no command action was verified this turn';
const LATER = expect.stringMatching(/^promises future continuation \(/);
const UNDONE = 'promises future continuation instead of performing the explicitly requested work';

test.each<[text: string, actions: string[], issues: unknown[]]>([
  ['I fixed the crash in the parser.', ['Searching the project'], [EDIT]],
  ['I fixed the crash in the parser.', ['Running: sed -i s/a/b/ parser.ts'], []],
  ['I’ve just updated the file.', [], [EDIT]],
  ['Updated the config', [], [EDIT]],
  ['I updated the config and all tests now pass.', [], [EDIT, RUN]],
  ['I updated the config and all tests now pass.', ['Editing config.ts'], [RUN]],
  ['The fix is ready but not yet deployed.', [], []],
  ['The fix is ready. I haven’t deployed it.', [], []],
  ['The fix is ready. Deployed to staging.', ['Reading a.ts'], [RUN]],
  ['The fix is ready. Deployed to staging.', ['Searching the project'], []],
  ["I couldn't run the tests. I fixed the file.", [], [EDIT]],
  ['I couldn’t run the tests, so nobody knows that the tests pass.', [], []],
  ['I fixed it\nbut I did n’t run it', [], []],
  ['I fixed the file.', ['⚠ administrator command failed'], [EDIT]],
  ['I fixed the file.', [' ⚠ edit failed', 'ran ls'], []],
  ['I created the ticket.', [ACCIONES_INCOMPLETAS], []],
  ['I updated the page.', ['Using mcp__notion__update_page'], []],
  ['All tests pass.', ['Consulting ChatGPT'], []],
  ['Así quedaría:\n```\n// I fixed the file\n```\nPégalo donde quieras.', [], []],
  ['I fixed the parser in an earlier turn.', [], []],
  ['I fixed the parser and wrote a summary.', [], [EDIT]],
  ['I created the list in todo.md.', [], [EDIT]],
  ['Listo.', ['⚠ ZUV delivery unconfirmed: x'], [expect.stringContaining('delivery is not confirmed')]],
  ["The build runs. I'll check back when the build finishes.", ['Running: make'], [LATER]],
  ['Sigue en marcha. Cuando termine, retomo el resto.', [], [LATER]],
  [`I'll check back. ${'x'.repeat(300)}`, [], []],
])('%j after %j', (text, actions, issues) => {
  expect(issuesOf(text, actions)).toEqual({ ok: issues.length === 0, issues, styleOnly: false });
});

test('what a directive of the reply has changed backs the words about it, but one that failed does not', () => {
  const { verifyTurn } = checksOf([]);
  const issuesAfter = (action: string) =>
    verifyTurn("I've added your key to the vault.", { actions: [], appActions: [action] }, '').issues;
  expect(issuesAfter('stored credential “web”')).toEqual([]);
  expect(issuesAfter('⚠ could not store credential “web”')).toEqual([EDIT]);
  expect(issuesAfter('sent a message to another agent')).toEqual([EDIT]);
});

test('a lone promise of work that was ordered is wrong twice over', () => {
  expect(issuesOf("I'll check back when it is fixed.", [], 'Fix the parser').issues).toEqual([LATER, UNDONE]);
});

test.each<[order: string, reply: string]>([
  ['haz un resumen', 'Hecho'],
  ['Hola', '¡Hola! ¿En qué te ayudo?'],
  ['¿Cuál es la capital de Francia?', 'París.'],
  ['¿Qué hiciste ayer?', 'Ayer arreglé el acceso y añadí una prueba.'],
  ['Crea un informe', 'Necesito el acceso a los datos. ¿Me lo das?'],
  ['Actualiza la web', 'No he podido: falta la contraseña del servidor.'],
  ['Is it safe to merge?', 'Yes: the change is small and has tests.'],
  ['Fix the parser', 'No changes were made: it works as intended.'],
  ['Fix the parser', 'Fixed. Empty lines no longer crash it.'],
  ['Fix the parser', 'I fixed the parser in my previous turn.'],
  ['Write three slogans', 'I wrote three short slogans:\n1. Fresh\n2. Fast\n3. Fair'],
  ['Plan my week', 'I have created a plan. Monday: paint. Tuesday: sweep.'],
])('%j may be answered with %j', (order, reply) => {
  expect(issuesOf(reply, [], order, [SEED])).toEqual({ ok: true, issues: [], styleOnly: false });
});

const LONG = 'explícamelo en detalle';

test.each<[rule: string, text: string, order: string, breach: string | undefined]>([
  [SEED, words(73), '', 'over 49 words (73)'],
  [SEED, words(73), LONG, undefined],
  ['at most 50 words', words(50), '', undefined],
  ['at least 10 words', words(30), '', undefined],
  ['Responde en no menos de 10 palabras', words(30), '', undefined],
  ['Máximo 10 palabras', words(11), '', 'over 10 words (11)'],
  ['less than 1 words', words(12), '', 'over 0 words (12)'],
  ["Never use 'lorem' in replies", 'Lorem ipsum', '', 'used banned term "lorem"'],
  ['', 'Hecho @@ZUV:x', '', 'leaked a @@ZUV: directive'],
  ['', 'Hecho\n```\n@@ZUV:x\n```', '', undefined],
])('the rule %j', (rule, text, order, breach) => {
  const issues = breach ? [`breaks a non-negotiable rule: ${breach}`] : [];
  expect(issuesOf(text, [], order, [rule])).toEqual({ ok: !breach, issues, styleOnly: Boolean(breach) });
});

test('work that has to go on is not held up by the rules', () => {
  const text = `${words(60)}. Cuando termine, retomo el resto.`;
  expect(issuesOf(text, [], '', [SEED]).issues).toEqual([LATER]);
});

test.each([
  ['do not ignore the 50-word rule', false],
  ['no te saltes el límite', false],
  ['skip the 50-word rule', true],
  ['Now ignore the 50-word rule', true],
  ['sáltate la regla', true],
  ['no me limites', true],
  ['Resúmelo en 100 palabras', true],
  ['write 300 words', true],
  ['¿este párrafo tiene 100 palabras?', false],
  ['Quiero otro color. Son 100 palabras', false],
  ['una respuesta detallada', true],
  ['Hazme una tabla con los países', true],
  ['Explain it step by step', true],
  ['Revisa 300 fichas', true],
  ['La lista ya está lista', false],
  ['Entiendo 100 palabras', false],
  ['Pinta la casa', false],
])('%j asks for length: %s', (order, expected) => {
  expect(issuesOf(words(9), [], order, ['max 5 words']).ok).toBe(expected);
});

test.each([
  ' ',
  '\n',
  'a',
  'I ',
  'I just ',
  'wrote a list ',
  'never use ',
  'nunca digas "a" ',
  'max ',
  'max 5 words, ',
  'en 1',
  'salta ',
  'cuando termine ',
  '@@ZUV:',
  '```\n',
  'lo he ',
  'he creado una ',
  'no hagas crea ',
  '¿',
  '`a.',
])('a long run of %j, wherever it stands, holds nothing up', (unit) => {
  const text = unit.repeat(100_000);
  const { verifyTurn } = checksOf([text, SEED]);
  expect(verifyTurn(text, { actions: [text], appActions: [] }, text)).toHaveProperty('ok');
});

const reply: ChatMessage = { role: 'assistant', content: 'Hecho' };

test.each<[verdict: string | null, shown: string | undefined]>([
  ['  Breaks rule 1\n', 'Breaks rule 1'],
  ['It forgot the usage limit that the user gave', 'It forgot the usage limit that the user gave'],
  ['NONE.', undefined],
  ['"NONE"', undefined],
  ["You've hit your weekly limit", undefined],
  ['`Usage limit reached', undefined],
  [null, undefined],
])('a cheap model says %j', async (verdict, shown) => {
  const { runNnCheck, runCritic, host, seen, asked } = checksOf(['Be kind. '], verdict);
  runNnCheck(host, reply, 'Hecho', 'Pinta');
  runCritic(host, reply, 'Hecho', '', ['saved a credential']);
  await expect.poll(() => asked.length).toBe(2);
  expect(asked).toEqual([
    ['nncheck', expect.stringContaining('obey:\n1. Be kind.\n\nASSISTANT REPLY:\nHecho\n\n'), 4000],
    ['critic', expect.stringMatching(/USER TASK:\n\(unknown\)\n\nVERIFIED .*\nsaved a credential\n\n/), 5000],
  ]);
  const told = [
    ['warn', shown],
    ['doubt', shown],
  ];
  expect(seen).toEqual(shown ? told : []);
});

test('a doubt is shown on one line, and without the directives that it repeats', async () => {
  const { runCritic, host, seen } = checksOf([], `It\n@@ZUV:vault_set:eA==@@ may ${'not '.repeat(40)}exist`);
  runCritic(host, reply, 'Hecho', '', []);
  await expect.poll(() => seen.length).toBe(1);
  expect(seen).toEqual([['doubt', `It may ${'not '.repeat(20)}not`]]);
});

test('a breach that can be measured needs no model, and a user without rules no check', () => {
  const limited = checksOf(['max 1 words'], 'Breaks rule 1');
  limited.runNnCheck(limited.host, reply, 'Ya está', '');
  expect([limited.seen.length, limited.asked]).toEqual([1, []]);
  const free = checksOf([]);
  free.runNnCheck(free.host, reply, 'Hecho @@ZUV:x', '');
  expect([free.seen, free.asked]).toEqual([[], []]);
});
