import { attemptAsync } from '../../base/answer.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import type { Directive } from '../../outcome/reply-outcome.ts';
import { showToast } from '../../ui/page/index.ts';
import { waits } from '../waits.ts';
import { administratorCommand } from './administrator-command.ts';
import { credentialDirectives } from './credentials.ts';
import { followLosses, tellLosses } from './losses.ts';
import { outside } from './outside.ts';
import { repaintVault, startView } from './view/index.ts';

export { renderVault } from './view/index.ts';

const lockNotice = (why: string) => `La bóveda está cerrada: ${why}`;

/** The directives of the vault, in the order of their effects. */
export const vaultDirectives: readonly Directive[] = [
  ...credentialDirectives(outside, repaintVault),
  administratorCommand(outside),
];

export function start(context: PageContext): void {
  Object.assign(outside, context);
  startView();
  followLosses();
  const { api, clock } = context;
  // Until an agent needs a credential, nothing else would tell that the vault stays locked.
  clock.after(waits.firstLook, async () => {
    const answer = await attemptAsync(() => api.vaultSurface());
    if (Array.isArray(answer)) tellLosses(answer);
    else if (answer?.locked) showToast(lockNotice(answer.locked), waits.lockNotice);
  });
}
