import { attemptAsync } from '../../base/answer.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { showToast } from '../../ui/page/index.ts';
import { waits } from '../waits.ts';

const lockNotice = (why: string) => `La bóveda está cerrada: ${why}`;

/** Says at each start that the vault stays locked: until an agent needs a credential, nothing else would. */
export function start({ api, clock }: Pick<PageContext, 'api' | 'clock'>): void {
  clock.after(waits.firstLook, async () => {
    const answer = await attemptAsync(() => api.vaultSurface());
    if (answer && 'locked' in answer && answer.locked) showToast(lockNotice(answer.locked), waits.lockNotice);
  });
}
