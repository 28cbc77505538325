/*
 * Checks how the printed output of a turn becomes a result, and that the shortened text which
 * `keepStream` holds of a stream reads like the whole. Small makers build events, `linesOf` writes
 * them as the program prints them, and `read` gives answers and failures the same shape, so one
 * table can expect both. The last group sends such lines through `keepStream` in pieces, cut short
 * or too long, and reads or compares what was kept.
 */
import { describe, expect, it, test } from 'vitest';
import { megabytesInUse } from '../../../../../../test/bench/memory.ts';
import { randomFrom } from '../../../../../../test/random.ts';
import { KiB, MiB } from '../../../../../base/sizes.ts';
import { keepStream } from './output.ts';
import { parseHeadlessResult } from './result.ts';

const text = (data: unknown) => ({ type: 'text', data });
const call = (toolName: unknown, kind: unknown = 'execute') => ({ type: 'tool_call', toolName, kind });
const thought = { type: 'thought', data: 'hm' };
const end = { type: 'end' };
/**
 * Mixes the two spellings of the counters, so both have to be understood within one record. A
 * cache argument that is left out becomes `undefined`, which `JSON.stringify` drops: the printed
 * event then lacks that member altogether, which is what the cases with a missing part need.
 */
const usage = (total: number, input: unknown, output: unknown, cacheRead?: unknown, cacheWritten?: unknown) => ({
  usage: {
    total_tokens: total,
    input_tokens: input,
    outputTokens: output,
    cacheReadInputTokens: cacheRead,
    cache_creation_input_tokens: cacheWritten,
  },
});
/**
 * The last event gets its line feed too. `keepStream` takes a line for finished only there, or
 * when `end` is called.
 */
const linesOf = (events: unknown[]) => events.map((event) => `${JSON.stringify(event)}\n`).join('');

/** The result; of a failure, what it carries and its message as `error`. */
function read(output: string): object {
  try {
    return parseHeadlessResult(output);
  } catch (failure) {
    // The spread copies what `failureWith` assigned to the error, but not its message, which is no
    // enumerable member and has to be named.
    return { ...(failure as Error), error: (failure as Error).message };
  }
}

/**
 * Expected wherever the output leaves a doubt. It is written out again instead of imported, so
 * changing the parser's own constant makes these cases fail.
 */
const UNPROVEN = { hadAction: true, safeToReplay: false };
const INCOMPLETE = { ...UNPROVEN, error: 'Grok returned incomplete structured telemetry' };

describe('a stream', () => {
  it.each<[string, unknown[], object]>([
    ['an answer', [thought, text('Hi'), text('!'), end], { text: 'Hi!', tokens: 0, actions: [], hadAction: false }],
    [
      'remarks before the last tool call',
      [text('Looking.'), call('bash'), text('Still.'), call('edit'), text(' Done. '), end],
      { text: ' Done. ', actions: ['bash', 'edit'], hadAction: true },
    ],
    ['a directive among them', [text('@@ZUV:x@@'), call('bash'), text('Done.'), end], { text: '@@ZUV:x@@Done.' }],
    ['nothing after the last call', [text('Done.'), call('bash'), text(' '), end], { text: 'Done. ' }],
    [
      'reading alone',
      [call('Read_File', 'READ'), call('grep', 'search'), text('Hi'), end],
      { actions: [], hadAction: false },
    ],
    ['a reading kind with another tool', [call('bash', 'read'), text('Hi'), end], { actions: ['bash'] }],
    [
      'calls with odd names',
      [call('x'.repeat(300)), { type: 'tool_call', title: 'mysql --password=abc' }, call(''), call({ a: 1 }), end],
      { actions: ['x'.repeat(80), 'mysql --password=••••••', 'tool', '{"a":1}'] },
    ],
    ['no end', [text('Hi')], { text: 'Hi', ...UNPROVEN }],
    ['two ends', [text('Hi'), end, end], { text: 'Hi', ...UNPROVEN }],
    ['an end that is not the last', [end, text('Hi')], { text: 'Hi', ...UNPROVEN }],
    ['an unknown event', [text('Hi'), { type: 'something_new' }, end], { text: 'Hi', ...UNPROVEN }],
    ['a text without words', [text(null), end], { text: '', ...UNPROVEN }],
    [
      'something that is no event',
      [call('bash'), text('Hi'), 7, end],
      { ...INCOMPLETE, text: 'Hi', actions: ['bash'] },
    ],
    [
      'a failure before any action',
      [text('Hi'), { type: 'error', message: 'status 401' }, end],
      { error: 'status 401', text: 'Hi', hadAction: false, safeToReplay: true },
    ],
    [
      'a failure after one',
      [call('bash'), { type: 'error', error: { message: 'quota' } }, end],
      { error: 'quota', actions: ['bash'], ...UNPROVEN },
    ],
    ['a failure without an end', [{ type: 'error', message: 'quota' }], { error: 'quota', ...UNPROVEN }],
    [
      'one model that was used',
      [{ ...end, modelUsage: { 'grok-5': { modelCalls: 2 }, 'grok-mini': { outputTokens: 0 } } }],
      { modelObserved: 'grok-5', modelObservations: ['grok-5'], modelEvidence: 'end.modelUsage' },
    ],
    [
      'two of them',
      [{ ...end, modelUsage: { a: { modelCalls: 2 }, b: { outputTokens: 1 } } }],
      { modelObserved: null, modelObservations: ['a', 'b'] },
    ],
  ])('with %s', (_, events, expected) => {
    // Only the members named in a row are compared. A row without `error` therefore does not say
    // that the parser returned instead of throwing.
    expect(read(linesOf(events))).toMatchObject(expected);
  });

  // With a total of 1000, an input of 100, an output of 100 and a cache of 800 the parts add up,
  // and 1000 - 800 = 200 is shown. With 900 + 101 + 0 they make 1001, so the cache is not believed
  // and the full 1000 stays. In the last row the `usage` event gives 10 + 10 = 20, and the 70 on a
  // mere thought does not replace it.
  it.each<[string, unknown[], number]>([
    ['leaves out the cache', [{ ...end, ...usage(1000, 100, 100, 800) }], 200],
    ['also what was written to it', [{ ...end, ...usage(1000, ' 100 ', '100', 700, 100) }], 200],
    ['is the total when a part is missing', [{ ...end, ...usage(1000, 900, 100) }], 1000],
    ['is the total when the parts do not add up', [{ ...end, ...usage(1000, 900, 101, 0) }], 1000],
    [
      'is settled by the first end',
      [
        { ...end, ...usage(10, 5, 5, 0) },
        { type: 'usage', ...usage(99, 9, 90, 0) },
      ],
      10,
    ],
    ['is the highest before an end without one', [{ ...thought, ...usage(70, 0, 0) }, thought, end], 70],
    [
      'is the highest without an end',
      [
        { type: 'usage', ...usage(50, 10, 10, 30) },
        { ...thought, ...usage(70, 0, 0) },
      ],
      20,
    ],
  ])('has a token count that %s', (_, events, tokens) => {
    expect(read(linesOf(events))).toMatchObject({ tokens });
  });
});

// Outputs that are not simply a stream. A text of which no line parses is a plain answer, unless
// it begins like JSON: then it counts as a broken stream, as does a remark printed before sound
// events. In the last row the names come out as a, b, c because the parser reads `actions`,
// `tool_calls` and `tool_use` in that order, whatever their order in the document.
test.each<[string, object]>([
  [' \n', { text: '', tokens: 0, actions: [], ...UNPROVEN }],
  ['Hello\nthere\n', { text: 'Hello\nthere', tokens: 0, ...UNPROVEN }],
  ['{"type":"text","da', INCOMPLETE],
  [`warning: x\n${linesOf([text('Hi'), end])}`, { ...INCOMPLETE, text: 'Hi' }],
  ['[1]', { ...UNPROVEN, error: 'Grok returned invalid structured telemetry' }],
  ['{"a":1}', { ...UNPROVEN, error: 'Grok returned unknown structured output' }],
  [
    JSON.stringify({ result: 'Hi', ...usage(1000, 100, 100, 800), modelUsage: { a: { modelCalls: 1 } } }),
    { text: 'Hi', tokens: 200, modelObserved: 'a', modelEvidence: 'result.modelUsage', ...UNPROVEN },
  ],
  [
    '{"text":"","response":"Hi","tool_use":{"name":"c"},"tool_calls":[{"function":{"name":"b"}}],"actions":["a"]}',
    { text: 'Hi', tokens: 0, actions: ['a', 'b', 'c'], ...UNPROVEN },
  ],
])('the output %j', (output, expected) => {
  expect(read(output)).toMatchObject(expected);
});

describe('what is kept of a stream', () => {
  const long = { a: 'x'.repeat(2_000) };
  // Each oddity here is a way for the short form to read differently: a total that falls from 40
  // to 30, letters of several bytes, a name that is an object, thoughts in a row. The quoted
  // secret runs for 500 characters, so a careless cut would part it from its closing quote before
  // it is masked.
  const events = [
    thought,
    { ...thought, ...usage(40, 10, 10) },
    { ...thought, ...usage(30, 10, 10) },
    text('Mirando «ñ» 🙂.'),
    { ...call('bash'), input: 'x'.repeat(5_000), title: 'y'.repeat(500) },
    { ...call(long, long), title: 7 },
    { type: 'tool_call', title: `SECRET="${'two words '.repeat(50)}" make` },
    { ...call('read_file', 'read'), rawOutput: 'x'.repeat(5_000) },
    { type: 'available_commands', commands: ['x'.repeat(5_000)] },
    thought,
    thought,
    text('Hecho 🙂.'),
  ];
  const whole = linesOf([...events, { ...end, ...usage(90, 10, 30) }]);

  // Feeds the output in pieces whose lengths `pieces` chooses from what is left. A length of 0 is
  // raised to 1, or the loop would not end. Lengths count UTF-16 units, so a piece may end between
  // the two halves of 🙂; that does no harm as long as pieces are joined as strings before bytes
  // are made of them.
  function keep(output: string, pieces: (rest: string) => number, wasCut = false) {
    const kept = keepStream();
    for (let rest = output; rest; ) {
      const length = Math.max(1, pieces(rest));
      kept.add('stdout', rest.slice(0, length));
      rest = rest.slice(length);
    }
    kept.end(wasCut);
    return kept.stdout;
  }

  it('is small, and read like the whole', () => {
    const kept = keep(whole, ({ length }) => length);
    expect(kept.length).toBeLessThan(2 * KiB);
    expect(read(kept)).toEqual(read(whole));
    // Without its `end` the stream is read by other rules, for its tokens and for calls that may
    // be unfinished, so this is compared as well.
    expect(read(keep(linesOf(events), () => 100))).toEqual(read(linesOf(events)));
  });

  it.each([1, 2, 3, 4, 5])('does not depend on how it arrives (seed %i)', (seed) => {
    const { below } = randomFrom(seed);
    const kept = keep(whole, ({ length }) => length);
    // The seed also sets the size of the pieces, from at most about 200 characters to about 1,000.
    for (let round = 0; round < 50; round++) expect(keep(whole, () => below(seed * 200))).toBe(kept);
  });

  it.each([1, 2, 3])('never proves a run that was cut anywhere to be harmless (seed %i)', (seed) => {
    const { below } = randomFrom(seed);
    const harmless = linesOf([thought, text('Hi'), call('grep', 'search'), text('Done.'), end]);
    expect(read(harmless)).toMatchObject({ hadAction: false });
    for (let round = 0; round < 200; round++) {
      // Even the longest cut misses the closing brace of the `end` event, so no round holds a
      // complete run by chance.
      const cut = harmless.slice(0, below(harmless.length - 2));
      const found = read(keep(cut, () => below(40), true));
      expect(found).toMatchObject(UNPROVEN);
      // A half line would make the parser throw for incomplete telemetry. `end(true)` puts the
      // oversized marker in its place, an event of unknown type, which leaves the run unproven but
      // readable.
      expect(found).not.toMatchObject({ error: expect.anything() });
    }
  });

  it('takes no more memory than its own length', async () => {
    const kept = keepStream();
    const chunk = Buffer.from(linesOf([text('x'.repeat(50)), { ...thought, data: 'x'.repeat(64 * KiB) }]));
    const before = await megabytesInUse();
    // `toString` makes a new string each round. If a kept line were a slice of its chunk, the 200
    // MiB would stay in memory, though only some 100 bytes a round are kept.
    for (let sum = 0; sum < 200 * MiB; sum += chunk.length) kept.add('stdout', chunk.toString());
    expect((await megabytesInUse()) - before).toBeLessThan(10);
    expect(kept.stdout.length).toBeGreaterThan(100 * KiB);
  });

  it('has a marker for a line that is too long, and goes on after it', () => {
    const kept = keepStream(8 * MiB, 100);
    // No piece is over 100 characters by itself. The second line passes the limit at 15 + 90 =
    // 105, and what follows is skipped up to the line feed.
    for (const piece of [
      linesOf([text('a')]),
      '{"type":"text",',
      'x'.repeat(90),
      'x'.repeat(90),
      `\n${linesOf([end])}`,
    ])
      kept.add('stdout', piece);
    expect(kept.stdout.split('\n')).toEqual([JSON.stringify(text('a')), '{"type":"oversized"}', '{"type":"end"}', '']);
  });

  it('ends at the line that is too much, and tells what was left out', () => {
    const kept = keepStream(100, 2 * MiB);
    // The thought shrinks to 19 bytes with its line feed. The 3 MiB after it have no line feed
    // yet, so they are counted as oversized only when the next piece brings one.
    const first = linesOf([{ ...thought, data: 'x'.repeat(1.5 * MiB) }]) + 'x'.repeat(3 * MiB);
    kept.add('stdout', first);
    const full = linesOf([text('a'.repeat(90)), text('b')]);
    const message = 'Grok output exceeded the safe limit (dropped: thought 1.5 MB, oversized 1 events)';
    // The marker adds 21 bytes to the 19, and the long text 116, which makes 156 of the allowed
    // 100. A line is stored before it is counted, so this one is kept and the `b` after it is not
    // read.
    expect(() => kept.add('stdout', `\n${full}`)).toThrow(message);
    expect(() => kept.add('stdout', linesOf([end]))).toThrow(message);
    // Nothing is held any more, so ending adds no line and does not throw again.
    kept.end(true);
    expect(kept.stdout).toMatch(/^\{"type":"thought"\}\n\{"type":"oversized"\}\n\{"type":"text","data":"a+"\}\n$/);
  });
});
