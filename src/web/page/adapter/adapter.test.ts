/*
 * Runs the page's adapter over plain objects in place of panels, fields and ports, with a clock
 * that moves by hand. The tests change a panel or one port and then look at what the adapter
 * answers: whether a commit counts as persisted, which marks it leaves on elements, how many chats
 * a stop reaches, and whether cut tasks may go on.
 */
import { describe, expect, test, vi } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { held } from '../../../../test/held.ts';
import { createAdapter, type PagePorts } from './index.ts';

/**
 * Keeps attributes like an element of the page, and counts the writes so that a needless one
 * shows.
 */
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
  el: element(),
  sendBtn: element(),
  history: [{}],
  busy: false,
  reqId: null as string | null,
  _hydrating: false,
  _queueCommitting: false,
  _finalizing: 0,
});

type Panel = ReturnType<typeof emptyPanel>;

const panelOf = (fields: Partial<Panel> = {}): Panel => ({ ...emptyPanel(), ...fields });

function page(panels: Panel[], changes: Partial<PagePorts> = {}) {
  const clock = manualClock();
  // Two more panels that the page has by itself, so page([]) still holds two and page([a, b])
  // holds four.
  const own = [panelOf(), panelOf()];
  const state = { place: 'board', blocked: true, isLoopRunning: false };
  const nameField = element();
  const ports = {
    api: { webSettleEffects: async () => {}, webExecutionBlocked: () => state.blocked },
    clock,
    panels: () => [...panels, ...own],
    hostOf: () => ({ save: () => true, saveQueue: () => true }),
    isOwn: (panel: Panel) => own.includes(panel),
    checkpoint: vi.fn(async () => ({ ok: true })),
    saveDrafts: () => true,
    stop: vi.fn(async () => {}),
    saveBoard: () => true,
    saveQueues: () => true,
    saveLayout() {},
    stopLoops: () => 2,
    isLoopRunning: () => state.isLoopRunning,
    // The place is read at each call, so a test can change state.place between two looks.
    sharedFields: () => [[nameField, state.place]],
    place: () => state.place,
    ...changes,
  } as unknown as PagePorts;
  const adapter = createAdapter(ports);
  return {
    ...adapter,
    clock,
    state,
    nameField,
    ports,
    // Turns a refusal into text such as "Error: disk full". A test can thus start a commit, move
    // the clock, and await it later without a stray rejection.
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
    // The second commit follows at once and must not meet the error of the first.
    expect([await commit, await committed()]).toEqual(['Error: disk full', 'persisted']);

    // A paste that never ends: the commit has to give up by itself after 25 seconds, which is less
    // than the 30 that waits.effect grants an input.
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
    // The flag is still set after this step and falls before the next, so the commit must look
    // again by itself. The commit that gave up earlier leaves no trace.
    await clock.advance(100);
    panel._queueCommitting = false;
    await clock.advance(100);
    expect(await commit).toBe('persisted');
  });

  const refused = () => false;
  const UNSAVED = 'No se pudo guardar el estado';
  test.each<[string, Partial<PagePorts>, string]>([
    ['the board', { saveBoard: refused }, UNSAVED],
    ['what stands in a composer', { saveDrafts: refused }, UNSAVED],
    ['a queue', { saveQueues: refused }, UNSAVED],
    ["the manager's chat", { hostOf: () => ({ save: refused }) as never }, UNSAVED],
    ['a chat', { checkpoint: async () => ({ ok: false, error: '' }) }, 'No se pudo confirmar la conversación'],
    ['a call', { checkpoint: () => Promise.reject(new Error()) }, 'No se pudo confirmar la conversación'],
  ])('only when %s is saved', async (_name, changes, failure) => {
    // The other ports report success, so the failure can come only from the one that the row
    // replaces.
    expect(await page([panelOf({ convId: 'a' })], changes).committed()).toBe(`Error: ${failure}`);
  });

  test('when a chat is saved at the second try, was deleted or is still loading', async () => {
    // After the two answers below, checkpoint gives undefined, which the second commit must take
    // for a chat that was deleted.
    const checkpoint = vi.fn<PagePorts['checkpoint']>(async () => undefined);
    checkpoint.mockResolvedValueOnce({ ok: false, error: 'not_on_disk' }).mockResolvedValueOnce({ ok: true });
    const panels = [
      panelOf({ convId: 'a' }),
      panelOf({ convId: 'loading', _hydrating: true }),
      panelOf({ history: [] }),
    ];
    const { committed } = page(panels, { checkpoint });
    // Two calls are the first try and the repeat for "a". A call for the chat that is loading
    // would make it three.
    expect([await committed(), checkpoint.mock.calls.length]).toEqual(['persisted', 2]);
    expect(await committed()).toBe('persisted');
  });
});

test('a press on "Enviar" cannot become a stop, nor reach another chat, but a new chat gets its name unnoticed', () => {
  const panel = panelOf();
  const { zuvWebSemanticContext, state } = page([panel]);
  // The order matters: asking for the context sets the marks, which are read after it.
  const look = () => [zuvWebSemanticContext(), panel.el.mark(), panel.sendBtn.mark()];
  const [place, chat, send] = look();
  panel.convId = 'a';
  expect(look()).toEqual([place, chat, send]);
  // A first id for a new chat changes no mark, and the unchanged marks are not written again.
  expect([panel.el.writes, panel.sendBtn.writes]).toEqual([1, 1]);
  Object.assign(panel, { busy: true, reqId: 'r1' });
  const [, , stop] = look();
  // Idle once more but in another chat, so the button's mark must equal neither the first nor that
  // of the stop.
  Object.assign(panel, { busy: false, convId: 'b' });
  const [, other, sendOther] = look();
  expect(new Set([send, stop, sendOther]).size).toBe(3);
  expect(other).not.toBe(chat);
  state.place = 'a question';
  expect(look()[0]).not.toBe(place);
});

test('a name that was typed for one board cannot become that of the next', () => {
  const { zuvWebSemanticContext, state, nameField } = page([]);
  // The context is asked for only to refresh the mark on the field; its own value is dropped.
  const look = () => [zuvWebSemanticContext(), nameField.mark()][1];
  const first = look();
  expect(look()).toBe(first);
  state.place = 'another board';
  expect(look()).not.toBe(first);
});

test('a stop reaches every chat, and tells how many there are', async () => {
  const { zuvWebStop, ports } = page([panelOf(), panelOf()]);
  // Two given panels and the page's own two make 4, and the 2 is what stopLoops reports.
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
  // The page is idle before the row's one change, so that change alone accounts for the refusal
  // after it.
  expect(zuvWebRecoveryIdle()).toBe(true);
  disturb({ panel, state });
  expect(zuvWebRecoveryIdle()).toBe(false);
});
