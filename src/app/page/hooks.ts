import { cardsOutside } from '../../cards/page/index.ts';
import { openGlobalSearch } from '../../chat/page/find/index.ts';
import { chatState } from '../../conversations/page/index.ts';
import { renderZuvBoard } from '../../manager/page/index.ts';
import { TASK_DEPENDENCY } from '../../outcome/protocol.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import { bootPorts } from '../../sharing/page/index.ts';
import { askConfirm, hideBusy, showBusy, showToast, zuvWebConfirm, zuvWebPrompt } from '../../ui/page/index.ts';
import { startState, workspaceState } from '../../workspaces/page/index.ts';

const HOOKS = {
  askConfirm,
  chatState,
  hideBusy,
  kbKeepWorkingTick: () => cardsOutside.cards.watchdog.kbKeepWorkingTick(),
  openGlobalSearch,
  renderZuvBoard,
  shareSyncNow: bootPorts.shareSyncNow,
  showBusy,
  showToast,
  startState,
  workspaceState,
  zuvWebConfirm,
  zuvWebPrompt,
};

declare global {
  interface Window {
    /** What tests and the browser version may reach of the page: a bundle has no globals of its own. */
    zuv: typeof HOOKS;
  }
}

export function publishHooks(): void {
  window.zuv = HOOKS;
  for (const [name, value] of Object.entries({ PLAN_LARGO, TASK_DEPENDENCY })) {
    Object.defineProperty(window, name, { value, enumerable: true });
  }
}
