// How the parts of vault sharing use the stored records, and what they work on.
import type { Clock } from '../../../base/clock.ts';
import { accountId } from '../../shares/places.ts';
import type { VaultShareRecord, VaultShares } from '../../shares/records.ts';
import type { ShareAccount, ShareService } from '../ports.ts';
import type { VaultStore } from '../store.ts';
import type { ShareKeys } from './keys.ts';
import type { ShareFiles } from './state.ts';

export interface SharingPorts {
  clock: Clock;
  vault: VaultStore;
  files: ShareFiles;
  keys: ShareKeys;
  service: ShareService;
}

/** The key of a share's record while that is being made or undone. */
export const pendingKey = (shareId: string): string => `pending:${shareId}`;

/** Changes the records, read and saved with no wait between. Throws when either fails, and nothing has changed. */
export function changeShares(files: ShareFiles, change: (shares: VaultShares) => void): void {
  const shares = files.vaultShares();
  change(shares);
  files.saveVaultShares(shares);
}

/** Whether a share belongs to the signed-in account. Another one's rests: the service would say that there is none. */
export const isOfAccount = ({ account }: VaultShareRecord, signedIn: ShareAccount | null): boolean =>
  signedIn !== null && (account === undefined || account === accountId(signedIn.email));

/** Whether a share is neither being made nor being undone. */
export const isComplete = ({ orphan, preparing }: VaultShareRecord): boolean => !orphan && !preparing;

/** Whether the id is from when the service kept them as they were written. */
export const hasOldId = ({ shareId = '' }: VaultShareRecord): boolean => /[A-Z]/.test(shareId);
