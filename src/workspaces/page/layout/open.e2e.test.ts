/*
 * Drives the chat page through opening, switching, resuming and taking over workspaces, and checks
 * the outcome on screen, in the stored records and in the calls made. `start` seeds the page's
 * storage, sets the chat index, loads the list and runs the resume; `tools` then gives the
 * scenario its readings and actions. Workspaces are written as strings of letters, so a whole
 * layout compares in one line. Answers to `convGet` decide what counts as interrupted. With
 * `slow`, a scenario gives them itself, in the order in which the page asks.
 */
import { describe, expect, test } from 'vitest';
import { type ChatPage, type ChatScene, chatPages } from '../../../../test/chat-page.ts';
import { playView } from '../../../../test/views.ts';
import type { Workspace } from '../../records.ts';

const open = chatPages();

/**
 * Ends with the assistant, so the resume check finds nothing left to answer. `ANSWERED.slice(0,
 * 1)` ends with the user's message and makes the same chat count as interrupted.
 */
const ANSWERED = [
  { role: 'user', content: 'hola' },
  { role: 'assistant', content: 'hecho' },
];

/** Each letter is a chat, and "_" an empty panel. */
const space = (id: string, chats: string, more: Partial<Workspace> = {}): Workspace => ({
  id,
  name: id,
  panels: [...chats].map((chat) => (chat === '_' ? null : chat)),
  ...more,
});
const letters = (places: (string | null)[]) => places.map((id) => id ?? '_').join('');

interface Start extends Pick<ChatScene, 'stored' | 'chats'> {
  /**
   * When false, the page knows no chats and `_convsLoaded` stays false, so a chat that cannot be
   * found must not be taken for a deleted one.
   */
  indexArrives?: boolean;
  /** `convGet` waits for the test. */
  slow?: boolean;
}

function tools({ page, api, inside }: ChatPage) {
  const stored = () => page.evaluate(() => ({ ...localStorage }) as Record<string, string>);
  return {
    page,
    api,
    inside,
    stored,
    // Reads the storage and not the list in memory, so it shows what a reload would find.
    async saved() {
      const list: Workspace[] = JSON.parse((await stored()).workspaces ?? '');
      return Object.fromEntries(list.map(({ id, panels }) => [id, letters(panels)]));
    },
    shown: async () => letters(await inside.evaluate(({ conversations: c }) => c.chatState.panels.map(c.chatIdOf))),
    // The chats in the order in which they were asked for. A repeated letter is a second request,
    // be it a load or a resume check.
    fetched: async () => (await api.calls('convGet')).join(''),
    go: (id: string) => inside.evaluate(({ workspaces }, id) => workspaces.openWorkspace(id), id),
    close: (place: number) =>
      inside.evaluate(({ conversations: c }, place) => c.closePanel(c.chatState.panels[place] as never), place),
  };
}

async function start(list: unknown[] | undefined, { stored, chats, indexArrives = true, slow }: Start = {}) {
  const opened = await open({
    panels: 0,
    spaces: [],
    chats: indexArrives ? (chats ?? [...'abcdm'].map((id) => ({ id }))) : [],
    stored: { ...(list && { workspaces: JSON.stringify(list) }), ...stored },
  });
  // Has to be in place before the list is opened below, because mounting a chat starts its load at
  // once.
  if (!slow) await opened.api.always('convGet', ANSWERED);
  await opened.inside.evaluate(({ conversations, workspaces, context }, indexArrives) => {
    conversations.chatState._convsLoaded = indexArrives;
    workspaces.loadWorkspaces();
    // Not awaited: the resume waits for `convGet`, which slow scenarios answer only later. The
    // saved workspace is in view all the same, since it is opened before the first wait.
    void workspaces.bootResumeAllWorkspaces(context.storage.getItem('lastView'), workspaces.workspaceState.activeWsId);
  }, indexArrives);
  return tools(opened);
}

describe('the first opening', () => {
  test('of a new installation shows four empty panels, ready to type', async () => {
    const { page, saved } = await start(undefined);
    expect(Object.values(await saved())).toEqual(['____']);
    expect(await page.locator('.panel:first-child textarea:focus').count()).toBe(1);
  });

  test('drops chats that are gone, gives each chat one panel, and survives damaged records', async () => {
    const { shown, saved, go } = await start([
      null,
      space('uno', 'a_xab'),
      space('dos', 'bc'),
      { id: 'tres', panels: 7 },
    ]);
    // In `a_xab` the unknown x is dropped with its place, and the second a finds its chat already
    // in view and leaves an empty panel: `a__b`. Later b is still open in the cached panels of
    // uno, so `bc` becomes `_c`.
    expect(await shown()).toBe('a__b');
    await go('dos');
    await go('tres');
    expect(await saved()).toEqual({ uno: 'a__b', dos: '_c', tres: '____' });
  });

  test('loses no chat to a reload while the loads are under way', async () => {
    const first = await start([space('uno', 'ab_c')], { slow: true });
    await first.api.answer('convGet', ANSWERED);
    await first.api.fail('convGet', 'cut');
    // By now one load has landed, one has failed and one is still open. What is flushed here must
    // name all three chats, because the second start gets its list from these keys alone.
    await first.page.evaluate(() => dispatchEvent(new Event('pagehide')));
    const [[flushed]] = (await first.api.calls('uiSaveSync')) as [[{ keys: Record<string, string> }]];
    expect(await (await start(undefined, { stored: flushed.keys })).shown()).toBe('abc');
  });

  // No chat can be mounted at first, so the three panels are blank and `_hydrated` is false.
  // `switchTo` then leaves the half view unapplied, and its stored record has to last until a
  // start that knows b.
  test('without an index keeps every chat and the half view, whatever the user does', async () => {
    const stored = { 'halfView:uno': '{"conv":"b"}' };
    const first = await start([space('uno', 'abc'), space('dos', 'd')], { indexArrives: false, stored });
    expect(await first.shown()).toBe('___');
    await first.close(0);
    await first.inside.evaluate(({ conversations, workspaces }) => {
      conversations.createPanel().convId = 'm';
      workspaces.persistWs({ allowBlank: true });
    });
    await first.go('dos');
    await first.go('uno');
    expect(await first.saved()).toEqual({ uno: 'abcm', dos: 'd' });

    const next = await start(undefined, { stored: await first.stored() });
    expect([await next.shown(), await next.page.locator('.is-half').count()]).toEqual(['abcm', 1]);
  });
});

describe('switching', () => {
  test('back to a workspace fetches nothing, keeps its draft and sizes, and is remembered', async () => {
    const grid = { counts: [2], rowFr: [1], colFrByRow: [[3, 1]] };
    const { page, inside, go, shown, fetched, stored } = await start([
      space('uno', 'ab', { grid }),
      space('dos', '__'),
    ]);
    const weights = () => inside.evaluate(({ conversations }) => conversations.gridState.colFrByRow);
    await page.keyboard.type('borrador');
    await go('dos');
    // Without the reset of the row counts in the first build, dos would inherit the 3 to 1 columns
    // of uno.
    expect([await weights(), await page.locator('.panel').count()]).toEqual([[[1, 1]], 2]);
    await go('uno');
    // `ab` means one load per chat: the return took the panels and their sizes from the cache.
    expect([await shown(), await fetched(), await weights()]).toEqual(['ab', 'ab', [[3, 1]]]);
    expect(await page.locator('textarea:focus').inputValue()).toBe('borrador');
    expect((await stored()).activeWorkspace).toBe('uno');
  });

  test('a workspace out of view follows its panels, and gets the chats that were moved to it', async () => {
    const { inside, go, shown, saved } = await start([space('uno', 'ab_'), space('dos', 'd')]);
    await go('dos');
    await inside.evaluate(({ conversations, workspaces }) => {
      const { wsCache, WORKSPACES } = workspaces.workspaceState;
      // The cached panels of uno are a, b and an empty one. The first is discarded, the third
      // takes c, and m goes into the record alone, so it gets its panel only on the next visit:
      // `bcm`.
      const [closed, , fresh] = wsCache.get('uno')?.panels ?? [];
      conversations.discardPanel(closed as never);
      Object.assign(fresh ?? {}, { convId: 'c' });
      WORKSPACES[0]?.panels.push('m');
      workspaces.persistWs({ allowBlank: true });
    });
    expect(await saved()).toEqual({ uno: 'bcm', dos: 'd' });
    await go('uno');
    expect(await shown()).toBe('bcm');
  });

  test('a closed chat stays closed, and a cache of discarded panels counts as none', async () => {
    const { inside, go, close, shown } = await start([space('uno', 'ab'), space('dos', 'd')]);
    for (const id of ['dos', 'uno']) await go(id);
    await close(0);
    for (const id of ['dos', 'uno']) await go(id);
    expect(await shown()).toBe('b');
    // A cache entry without panels is treated like a first build. The record of dos has no chat
    // left by then, which gives the four empty places.
    await inside.evaluate(({ conversations, workspaces }) => {
      for (const panel of workspaces.workspaceState.wsCache.get('dos')?.panels ?? []) conversations.discardPanel(panel);
    });
    await go('dos');
    expect(await shown()).toBe('____');
  });

  test('a chat that failed to load is tried again in its own panel', async () => {
    const { api, go, shown } = await start([space('uno', 'a_'), space('dos', '')], { slow: true });
    await api.fail('convGet', 'cut');
    expect(await shown()).toBe('__');
    for (const id of ['dos', 'uno']) await go(id);
    // A new panel would give `__a`. The second load is never answered here: the chat counts as
    // shown because its id is bound to the panel before the load starts.
    expect(await shown()).toBe('a_');
  });
});

describe('at the start', () => {
  const list = [space('quiet', 'ab'), space('cut', 'cd'), space('mine', 'm_')];
  const chats = [{ id: 'a', userStopped: 1 as const }, ...[...'bcdm'].map((id) => ({ id }))];

  test('the saved workspace comes first, and an interrupted one is built without disturbing it', async () => {
    const stored = { activeWorkspace: 'mine', lastView: 'of another version' };
    const { page, api, inside, shown, fetched, ...rest } = await start(list, { stored, chats, slow: true });
    expect(await shown()).toBe('m_');
    await page.locator('textarea').nth(1).fill('escribo');
    // Selects the last letter, so that typing "e" after the build turns "escribo" into "escribe"
    // only if field, focus and selection were all put back.
    await page.keyboard.press('Shift+ArrowLeft');
    await api.answer('convGet', ANSWERED);
    await api.fail('convGet', 'cut');
    await api.answer('convGet', ANSWERED.slice(0, 1));
    // The load of m comes first, then the checks: a is skipped because the user stopped it, the
    // check of b fails and counts as not interrupted, and c is unanswered. That settles the
    // workspace without asking for d, and building it loads c and d.
    await expect.poll(fetched).toBe('mbccd');
    for (const _ of 'cd') await api.answer('convGet', ANSWERED);

    await page.keyboard.type('e');
    expect(await page.locator('.panel.active textarea').inputValue()).toBe('escribe');
    const live = await inside.evaluate(({ conversations }) =>
      conversations
        .allLivePanels()
        .slice(0, -1)
        .map(({ convId }) => convId),
    );
    expect([await shown(), letters(live), (await rest.stored()).activeWorkspace]).toEqual(['m_', 'm_cd', 'mine']);
  });

  test('a message that waits behind an answer has its workspace built, and none that waits for the user', async () => {
    // All three chats have a waiting message, but only d goes on: a was stopped by the user, and
    // the error on b leaves its message to the user. So cut is built and quiet is not.
    const waiting = [{ role: 'user', content: 'y esto', text: 'y esto', _qid: 'q1' }];
    const panelQueues = JSON.stringify({ a: waiting, b: waiting, d: waiting });
    const { inside } = await start(list, {
      stored: { activeWorkspace: 'mine', panelQueues },
      chats: chats.map((chat) => (chat.id === 'b' ? { ...chat, lastError: '⚠ Falta algo' } : chat)),
    });
    // The last one is the manager's.
    const live = () =>
      inside.evaluate(({ conversations: c }) =>
        c
          .allLivePanels()
          .slice(0, -1)
          .map(({ convId }) => convId),
      );
    await expect.poll(async () => letters(await live())).toBe('m_cd');
  });

  test('text that is selected in a chat stays so while another workspace is built', async () => {
    const { inside, page } = await start(list, { stored: { activeWorkspace: 'mine' } });
    await page.getByText('hecho', { exact: true }).selectText();
    // All chats are answered, so the start has built nothing out of view, and this call really
    // swaps the panels that hold the selection.
    await inside.evaluate(({ workspaces }) => workspaces.buildWsInBackground('quiet'));
    expect(await page.evaluate(() => getSelection()?.toString())).toBe('hecho');
  });

  test('whoever looks at another view meanwhile comes back to the same workspace', async () => {
    const stored = { activeWorkspace: 'mine' };
    const { api, inside, fetched, ...rest } = await start(list.slice(1), { stored, chats, slow: true });
    await playView({ inside }, 'zuv');
    await api.answer('convGet', ANSWERED);
    await api.answer('convGet', ANSWERED.slice(0, 1));
    await expect.poll(fetched).toBe('mccd');
    // The page began in a workspace, so cut is built there and back even while another view is on
    // screen. Opening it one way would leave cut as the active workspace.
    expect((await rest.stored()).activeWorkspace).toBe('mine');
  });

  test("the manager's view builds nothing, and no save then empties a workspace", async () => {
    const opened = await open({ panels: 0, spaces: [space('uno', 'ab')], chats });
    await opened.api.always('convGet', ANSWERED);
    await playView(opened, 'zuv');
    await opened.inside.evaluate(async ({ conversations, workspaces }) => {
      conversations.showView(conversations.CHATS);
      await workspaces.bootResumeAllWorkspaces('zuv', 'uno');
      // No panels are in view at this point, and the save must not write that emptiness over `ab`.
      workspaces.persistWs({ allowBlank: true });
    });
    expect([await tools(opened).shown(), await tools(opened).saved()]).toEqual(['', { uno: 'ab' }]);
  });
});

describe("another folder's layout", () => {
  async function meet(theirs: Workspace[], activeWorkspace: string) {
    const started = await start([space('uno', 'ab')], { stored: { zuvUiDoc: 'ours', zuvUiRev: '1' } });
    await started.page.keyboard.type('a medias');
    await started.inside.evaluate(({ conversations, workspaces }) => {
      workspaces.startState._wsDelArranque.add('uno');
      // Makes the panel of b look like an agent at work, so that ending it shows up as a call to
      // `abort`.
      Object.assign(conversations.chatState.panels[1] ?? {}, { busy: true, reqId: 'r1' });
    });
    await expect.poll(() => started.api.calls('uiSave'), { timeout: 20_000 }).not.toEqual([]);
    const value = { docId: 'theirs', keys: { workspaces: JSON.stringify(theirs), activeWorkspace } };
    await started.api.answer('uiSave', { ok: false, conflict: true, externo: true, gen: 9, value });
    // Saves straight after the list was replaced: panels of the old layout that were still in view
    // would now get into the new records.
    await started.inside.evaluate(({ workspaces }) => workspaces.persistWs());
    return { ...started, aborted: (await started.api.calls('abort')).length };
  }

  // The last number counts aborted agents. Where uno is still listed, its panels live on and b
  // keeps working, even out of view. In the second case a and b keep their panels and c is added
  // behind them: `abc`. Where uno is missing, its agent is ended, and a is free to open in otro.
  test.each([
    ['shows its active workspace', [space('uno', 'ab'), space('otro', 'c')], 'otro', 'c', { uno: 'ab', otro: 'c' }, 0],
    ['adds its chats to the one in view', [space('uno', 'ac')], 'uno', 'abc', { uno: 'abc' }, 0],
    ['ends the agents of a workspace that it lacks', [space('otro', 'a')], 'otro', 'a', { otro: 'a' }, 1],
  ])('%s', async (_, theirs, active, inView, records, aborts) => {
    const { shown, saved, aborted, page } = await meet(theirs, active);
    expect([await shown(), await saved(), aborted]).toEqual([inView, records, aborts]);
    expect(await page.locator('textarea:focus').count()).toBe(1);
  });

  test('keeps what was typed for a chat whose workspace it lacks', async () => {
    const { page } = await meet([space('otro', 'a')], 'otro');
    // The text was typed into the panel of a in uno, which is gone. It has to turn up in the new
    // panel that a gets in otro.
    await expect.poll(() => page.inputValue('textarea:focus')).toBe('a medias');
  });
});
