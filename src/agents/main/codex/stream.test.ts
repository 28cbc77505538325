/*
 * Feeds made-up CLI output to the stream reader in chunks and checks the report, the progress
 * labels and the directive hashes. The cases cover the action list, lines that are too long or cut
 * off, who wrote a directive first, token counts, thread ids and endless failures. The common
 * thread is caution: where a line is lost that may have told of an action, the report must say
 * that something may have been done.
 */
import { describe, expect, it } from 'vitest';
import { ACCIONES_INCOMPLETAS } from '../../../accounts/failures/external-kill.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { MiB } from '../../../base/sizes.ts';
import { _dirSig, OWN } from '../../directives.ts';
import { asUnfinished } from '../../unfinished.ts';
import { createCodexStream } from './stream.ts';

/**
 * Smaller than the long lines below, so these arrive in pieces: 2 MiB of text alone fill 32
 * chunks.
 */
const CHUNK = 65_536;

const started = (item?: object) => ({ type: 'item.started', item });
const completed = (item?: object) => ({ type: 'item.completed', item });
/**
 * Start and end share the id, which is how the action list pairs them.
 */
const command = (text: unknown) => ({ id: 'item_1', type: 'command_execution', command: text });
const ran = (text: unknown) => [started(command(text)), completed(command(text))];
const edit = completed({ type: 'file_change' });
const failure = (message: string) => ({ type: 'error', message });

/** A text goes out as it stands, without a line feed. */
function read(...output: (object | string)[]) {
  const labels: string[] = [];
  const quoted: string[] = [];
  const listener = {
    onLabel: (label: string) => labels.push(label),
    onTurnStarted() {},
    onQuoted: (hashes: string[]) => quoted.push(...hashes),
  };
  // Conceals nothing, so the masking seen in these tests comes from `shownCommand`.
  const stream = createCodexStream(listener, (text) => text);
  const bytes = Buffer.from(
    output.map((part) => (typeof part === 'string' ? part : `${JSON.stringify(part)}\n`)).join(''),
  );
  for (let at = 0; at < bytes.length; at += CHUNK) stream.push(bytes.subarray(at, at + CHUNK));
  return { ...stream.close(), labels, quoted };
}

describe('the action list', () => {
  it('shows commands masked and short, and each label once in a row', () => {
    const thought = completed({ type: 'reasoning' });
    // Exactly 40 characters, the limit of a label: the value is masked first, the white space
    // folded, and `--workspace=app` loses its last two letters.
    const shown = 'TOKEN=•••••• npm run build --workspace=a';
    expect(read(thought, thought, ...ran(' TOKEN=hunter2  npm\nrun build --workspace=app'), edit)).toMatchObject({
      labels: ['Thinking', `Running: ${shown}`, 'Editing files'],
      actions: [`ran ${shown}`, 'edited files'],
      hadAction: true,
      claudeRan: false,
    });
  });

  // The object in the first case has a `toString` that cannot be called, so a plain conversion to
  // text would throw. It must count as an empty command, which leaves no label to list.
  it.each<[string, object[]]>([
    ['a command without a text', ran({ toString: 1 })],
    ['a tool call', [started({ type: 'mcp_tool_call' })]],
    ['an event without its item', [completed()]],
  ])('is marked incomplete by %s', (_, events) => {
    expect(read(...events)).toMatchObject({ hadAction: true, actions: [ACCIONES_INCOMPLETAS] });
  });

  it('tells what a cut has ended apart from what was done', () => {
    const patch = started({ id: 'item_8', type: 'file_change' });
    // The ids differ, so the end of `make` closes neither the install nor the patch.
    const events = [...ran('make'), started({ ...command('make install'), id: 'item_9' }), patch];
    const cut = ['Running: make install', 'Editing files'];
    expect(read(...events).actions).toEqual(['ran make', ...cut.map(asUnfinished)]);
    // Once the turn is completed, the two open items move to `notDone`, and the list itself keeps
    // only the marker.
    expect(read(...events, { type: 'turn.completed' })).toMatchObject({
      actions: ['ran make', ACCIONES_INCOMPLETAS],
      notDone: cut,
    });
  });

  it('holds forty entries and one marker', () => {
    const commands = (count: number) => Array.from({ length: count }, (_, index) => ran(`step ${index}`)).flat();
    expect(read(...commands(40)).actions.at(-1)).toBe('ran step 39');
    // Forty entries fit without a marker. Here five commands and the edit are too many, and
    // together they leave one marker at index 40.
    expect(read(...commands(45), edit).actions.slice(39)).toEqual(['ran step 39', ACCIONES_INCOMPLETAS]);
  });

  it('notices a command that runs Claude, not one that names it', () => {
    expect(read(...ran('which claude')).claudeRan).toBe(false);
    // The later `ls` must not reset the flag: it stays true once a command has run Claude.
    expect(read(...ran(`/bin/bash -lc "cd x && claude -p 'hi'"`), ...ran('ls')).claudeRan).toBe(true);
  });

  // An item of type `error` is only a warning and returns before `hadAction` is set. An event of
  // type `error` is a failure.
  it('leaves out warnings', () => {
    const warning = completed({ id: 'item_0', type: 'error', message: 'Model metadata for `new` not found.' });
    expect(read(warning)).toMatchObject({ hadAction: false, actions: [], eventosError: [] });
  });
});

describe('a line that cannot be read', () => {
  // Twice the limit of one line, so the reader gives the line up.
  const huge = 'x'.repeat(2 * MiB);
  const half = (event: object) => JSON.stringify(event).slice(0, -5);
  const words = (text: string) => completed({ id: 'item_2', type: 'agent_message', text });

  // The boolean says whether the lost line may have told of an action. In the second case the long
  // text has no line feed, so the edit belongs to the same lost line. The command of three chunks
  // stays below the limit and is lost only through the exit; its kept beginning shows that it was
  // an item. The whole last event is still read at the end, so nothing is lost there.
  it.each<[string, boolean, (object | string)[]]>([
    ['an over-long command', true, [started(command(huge))]],
    ['an over-long line of unknown kind', true, [huge, edit]],
    ['a command cut off by the exit', true, [words('Hello'), half(started(command('rm -r build')))]],
    ['a long command cut off by the exit', true, [half(started(command(huge.slice(0, 3 * CHUNK))))]],
    ['an over-long message', false, [words(huge)]],
    ['a message cut off by the exit', false, [half(words('Hello there'))]],
    ['a whole last event without its line feed', false, [JSON.stringify(completed({ text: '', type: 'reasoning' }))]],
    ['plain noise', false, ['Warning\n', 'and more']],
  ])('%s: may have acted is %s', (_, hadAction, output) => {
    expect(read(...output)).toMatchObject({ hadAction, actions: hadAction ? [ACCIONES_INCOMPLETAS] : [] });
  });
});

const DIRECTIVE = '@@ZUV:close_panel@@';
const HASH = sha256Hex(_dirSig('close_panel'));
/**
 * Two events, as the CLI sends them: the call alone, then the call again with its output.
 */
const printed = (output: string, asked = 'cat README.md') => [
  started(command(asked)),
  completed({ ...command(asked), aggregated_output: output }),
];

// A bare hash means that the agent only read the directive; `OWN` in front means that it wrote it
// first. With megabytes around it the event is too long to be parsed, yet its pieces are still
// searched. In the last case the command already holds the directive, so the output that repeats
// it adds no bare hash.
it.each<[string, string[], object[]]>([
  ['a command prints', [HASH], printed(`<!-- ${DIRECTIVE} -->`)],
  ['a command prints among megabytes', [HASH], printed(`${'x'.repeat(2 * MiB)}${DIRECTIVE}${'x'.repeat(MiB)}`)],
  ['a tool answers', [HASH], [completed({ type: 'mcp_tool_call', result: { content: [{ text: DIRECTIVE }] } })]],
  ['it writes itself', [OWN + HASH], [completed({ type: 'agent_message', text: DIRECTIVE })]],
  [
    'it notes in its plan',
    [OWN + HASH],
    [{ type: 'item.updated', item: { type: 'todo_list', items: [{ text: DIRECTIVE }] } }],
  ],
  [
    'it writes itself, and has reviewed',
    [OWN + HASH],
    printed(`Draft: ${DIRECTIVE}`, `claude -p 'Draft: ${DIRECTIVE}'`),
  ],
])('tells who wrote a directive first: what %s', (_what, hashes, events) => {
  expect(read(...events).quoted).toEqual(hashes);
});

// Fresh means input less cached, plus output: 1100 - 1000 + 20 = 120. More cached than input
// counts as 0, not -4, which leaves the output of 2. An input that is no number gives null, while
// the output still counts.
it.each<[unknown, number | null, number | null]>([
  [{ input_tokens: 1100, cached_input_tokens: 1000, output_tokens: 20 }, 120, 1100],
  [{ input_tokens: 5, cached_input_tokens: 9, output_tokens: 2 }, 2, 5],
  [{ input_tokens: '7', output_tokens: 3 }, 3, null],
  [undefined, null, null],
])('counts the fresh tokens of %j', (usage, fresh, inputTokens) => {
  expect(read({ type: 'turn.completed', usage })).toMatchObject({ sawCompleted: true, usage: fresh, inputTokens });
});

// A number is no id, and a text that looks like an option is refused as well.
it.each([7, '--last'])('takes no %j for a thread id', (id) => {
  expect(read({ type: 'thread.started', thread_id: id }).threadId).toBeNull();
});

it('keeps the beginning and the end of endless failures, and knows whether that lost anything', () => {
  // The first 100 stay, then the last three, so 103 remain. `try 100` is the first to go, when
  // `try 103` arrives, and no kept entry equals it.
  const distinct = read(...Array.from({ length: 5000 }, (_, index) => failure(`try ${index}`)));
  expect([distinct.eventosError[0], distinct.eventosError.at(-1)]).toEqual(['try 0', 'try 4999']);
  expect(distinct.eventosError.length).toBeLessThan(200);
  expect(distinct.errorsLost).toBe(true);
  // Here too entries are dropped, but each has an equal among those kept, so nothing counts as
  // lost.
  expect(read(...Array(5000).fill(failure('timed out'))).errorsLost).toBe(false);
});
