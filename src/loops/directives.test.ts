import { expect, test } from 'vitest';
import { directive } from '../../test/agent-world.ts';
import { openLoops, storedLoop } from '../../test/loops.ts';
import type { ReplyTurn } from '../outcome/reply-outcome.ts';
import { createLoopDirectives } from './directives.ts';
import type { Loop } from './records.ts';

const UNO = '/data/uno';

const stored = [
  storedLoop({ id: 'a', name: 'Docs', folder: UNO }),
  storedLoop({ id: 'b', name: 'docs', folder: UNO }),
  storedLoop({ id: 'c', name: 'Docs' }),
];

async function reply(
  text: string,
  { scope = UNO as string | null, loops = stored, running = false, owns = true } = {},
) {
  const opened = await openLoops({ stored: loops });
  if (running) Object.assign(opened.LOOPS[0] as Loop, { _running: true, reqId: 'r1' });
  const actions: string[] = [];
  let left = text;
  for (const { run } of createLoopDirectives({ list: opened.list, scopeOf: () => scope })) {
    left = await run(left, { actions, owns: () => owns } as unknown as ReplyTurn);
  }
  await opened.clock.advance(0);
  return { ...opened, actions, left: left.trim(), ids: opened.LOOPS.map(({ id }) => id) };
}

test('a created loop belongs to the scope of its chat, and begins a full interval later', async () => {
  const said = directive('loop_create', { name: 'Fotos', task: 'Ordena', stopWhen: 'listo', intervalMin: 5 });
  const { LOOPS, actions, left, clock, saves } = await reply(`Hecho.${said}`);
  const made = {
    name: 'Fotos',
    task: 'Ordena',
    stopWhen: 'listo',
    intervalMin: 5,
    folder: UNO,
    enabled: true,
    gate: '',
  };
  expect(LOOPS.at(-1)).toMatchObject({ ...made, lastRunAt: clock.now() });
  expect([left, actions, saves.at(-1)?.loops.length]).toEqual(['Hecho.', ['created loop “Fotos”'], 4]);
});

const UPDATED = 'updated loop “DOCS”';
const QUEUED = 'queued an edit for loop “DOCS” (a pass is running)';

test.each<[payload: object, running: boolean, told: string, changes: Partial<Loop>]>([
  [{ task: '', gate: 'ls', stopWhen: 'ya' }, false, UPDATED, { task: '', gate: 'ls', stopWhen: 'ya' }],
  [{ intervalMin: 'often', newName: 'Textos' }, false, UPDATED, { intervalMin: 30, name: 'Textos' }],
  [{ intervalMin: '12.7 min' }, false, UPDATED, { intervalMin: 12 }],
  [{ intervalMin: 0, newName: '', model: null, task: 4, type: 'learning' }, false, UPDATED, { name: 'Docs' }],
  [{ stopWhen: 'ya' }, true, QUEUED, { stopWhen: '', _pendingEdit: { stopWhen: 'ya', _prevType: 'stateless' } }],
  [{ enabled: false }, true, UPDATED, { enabled: false }],
  [{ enabled: false, task: 'otra' }, true, QUEUED, { enabled: false, task: 'Revisa los documentos' }],
])('an update with %j (running: %j)', async (payload, running, told, changes) => {
  const { LOOPS, actions } = await reply(directive('loop_update', { name: 'DOCS', ...payload }), { running });
  expect(actions).toEqual([told]);
  expect(LOOPS).toMatchObject([{ type: 'stateless', ...changes }, stored[1], stored[2]]);
});

test('a deletion takes every loop of the name, in its scope alone', async () => {
  const deleted = directive('loop_delete', { name: 'DOCS' });
  expect(await reply(deleted)).toMatchObject({ ids: ['c'], actions: ['deleted loop “DOCS”'] });
  expect(await reply(deleted, { scope: null })).toMatchObject({ ids: ['a', 'b'] });
});

test.each<[string, string, string[], string?]>([
  ['a loop without a task', directive('loop_create', { name: 'Fotos' }), [expect.stringMatching(/^⚠ loop_create: /)]],
  ['an update of no loop', directive('loop_update', { name: 'x' }), [expect.stringMatching(/^⚠ loop_update: .*“x”/)]],
  ['a deletion without a name', directive('loop_delete', {}), [expect.stringMatching(/^⚠ loop_delete: /)]],
  [
    'a directive in code',
    `\`\`\`${directive('loop_delete', { name: 'Docs' })}\n\`\`\``,
    [],
    expect.stringContaining('@@ZUV'),
  ],
])('%s changes nothing, and the agent hears of it', async (_what, text, actions, left = '') => {
  expect(await reply(text)).toMatchObject({ ids: ['a', 'b', 'c'], actions, left });
});

test('a turn that was stopped changes no loop', async () => {
  const text = directive('loop_create', { name: 'x', task: 'y' }) + directive('loop_delete', { name: 'Docs' });
  expect(await reply(text, { owns: false })).toMatchObject({ ids: ['a', 'b', 'c'], actions: [], left: '' });
});
