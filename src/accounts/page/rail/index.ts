// The column of the models: the main one, each house's own, what is left of each limit, and who is still to sign in.
import { attemptAsync } from '../../../base/answer.ts';
import type { PageContext } from '../../../bridge/page/index.ts';
import { $ } from '../../../ui/page/index.ts';
import { followModels, openMainModelChooser, refreshModels } from '../models/index.ts';
import { modelState } from '../models/state.ts';
import { drawRail } from './draw.ts';
import { followHand } from './hand.ts';
import { hasJustClosed, startHouseList } from './house-list.ts';
import { createKeyMove } from './key-in-card.ts';
import { outside, type RailPorts } from './outside.ts';
import { startService, unfoldServiceInUse } from './service.ts';
import { railState } from './state.ts';
import { startToggle } from './toggle.ts';

/** Whether the sign-ins are known: before that the houses would show as signed out. */
const isReady = () => modelState.service !== undefined;

async function readUsage(): Promise<void> {
  railState.usage = (await attemptAsync(() => outside.api.usageGet())) ?? null;
  if (isReady()) drawRail();
}

function openMainChooser(event: MouseEvent): void {
  // The click would close the menu again at the document.
  event.stopPropagation();
  const button = $('railMain');
  if (hasJustClosed(button, event)) return;
  const { left, bottom } = button.getBoundingClientRect();
  openMainModelChooser(Math.round(left), Math.round(bottom + 4), button);
}

/** Asks anew when the view is shown: somebody may have signed in elsewhere. The start of the page asks by itself. */
export const refreshRail = () => void (isReady() && refreshModels());

/** Starts the column, once the board is there. */
export function startRail(context: PageContext, ports: RailPorts): void {
  Object.assign(outside, context, ports);
  startService();
  startHouseList();
  followHand();
  startToggle();
  $('railMain').addEventListener('click', openMainChooser);
  $('railReset').addEventListener('click', ({ detail }) => {
    // The second half of a double click would tell that there was nothing to reset.
    if (detail < 2) outside.resetAgentModels();
  });

  const moveKey = createKeyMove({ ...context, board: ports.board, onMoved: () => void refreshModels() });
  let wasDrawn = false;
  followModels(() => {
    if (!isReady()) return;
    if (!wasDrawn) unfoldServiceInUse();
    wasDrawn = true;
    moveKey();
    drawRail();
  });
  context.api.onUsageUpdated(() => void readUsage());
  void readUsage();
}
