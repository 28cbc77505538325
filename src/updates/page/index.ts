// The page's part in an update: it says whether a restart is safe now, and shows what could not be installed.
import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import { showStuckUpdate } from './banner.ts';
import { hideUpdatingOverlay, holdsInput, showUpdatingOverlay } from './lock.ts';
import { isAtRest, isSaved } from './readiness.ts';

export const updateLock: Neighbours['updates'] = { holdsInput };

export function start({ api, clock }: PageContext): void {
  api.onPrepareRestart(() => {
    const isIdle = isAtRest();
    // It takes the focus, and would end a rename with half a name.
    if (isIdle) showUpdatingOverlay(clock);
    const safe = isIdle && isSaved();
    if (!safe) hideUpdatingOverlay();
    api.restartReady({ safe });
  });
  api.onRestartCancelled(hideUpdatingOverlay);
  api.onUpdateStuck((stuck) => showStuckUpdate(api, stuck));
}
