// A chat whose long plan is still open goes on once it has a panel. This gives it one.
import { PLAN_LARGO } from '../../plans/index.ts';
import type { CardPorts } from '../ports.ts';
import { BUILD_LOCK } from './limits.ts';

export function createPlanRescue({ chats, clock, runner, spaces }: CardPorts) {
  /** The chats whose plan was open at the start. One that opens later has its agent, here or on another computer. */
  const left = new Set<string>();
  let isStart = true;
  /** Workspaces that were built a short while ago. */
  const _planAutoOpen = new Set<string>();
  /** Chats that got no panel by it. They wait for the user to open them. */
  const _planNoRescate = new Set<string>();

  /** The chats that have a panel, or are being loaded into one. */
  const openChats = () => new Set(chats.all().flatMap(({ panel }) => [panel.convId, panel._layoutConvId]));

  return function planKeepWorkingTick(): void {
    const index = chats.index();
    if (!index || runner.web.webExecutionBlocked() || spaces.isRebuilding()) return;
    if (isStart) for (const { id, planLargo } of index) if (PLAN_LARGO.enMarcha(planLargo)) left.add(id);
    isStart &&= !chats.isWhole();
    const open = openChats();
    for (const { id, userStopped, waitingForUser, planLargo } of index) {
      if (!left.has(id) || userStopped || waitingForUser || !PLAN_LARGO.enMarcha(planLargo)) continue;
      if (open.has(id) || _planNoRescate.has(id) || !runner.newcomers.mayGoOn('chat', id)) continue;
      const home = spaces.list().find(({ panels }) => panels.includes(id));
      if (!home || _planAutoOpen.has(home.id) || spaces.isMounted(home.id)) continue;
      _planAutoOpen.add(home.id);
      clock.after(BUILD_LOCK, () => _planAutoOpen.delete(home.id));
      spaces.buildWsInBackground(home.id);
      if (!openChats().has(id)) _planNoRescate.add(id);
      // One after another, so that the page never stands still for long.
      return;
    }
  };
}
