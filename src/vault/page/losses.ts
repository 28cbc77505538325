// The notice of values that the user lost through others. It waits for him, also over a restart.
import { attemptAsync } from '../../base/answer.ts';
import { holdNews } from '../../ui/page/index.ts';
import type { VaultSurfaceEntry } from '../channels.ts';
import { lossNotice } from '../losses.ts';
import { waits } from '../waits.ts';
import { outside } from './outside.ts';

let hide = () => {};

/** Shows what there is to tell of these entries. */
export function tellLosses(entries: readonly VaultSurfaceEntry[]): void {
  const losses = entries.filter(({ lostWith }) => lostWith !== undefined);
  hide();
  if (losses.length === 0) return;
  const names = losses.map(({ name }) => name);
  hide = holdNews(outside.clock, lossNotice(losses), waits.lossNotice, () => {
    void attemptAsync(() => outside.api.vaultLossesRead(names));
  });
}

export const followLosses = () =>
  outside.api.onVaultLost(async () => {
    const answer = await attemptAsync(() => outside.api.vaultSurface());
    if (Array.isArray(answer)) tellLosses(answer);
  });
