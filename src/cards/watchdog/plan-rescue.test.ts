/*
 * Runs ten watchdog ticks, a minute apart, over chats that each miss or meet one condition for
 * being given a panel. The fake `spaces` only records which workspaces it is asked to build, and
 * its build gives the chat a panel except in `broken`. A copy of that record is taken after each
 * tick, so the test can check both the order and that one tick builds at most one workspace.
 * Waiting well past the third build shows that nothing more is built.
 */
import { expect, test } from 'vitest';
import { openCards } from '../../../test/cards.ts';
import { MINUTE } from '../../base/durations.ts';
import type { ConversationIndexEntry } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import type { Workspace } from '../../workspaces/records.ts';

test('one after another, workspaces are opened for chats with an open plan and no panel', async () => {
  const planLargo = PLAN_LARGO.nuevo({ titulo: 'Revisar 300 fichas', total: 300 });
  const chats: Record<string, Partial<ConversationIndexEntry>> = {
    open: { planLargo },
    stopped: { planLargo, userStopped: 1 },
    asking: { planLargo, waitingForUser: true },
    over: { planLargo: PLAN_LARGO.cierra(planLargo) },
    homeless: { planLargo },
    inView: { planLargo },
    first: { planLargo },
    second: { planLargo },
    broken: { planLargo },
  };
  const workspaces: Workspace[] = [
    { id: 'w1', name: 'Uno', panels: ['open', 'inView'] },
    { id: 'w2', name: 'Dos', panels: ['stopped', 'asking', 'over'] },
    ...['first', 'second', 'broken', 'elsewhere'].map((id) => ({ id, name: id, panels: [id] })),
  ];
  const built: string[] = [];
  const spaces = {
    list: () => workspaces,
    activeWsId: () => 'w1',
    isRebuilding: () => false,
    isMounted: (id: string) => id === 'w1',
    // `world` is declared further down. That works because this body runs only from a tick, when
    // `world` has its value.
    buildWsInBackground(id: string) {
      built.push(id);
      if (id !== 'broken') world.addAgent(id);
      return true;
    },
  };
  const world = openCards([], { agents: { open: [] }, ports: { spaces } });
  world.index.splice(0);
  for (const [id, more] of Object.entries(chats)) {
    world.index.push({ id, title: id, titleCustom: true, updatedAt: 0, ...more });
  }
  const seen: string[][] = [];
  for (let minute = 0; minute < 10; minute++) {
    world.parts.watchdog.planKeepWorkingTick();
    // `built` keeps growing, so without the copy each entry of `seen` would show the final list.
    seen.push([...built]);
    // Another computer begins a plan.
    if (minute === 0) world.index.push({ id: 'elsewhere', title: '', titleCustom: true, updatedAt: 0, planLargo });
    await world.clock.advance(MINUTE);
  }
  expect(seen.slice(0, 3)).toEqual([['first'], ['first', 'second'], ['first', 'second', 'broken']]);
  // `broken` still has no panel and its workspace is not mounted, yet it is not built a second
  // time. `elsewhere` was not in the index at the first tick, so its plan does not count as left
  // open.
  expect(built).toHaveLength(3);
});
