/*
 * Feeds `lectorMuse` made-up CLI output and checks the report it builds. The table goes through
 * `read`, which turns events into lines, cuts the bytes at seeded random places and returns what
 * `fin` reports. The last test drives a reader by hand, because it checks the hashes told through
 * the callback and needs no report.
 */
import { expect, test } from 'vitest';
import { randomFrom } from '../../../../../test/random.ts';
import { sha256Hex } from '../../../../base/main/hash.ts';
import { _dirSig, OWN } from '../../../directives.ts';
import { lectorMuse, type MuseReport } from './stream.ts';

type Event = [type: string, payload?: object];

/**
 * Without a name, `JSON.stringify` drops the undefined `tool_name`, so the reader meets a result
 * that has no such field and files it under "?".
 */
const tool = (tool_name?: string, outcome = 'success'): Event => [
  'tool.result',
  { correlation_facts: { tool_name, outcome } },
];
const started = (command_id: string): Event => ['run.lifecycle.started', { command_id }];
const completed = (command_id: string, text = ''): Event => ['run.terminal.completed', { command_id, text }];

function read(events: (Event | string)[], seed = 0): MuseReport {
  const lines = events.map((event) =>
    typeof event === 'string' ? event : JSON.stringify({ payload_type: event[0], payload: event[1] }),
  );
  // No newline follows the last line, so its event counts only if `fin` flushes the unread rest.
  // Cutting bytes instead of text also lets a cut fall inside the two bytes of "ñ".
  const bytes = Buffer.from(lines.join('\n'));
  const [reader, random] = [lectorMuse(200), randomFrom(seed)];
  for (let at = 0; at < bytes.length; ) {
    const length = 1 + random.below(40);
    reader.feed(bytes.subarray(at, at + length));
    at += length;
  }
  return reader.fin();
}

// In the tools case `read_file` counts nowhere, the denied `edit_file` is only seen, and the
// second `shell` adds nothing to the sets. The tokens are 3 + 4 + 5 = 12, as the input "x" adds 0.
test.each<[string, (Event | string)[], Partial<MuseReport>]>([
  ['the last run completes', [started('a'), completed('a', 'Hecho ñ\n')], { text: 'Hecho ñ', final: true }],
  [
    'a later run has nothing to add',
    [started('a'), completed('a', 'Hecho'), started('b'), completed('b')],
    { text: 'Hecho' },
  ],
  [
    'a later run was cut',
    [started('a'), completed('a', 'Hecho'), ['run.output.delta', { command_id: 'b', text: 'Voy a ' }]],
    { text: '', final: false, partial: 'Voy a' },
  ],
  [
    'a run that failed says why',
    [['run.terminal.failed', { text: 'x', reason: { code: 7 } }]],
    { text: '', terminal: 'failed', reason: '{"code":7}' },
  ],
  [
    'tools that can change things',
    [tool('read_file'), tool('shell'), tool('edit_file', 'denied'), tool(), tool('shell')],
    { actions: ['shell', '?'], vistas: ['shell', 'edit_file', '?'], hadAction: true },
  ],
  ['work for a sub-agent', [tool('subagent_spawn')], { actions: ['subagent_spawn'], vistas: [], hadAction: true }],
  ['a line too long to read', ['x'.repeat(300), started('a')], { vistas: ['?'], eventos: 2 }],
  ['no event at all', ['muse: hello', ''], { eventos: 0, hadAction: false }],
  [
    'what was used',
    [
      ['run.model.configured', { model_id: 'spark' }],
      ['run.usage', { models: [{ input_tokens: 3, output_tokens: 4 }, { input_tokens: 'x' }] }],
      ['run.usage', { models: [{ output_tokens: 5 }] }],
    ],
    { model: 'spark', tokens: 12 },
  ],
])('%s', (_name, events, report) => {
  // Twenty seeds give twenty ways of cutting the same bytes; the report must not depend on them.
  // Only the fields named in the row are compared.
  for (let seed = 0; seed < 20; seed++) expect(read(events, seed)).toMatchObject(report);
});

test('tells which directives the agent has only read, and which it wrote itself', () => {
  const quoted: string[] = [];
  const reader = lectorMuse(undefined, (hashes) => quoted.push(...hashes));
  const events: Event[] = [
    ['tool.call', { arguments: { text: '@@ZUV:open_panels:2@@' } }],
    ['tool.result', { output: '@@ZUV:open_panels:2@@ @@ZUV:close_panel@@' }],
    completed('a', '@@ZUV:sleep_when_idle@@'),
  ];
  // Each line ends in a newline here, so it is read at once and `fin` is not needed.
  for (const [payload_type, payload] of events)
    reader.feed(Buffer.from(`${JSON.stringify({ payload_type, payload })}\n`));
  // The call had already said `open_panels`, hence the `OWN` prefix; `close_panel` appears only in
  // a result. The directive in the final answer yields no hash, as only `tool.` events reach the
  // directives.
  expect(quoted).toEqual([OWN + sha256Hex(_dirSig('open_panels', '2')), sha256Hex(_dirSig('close_panel'))]);
});
