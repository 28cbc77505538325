// The page's part in an update: it says whether a restart is safe now, and shows what could not be installed.
import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import { showStuckUpdate } from './banner.ts';
import { hideUpdatingOverlay, holdsInput, showUpdatingOverlay } from './lock.ts';
import { isSafeToRestart, isTyping } from './readiness.ts';

export const updateLock: Neighbours['updates'] = { holdsInput };

export function start({ api, clock }: PageContext): void {
  api.onPrepareRestart(() => {
    const wasTyping = isTyping();
    // First, so that nothing comes in while the rest is looked at.
    showUpdatingOverlay(clock);
    const safe = !wasTyping && isSafeToRestart();
    if (!safe) hideUpdatingOverlay();
    api.restartReady({ safe });
  });
  api.onRestartCancelled(hideUpdatingOverlay);
  api.onUpdateStuck((stuck) => showStuckUpdate(api, stuck));
}
