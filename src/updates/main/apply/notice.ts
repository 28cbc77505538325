// Tells the user of an update that this copy cannot install: once by the system, and on the page until it is there.
import { APP_NAME } from '../../../base/product.ts';
import { waits } from '../../waits.ts';
import type { FailRecord, UpdateBase } from '../parts.ts';

/**
 * The count starts at 0, so the first 20 warnings are followed by the short wait and later ones by
 * `waits.rareNotice`.
 */
const QUICK_REPEATS = 20;

export interface Notice {
  warnUpdateStuck(failed: FailRecord): void;
}

export function createNotice({ context }: Pick<UpdateBase, 'context'>): Notice {
  const { services, shell, registry, mainWin, sendToPage } = context;
  const { clock, updates } = services;
  let _warnedStuckFor = '';
  let _osNotifiedFor = '';
  let cancelRepeat = () => {};

  registry.on('zuv:update-stuck-shown', (shown) => {
    // Takes a bare version as well as a record. Anything else becomes an empty string, which
    // matches no failed version, so the repeats go on.
    _warnedStuckFor = String(typeof shown === 'string' ? shown : (shown?.version ?? ''));
  });

  function sentence({ version, lacksRoom }: FailRecord): string {
    if (lacksRoom) return `La versión ${version} no cabe en el disco. Libera espacio y se instalará sola.`;
    const told = `La versión ${version} está descargada pero esta copia no puede instalarla sola.`;
    // Drops the scheme for reading. Without a page the second sentence is left out.
    const address = updates.downloadPage.replace(/^\w+:\/\//, '');
    return address ? `${told} Descárgala una vez desde ${address} y quedará resuelto.` : told;
  }

  async function notifyOnce(failed: FailRecord): Promise<void> {
    if (_osNotifiedFor === failed.version) return;
    // Marked only after the system has shown it, so a refused notice is tried again at the next
    // repeat.
    if (await shell.notifications.show({ title: APP_NAME, body: sentence(failed) })) _osNotifiedFor = failed.version;
  }

  // Repeats until both the page and the system have shown this version. A new warning cancels the
  // pending repeat, so that two series do not run side by side.
  async function warn(failed: FailRecord, count: number): Promise<void> {
    const { version, n: tries, since, lacksRoom } = failed;
    cancelRepeat();
    const isOnPage = _warnedStuckFor === version;
    if (!isOnPage && mainWin()) {
      const page = lacksRoom ? '' : updates.downloadPage;
      sendToPage('zuv:update-stuck', { version, tries, since: since || clock.now(), lacksRoom, page });
    }
    const wait = !isOnPage && count < QUICK_REPEATS ? waits.noticeRepeat : waits.rareNotice;
    const repeat = () => void warn(failed, count + 1);
    // Set before the wait for the system, so a notice that hangs does not stop the repeats on the
    // page.
    cancelRepeat = clock.after(wait, repeat);
    await notifyOnce(failed);
    if (_warnedStuckFor === version && _osNotifiedFor === version) cancelRepeat();
  }

  return { warnUpdateStuck: (failed) => void warn(failed, 0) };
}
