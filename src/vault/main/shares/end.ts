// The end of a share: the user's own wish, or the other party's.
import { type Answer, messageOf } from '../../../base/answer.ts';
import { dropReceived } from '../../keeping.ts';
import { takeDown } from '../../shares/mirror.ts';
import { vaultLocalProject } from '../../shares/places.ts';
import { changeShares, isOfAccount, type SharingPorts } from './records.ts';
import { isOver } from './requests.ts';

/** Forgets a share that is over at the service. Each step can be done again, and the record goes last. */
export function forgetShare({ vault, files }: SharingPorts, shareId: string): void {
  const shares = files.vaultShares();
  const record = shares.get(shareId);
  if (!record) return;
  // An owner loses nothing, whichever project has it.
  if (!record.owner) {
    const entries = vault.loadVault();
    takeDown(entries, shares, record);
    dropReceived(entries, vaultLocalProject(record));
    files.saveVaultShares(shares);
    vault.saveVault(entries);
  }
  files.vaultIgnore(shareId);
  changeShares(files, (now) => void now.delete(shareId));
}

/** Ends a share. Its record goes only once the other party has lost access. */
export async function endShare(ports: SharingPorts, shareId: string): Promise<Answer> {
  const { files, service } = ports;
  try {
    const record = files.vaultShares().get(shareId);
    if (!record) return { ok: false, error: 'not_found' };
    if (!isOfAccount(record, service.account)) return { ok: false, error: 'other_account' };
    if (!record.owner) {
      // Later passes go on with it.
      changeShares(files, (shares) => void shares.set(shareId, { ...record, leaving: true }));
    }
    const answer = await service.shareCall(record.owner ? '/share/vault-revoke' : '/share/vault-leave', { shareId });
    // Whose share it is may not be known yet. Another account is told that there is none, and the other party reads on.
    const isEnded = record.owner && !record.account ? answer.ok : isOver(answer);
    if (!isEnded) return { ok: false, error: answer.error || 'offline' };
    forgetShare(ports, shareId);
    return { ok: true };
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
}
