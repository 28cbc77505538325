import { describe, expect, test, vi } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { held } from '../../../../test/held.ts';
import { memoryStorage } from '../../../../test/runner.ts';
import { createAdapter, type PagePorts } from './index.ts';

function element() {
  const marks = new Map<string, string>();
  return {
    writes: 0,
    getAttribute: (name: string) => marks.get(name) ?? null,
    setAttribute(name: string, value: string) {
      this.writes++;
      marks.set(name, value);
    },
    mark: () => [...marks.values()].join(),
  };
}

const emptyPanel = () => ({
  convId: null as string | null,
  _layoutConvId: null as string | null,
  el: element(),
  sendBtn: element(),
  input: { value: '' },
  attachments: [] as { name: string; path: string }[],
  history: [{}],
  busy: false,
  reqId: null as string | null,
  _hydrating: false,
  _queueCommitting: false,
  _finalizing: 0,
});

type Panel = ReturnType<typeof emptyPanel>;

const panelOf = (fields: Partial<Panel> = {}): Panel => ({ ...emptyPanel(), ...fields });

function page(panels: Panel[], changes: Partial<PagePorts> = {}, storage = memoryStorage()) {
  const clock = manualClock();
  const manager = panelOf();
  const loopAgent = panelOf();
  const hosts = { save: () => true, saveQueue: () => true };
  const state = { place: 'board', blocked: true, isLoopRunning: false, gone: '' };
  const nameField = element();
  const ports = {
    api: { webSettleEffects: async () => {}, webExecutionBlocked: () => state.blocked },
    storage,
    clock,
    panels: () => [...panels, manager, loopAgent],
    hostOf: (panel: unknown) => ({ ...hosts, mode: panel === manager ? 'manager' : undefined }),
    isOwn: (panel: unknown) => panel === manager || panel === loopAgent,
    workspaceOf: () => 'ws',
    isChatGone: (id: string) => id === state.gone,
    checkpoint: vi.fn(async () => ({ ok: true })),
    drawAttachments(panel: Panel, files: Panel['attachments']) {
      panel.attachments = files;
    },
    stop: vi.fn(async () => {}),
    saveBoard: () => true,
    saveQueues: () => true,
    saveLayout() {},
    stopLoops: () => 2,
    isLoopRunning: () => state.isLoopRunning,
    sharedFields: () => [[nameField, state.place]],
    place: () => state.place,
    ...changes,
  } as unknown as PagePorts;
  const adapter = createAdapter(ports);
  return {
    ...adapter,
    clock,
    storage,
    state,
    manager,
    nameField,
    ports,
    committed: () => adapter.zuvWebCommit().then(({ state }) => state, String),
  };
}

describe('an input counts', () => {
  test('once its pasted file is there, and a failed paste fails one input, not the next', async () => {
    const { zuvWebTrack, committed, clock } = page([panelOf({ convId: 'a' })]);
    const paste = held<void>();
    zuvWebTrack(paste.promise);
    const commit = committed();
    await clock.advance(10_000);
    paste.end(Promise.reject(new Error('disk full')));
    expect([await commit, await committed()]).toEqual(['Error: disk full', 'persisted']);

    zuvWebTrack(new Promise(() => {}));
    const endless = committed();
    await clock.advance(25_000);
    expect(await endless).toContain('El adjunto todavía no tiene un guardado confirmado');
  });

  test('once no queue is on its way into a chat', async () => {
    const panel = panelOf({ convId: 'a', _queueCommitting: true });
    const { committed, clock } = page([panel]);
    const endless = committed();
    await clock.advance(25_100);
    expect(await endless).toContain('La acción todavía no tiene un guardado confirmado');
    const commit = committed();
    await clock.advance(100);
    panel._queueCommitting = false;
    await clock.advance(100);
    expect(await commit).toBe('persisted');
  });

  const refused = () => false;
  const UNSAVED = 'No se pudo guardar el estado';
  test.each<[string, Partial<PagePorts>, string]>([
    ['the board', { saveBoard: refused }, UNSAVED],
    ['a queue', { saveQueues: refused }, UNSAVED],
    ["the manager's chat", { hostOf: () => ({ save: refused }) as never }, UNSAVED],
    ['a chat', { checkpoint: async () => ({ ok: false, error: '' }) }, 'No se pudo confirmar la conversación'],
    ['a call', { checkpoint: () => Promise.reject(new Error()) }, 'No se pudo confirmar la conversación'],
  ])('only when %s is saved', async (_name, changes, failure) => {
    expect(await page([panelOf({ convId: 'a' })], changes).committed()).toBe(`Error: ${failure}`);
  });

  test('when a chat is saved at the second try, was deleted or is still loading', async () => {
    const checkpoint = vi.fn<PagePorts['checkpoint']>(async () => undefined);
    checkpoint.mockResolvedValueOnce({ ok: false, error: 'not_on_disk' }).mockResolvedValueOnce({ ok: true });
    const panels = [
      panelOf({ convId: 'a' }),
      panelOf({ convId: 'loading', _hydrating: true }),
      panelOf({ history: [] }),
    ];
    const { committed } = page(panels, { checkpoint });
    expect([await committed(), checkpoint.mock.calls.length]).toEqual(['persisted', 2]);
    expect(await committed()).toBe('persisted');
  });
});

describe('what stands in a composer', () => {
  const file = { name: 'a.png', path: '/a.png' };

  test('is there after a new start, in its own chat, and never takes the place of newer words', async () => {
    const first = page([panelOf({ convId: 'a', input: { value: 'words' }, attachments: [file] }), panelOf()]);
    first.manager.attachments = [file];
    await first.committed();

    const loading = panelOf({ convId: 'a', _hydrating: true });
    const other = panelOf({ convId: 'b', input: { value: 'newer' } });
    const next = page([other, loading], {}, first.storage);
    next.zuvWebSemanticContext();
    expect([loading.input.value, other.input.value, next.manager.attachments]).toEqual(['', 'newer', [file]]);
    loading._hydrating = false;
    next.zuvWebSemanticContext();
    expect([loading.input.value, loading.attachments]).toEqual(['words', [file]]);
    other.input.value = '';
    Object.assign(loading, { input: { value: '' }, attachments: [] });
    await next.committed();
    next.zuvWebSemanticContext();
    expect([loading.input.value, next.storage.getItem('zuvWebDrafts')]).toEqual([
      '',
      '{"zuv":{"text":"","attachments":[{"name":"a.png","path":"/a.png"}]}}',
    ]);
  });

  test('comes back in its place also when its chat has no name yet, and goes with a panel that is closed', async () => {
    const words = (panels: Panel[]) => panels.map(({ input }) => input.value);
    const first = page([panelOf(), panelOf({ input: { value: 'second' } }), panelOf({ attachments: [file] })]);
    await first.committed();

    const panels = [panelOf({ convId: 'a' }), panelOf(), panelOf()];
    const next = page(panels, {}, first.storage);
    next.zuvWebSemanticContext();
    expect(words(panels)).toEqual(['', '', 'second']);
    // There is no third panel yet: what stood in it waits, also over one more start.
    await next.committed();
    const more = [panelOf(), panelOf()];
    const last = page(more, {}, first.storage);
    last.zuvWebSemanticContext();
    more.push(panelOf());
    last.zuvWebSemanticContext();
    expect([words(more), more[2]?.attachments]).toEqual([['', 'second', ''], [file]]);

    await last.committed();
    more.splice(1, 2, panelOf());
    await last.committed();
    expect([words(more), last.storage.getItem('zuvWebDrafts')]).toEqual([['', ''], '{}']);
  });

  test('stands there once though the page keeps it too, and behind words that have no chat yet', async () => {
    const { storage } = page([]);
    const drafts = { 'conv:a': { text: 'once', attachments: [] }, 'conv:b': { text: 'older', attachments: [file] } };
    storage.setItem('zuvWebDrafts', JSON.stringify(drafts));
    const opening = panelOf({ _layoutConvId: 'a' });
    const other = panelOf({ convId: 'b', input: { value: 'newer' } });
    const { zuvWebSemanticContext, committed } = page([opening, other], {}, storage);
    expect([await committed(), opening.input.value, storage.getItem('zuvWebDrafts')]).toEqual([
      'persisted',
      '',
      JSON.stringify({ ...drafts, 'conv:b': { text: 'newer\nolder', attachments: [file] } }),
    ]);
    Object.assign(opening, { convId: 'a', _layoutConvId: null, input: { value: 'once' } });
    zuvWebSemanticContext();
    expect(opening.input.value).toBe('once');
  });

  test('is what the page has kept when its chat comes back into a panel, and nothing older beside it', async () => {
    const panel = panelOf({ convId: 'a', input: { value: 'helllo' }, attachments: [file] });
    const { zuvWebSemanticContext, committed } = page([panel]);
    await committed();
    // Corrected, and the other chat opened, by one input.
    Object.assign(panel, { convId: 'b', input: { value: '' }, attachments: [] });
    await committed();
    Object.assign(panel, { convId: 'a', input: { value: 'hello' } });
    zuvWebSemanticContext();
    expect([panel.input.value, panel.attachments]).toEqual(['hello', []]);
  });

  test('goes with its chat, unless that is only out of sight', async () => {
    const { storage } = page([]);
    const drafts = (...ids: string[]) => JSON.stringify(Object.fromEntries(ids.map((id) => [`conv:${id}`, {}])));
    storage.setItem('zuvWebDrafts', drafts('deleted', 'elsewhere'));
    const { state, committed } = page([], {}, storage);
    state.gone = 'deleted';
    await committed();
    expect(storage.getItem('zuvWebDrafts')).toBe(drafts('elsewhere'));
  });

  test('is not written over when it cannot be read', async () => {
    const storage = memoryStorage();
    storage.setItem('zuvWebDrafts', '[]');
    const { zuvWebSemanticContext, committed } = page([panelOf({ convId: 'a' })], {}, storage);
    expect(zuvWebSemanticContext).toThrow('Estado de borradores inválido');
    expect([await committed(), storage.getItem('zuvWebDrafts')]).toEqual([
      'Error: Estado de borradores inválido',
      '[]',
    ]);
  });
});

test('a press on "Enviar" cannot become a stop, nor reach another chat, but a new chat gets its name unnoticed', () => {
  const panel = panelOf();
  const { zuvWebSemanticContext, state } = page([panel]);
  const look = () => [zuvWebSemanticContext(), panel.el.mark(), panel.sendBtn.mark()];
  const [place, chat, send] = look();
  panel.convId = 'a';
  expect(look()).toEqual([place, chat, send]);
  expect([panel.el.writes, panel.sendBtn.writes]).toEqual([1, 1]);
  Object.assign(panel, { busy: true, reqId: 'r1' });
  const [, , stop] = look();
  Object.assign(panel, { busy: false, convId: 'b' });
  const [, other, sendOther] = look();
  expect(new Set([send, stop, sendOther]).size).toBe(3);
  expect(other).not.toBe(chat);
  state.place = 'a question';
  expect(look()[0]).not.toBe(place);
});

test('a name that was typed for one board cannot become that of the next', () => {
  const { zuvWebSemanticContext, state, nameField } = page([]);
  const look = () => [zuvWebSemanticContext(), nameField.mark()][1];
  const first = look();
  expect(look()).toBe(first);
  state.place = 'another board';
  expect(look()).not.toBe(first);
});

test('a stop reaches every chat, and tells how many there are', async () => {
  const { zuvWebStop, ports } = page([panelOf(), panelOf()]);
  expect(await zuvWebStop()).toEqual({ stopped: 4, loopsPaused: 2 });
  expect(ports.stop).toHaveBeenCalledTimes(4);
});

test.each<[string, (page: { panel: Panel; state: { blocked: boolean; isLoopRunning: boolean } }) => unknown]>([
  ['waits for no review', ({ state }) => (state.blocked = false)],
  ['has a loop at work', ({ state }) => (state.isLoopRunning = true)],
  ['has an agent at work', ({ panel }) => (panel.busy = true)],
  ['takes in a reply', ({ panel }) => (panel._finalizing = 1)],
  ['moves a message out of a queue', ({ panel }) => (panel._queueCommitting = true)],
  ['loads a chat', ({ panel }) => (panel._hydrating = true)],
])('tasks that were cut cannot go on while the page %s', (_name, disturb) => {
  const panel = panelOf({ convId: 'a' });
  const { zuvWebRecoveryIdle, state } = page([panel]);
  expect(zuvWebRecoveryIdle()).toBe(true);
  disturb({ panel, state });
  expect(zuvWebRecoveryIdle()).toBe(false);
});
