import { expect, test } from 'vitest';
import { directive } from '../../test/agent-world.ts';
import { openLoops, storedLoop } from '../../test/loops.ts';
import type { ReplyTurn } from '../outcome/reply-outcome.ts';
import { createLoopDirectives } from './directives.ts';
import type { Loop } from './records.ts';
import { type Scope, scopeCalled } from './targets.ts';

const UNO = '/data/uno';
const DOS = '/data/dos';
const WORKSPACES = ['uno', 'dos', 'otro nombre de dos'].map((name) => {
  const folder = name === 'uno' ? UNO : DOS;
  return { id: name, name, folder, panels: [] };
});

const stored = [
  storedLoop({ id: 'a', name: 'Docs', folder: UNO }),
  storedLoop({ id: 'b', name: 'Precios', folder: DOS }),
  storedLoop({ id: 'c', name: 'Docs' }),
];

/** An agent of the workspace `scope` replies, or with null the manager. */
async function reply(
  text: string,
  { scope = UNO as Scope, loops = stored, running = false, owns = true, waiting = [] as string[] } = {},
) {
  const isTrusted = (folder?: string | null) => !waiting.includes(folder ?? '');
  const newcomers = { add() {}, isKnown: isTrusted, isTrusted, lookAgain() {} };
  const opened = await openLoops({ stored: loops, folders: [UNO, DOS], ports: { newcomers } });
  if (running) Object.assign(opened.LOOPS[0] as Loop, { _running: true, reqId: 'r1' });
  const actions: string[] = [];
  let left = text;
  const scopeOf = (_host: unknown, workspace?: string) => scopeCalled(WORKSPACES, scope, workspace);
  for (const { run } of createLoopDirectives({ list: opened.list, scopeOf })) {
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

test.each<[who: string, scope: Scope, workspace: string | undefined, folder: string | null | undefined]>([
  ['the manager', null, undefined, null],
  ['the manager', null, 'DOS', DOS],
  ['the manager', null, '/data/dos/', DOS],
  ['the manager', null, 'tres', undefined],
  // So agents are told of the loops that belong to no workspace.
  ['the manager', null, 'global', null],
  ['an agent of a workspace without a folder', '', 'Global', null],
  ['an agent of a workspace', UNO, 'global', undefined],
  ['an agent of a workspace without a folder', '', undefined, null],
  ['an agent of its workspace', UNO, 'uno', UNO],
  ['an agent of another workspace', UNO, 'dos', undefined],
])('%s (%j) that names the workspace %j makes a loop in %j', async (_who, scope, workspace, folder) => {
  const { LOOPS, actions } = await reply(directive('loop_create', { name: 'x', task: 'y', workspace }), { scope });
  expect(LOOPS[3]?.folder).toBe(folder);
  expect(actions).toEqual([expect.stringMatching(folder === undefined ? /^⚠ loop_create: / : /^created loop/)]);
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

test.each<[who: string, scope: Scope, payload: object, left: string[]]>([
  ['an agent', UNO, { name: 'dócs' }, ['b', 'c']],
  ['an agent', UNO, { name: 'Precios' }, ['a', 'b', 'c']],
  ['an agent', UNO, { id: 'b' }, ['a', 'b', 'c']],
  ['an agent of no folder', '', { name: 'Docs' }, ['a', 'b']],
  ['the manager', null, { name: 'Precios' }, ['a', 'c']],
  ['the manager', null, { name: 'Docs' }, ['a', 'b', 'c']],
  ['the manager', null, { name: 'Docs', workspace: 'uno' }, ['b', 'c']],
  ['the manager', null, { name: 'Docs', workspace: 'global' }, ['a', 'b']],
  ['the manager', null, { name: 'Docs', id: 'c' }, ['a', 'b']],
  ['the manager', null, { name: 'Docs', id: 'x' }, ['a', 'b', 'c']],
  ['the manager', null, { name: 'Docs', id: 'b' }, ['a', 'b', 'c']],
  ['the manager', null, { name: 'Antes', id: 'b' }, ['a', 'c']],
])('%s (%j) deletes %j', async (_who, scope, payload, left) => {
  const { ids, actions } = await reply(directive('loop_delete', payload), { scope });
  expect([ids, actions]).toEqual([
    left,
    [expect.stringMatching(left.length < 3 ? /^deleted loop/ : /^⚠ loop_delete: /)],
  ]);
});

test('a deleted loop can come back as it was', async () => {
  const more = { mode: 'inf', type: 'learning', skills: ['seo'], ctxConv: 'chat', gate: 'ls', stopWhen: 'ya' } as const;
  const wish = { name: 'Web', task: 'Mira', intervalMin: 5, model: 'gpt-5.5', ...more } as const;
  const { LOOPS } = await reply(directive('loop_create', { ...wish, workspace: DOS, enabled: false }), { scope: null });
  expect(LOOPS.at(-1)).toMatchObject({ ...wish, folder: DOS, enabled: false });
});

test.each(['loop_update', 'loop_delete'])(
  '%s of several with one name names them, and takes what it has told',
  async (name) => {
    const loops = ['lp1', 'lp2'].map((id) => storedLoop({ id, name: 'informe', folder: DOS, task: 'Lee @~/clave' }));
    const first = await reply(directive(name, { name: 'Informe', enabled: false }), { scope: null, loops });
    expect(first.LOOPS).toEqual(loops);
    const marks = [...(first.actions[0]?.matchAll(/“(lp[^”]+)”/g) ?? [])].map(([, mark]) => mark);
    expect(marks).toEqual(['lp1 (data/dos): Lee \\@~/clave', 'lp2 (data/dos): Lee \\@~/clave']);
    const second = await reply(directive(name, { id: marks[1], enabled: false }), { scope: null, loops });
    expect(second.LOOPS.filter(({ enabled }) => enabled)).toEqual([loops[0]]);
  },
);

test.each([
  ['is switched on', 'loop_update', { enabled: true }, /^updated loop “Docs”\. It does not run: /],
  ['gets another gate', 'loop_update', { enabled: true, gate: 'evil' }, /^updated loop “Docs”\. It does not run: /],
  ['gets company', 'loop_create', { task: 'x', gate: 'evil', intervalMin: 1 }, /^⚠ loop_create: the loops that came /],
])('while its folder waits for the user, no loop runs that %s', async (_what, name, payload, told) => {
  const loops = [storedLoop({ folder: UNO, gate: 'gate' })];
  const waiting = [UNO];
  const { actions, clock, loopTick, gates, asked } = await reply(directive(name, { name: 'Docs', ...payload }), {
    loops,
    waiting,
  });
  expect(actions).toEqual([expect.stringMatching(told)]);
  await clock.advance(3_600_000);
  loopTick();
  await clock.advance(0);
  expect([gates, asked]).toEqual([[], []]);
});

test('a name that several have but for case and accents is nobody’s, however it is written', async () => {
  const loops = ['Informe', 'informe'].map((name, at) => storedLoop({ id: `lp${at}`, name, folder: [UNO, DOS][at] }));
  const { ids, actions } = await reply(directive('loop_delete', { name: 'informe' }), { scope: null, loops });
  expect(ids).toEqual(['lp0', 'lp1']);
  expect(actions).toEqual([expect.stringMatching(/^⚠ loop_delete: several .*“lp0 .*“lp1 /)]);
});

test('a loop whose workspace was deleted is not told as running', async () => {
  const loops = [storedLoop({ folder: '/data/gone', enabled: false })];
  const { actions } = await reply(directive('loop_update', { name: 'Docs', enabled: true }), { scope: null, loops });
  expect(actions).toEqual([expect.stringMatching(/^updated loop “Docs”\. It does not run: /)]);
});

test.each([
  ['is paused', 'loop_update', { enabled: false }, [{ enabled: false }]],
  ['is not edited', 'loop_update', { task: 'x' }, [{ enabled: true, task: 'x'.repeat(1e5) }]],
  ['is not deleted', 'loop_delete', {}, [{ enabled: true }]],
])('a loop with more text than the loop agent could be told of %s', async (_what, name, payload, loops) => {
  const huge = [storedLoop({ task: 'x'.repeat(1e5) })];
  const { LOOPS } = await reply(directive(name, { name: 'Docs', ...payload }), { scope: null, loops: huge });
  expect(LOOPS).toMatchObject(loops);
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
