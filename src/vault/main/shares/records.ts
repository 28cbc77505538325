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

/** Of a share that is being made or undone. */
export const pendingKey = (shareId: string): string => `pending:${shareId}`;

/** Reads and saves with no wait between them. Throws when either fails, and then nothing has changed. */
export function changeShares(files: ShareFiles, change: (shares: VaultShares) => void): void {
  const shares = files.vaultShares();
  change(shares);
  files.saveVaultShares(shares);
}

/** A share of another account rests: here the service would say that there is none. */
export const isOfAccount = ({ account }: VaultShareRecord, signedIn: ShareAccount | null): boolean =>
  signedIn !== null && (account === undefined || account === accountId(signedIn.email));

/** Neither being made nor being undone. */
export const isComplete = ({ orphan, preparing }: VaultShareRecord): boolean => !orphan && !preparing;

/** From when the service kept ids as they were written. */
export const hasOldId = ({ shareId = '' }: VaultShareRecord): boolean => /[A-Z]/.test(shareId);
