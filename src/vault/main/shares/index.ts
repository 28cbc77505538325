// Credentials between people. The service between them keeps nothing that it could read.
import type { MainContext } from '../../../bridge/main/context.ts';
import type { VaultShareEntry } from '../../channels.ts';
import { entryHere, keepsItsEntries, livingNames } from '../../shares/general.ts';
import { projectHere } from '../../shares/places.ts';
import type { VaultShareRecord } from '../../shares/records.ts';
import { waits } from '../../waits.ts';
import { createShares } from './create.ts';
import { endShare } from './end.ts';
import { createPasses } from './pass.ts';
import { isComplete, isOfAccount, type SharingPorts } from './records.ts';

/**
 * Creation, passes and ending work over one set of ports, so they see the same files and service.
 * This function binds its handlers and sets its timers only once register() is called.
 */
export function createVaultShares(
  { services: { clock }, registry, pageLoaded, sendToPage }: MainContext,
  parts: Omit<SharingPorts, 'clock'>,
) {
  const ports = { ...parts, clock };
  const { files, service } = ports;
  const creation = createShares(ports);
  const passes = createPasses(ports, creation, () => sendToPage('vault:lost'));

  // Turns a stored record into what the page lists. Defaults fill the fields a record lacks. The
  // optional keys are spread in only when their condition holds, so the page finds them absent,
  // not false. An entry scope gives its one name in `entry`; every other scope leaves that text
  // empty.
  function entryOf(shareId: string, record: VaultShareRecord): VaultShareEntry {
    const { label = '', owner = false, withEmail = '', awaitingPeer = false, scope = null, account = '' } = record;
    return {
      shareId,
      label,
      owner,
      withEmail,
      awaitingPeer,
      project: projectHere(record),
      entry: scope?.kind === 'entry' ? entryHere(record, scope.name) : '',
      scope,
      ...(scope?.kind === 'project' && keepsItsEntries(record) && { entries: livingNames(record) }),
      ...(passes.isTooLarge(shareId) && { tooLarge: true }),
      ...(record.leaving && { leaving: true }),
      ...(!isOfAccount(record, service.account) && { restsFor: account }),
    };
  }

  return {
    vaultSyncSafe: passes.vaultSyncSafe,
    register(): void {
      registry.handle('vault:share', ({ email, scope }) => creation.vaultShareCreate(email, scope));
      registry.handle('vault:shares', () => {
        try {
          // A record without its data key, or one that is not complete, is left out of the list.
          return [...files.vaultShares()]
            .filter(([, record]) => record.dek && isComplete(record))
            .map(([id, record]) => entryOf(id, record));
        } catch {
          // An unreadable store must not look like an empty list, which would tell the user that
          // nothing is shared.
          return { ok: false, error: 'vault_shares_unavailable' };
        }
      });
      registry.handle('vault:unshare', ({ shareId }) => endShare(ports, shareId));
      registry.handle('vault:sync-now', async () => {
        await passes.vaultSyncSafe();
        // `ok` tells only that the pass has ended. What went wrong in it is in `problem`, which is
        // therefore read after the await.
        return { ok: true, problem: passes.problem() };
      });
      // The account is looked at once, here. Without one the handlers stay bound, but no pass is
      // ever timed.
      if (!service.account) return;
      void pageLoaded.then(() => {
        clock.after(waits.firstShareSync, passes.vaultSyncSafe);
        clock.every(waits.shareSync, passes.vaultSyncSafe);
      });
    },
  };
}
