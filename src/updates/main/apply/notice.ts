// Tells the user of an update that this copy cannot install: once by the system, and on the page until it is there.
import { APP_NAME } from '../../../base/product.ts';
import { waits } from '../../waits.ts';
import type { UpdateBase } from '../parts.ts';
import type { Staged } from './staged.ts';

const QUICK_REPEATS = 20;

export interface Notice {
  warnUpdateStuck(version: string, tries: number, since: number): void;
}

export function createNotice(
  { context }: Pick<UpdateBase, 'context'>,
  { stagedBundlePath }: Pick<Staged, 'stagedBundlePath'>,
): Notice {
  const { services, shell, registry, mainWin, sendToPage } = context;
  const { clock, updates } = services;
  let _warnedStuckFor = '';
  let _osNotifiedFor = '';
  let cancelRepeat = () => {};

  registry.on('zuv:update-stuck-shown', (shown) => {
    _warnedStuckFor = String(typeof shown === 'string' ? shown : (shown?.version ?? ''));
  });

  function sentence(version: string, isStaged: boolean): string {
    if (!isStaged) return `La versión ${version} no cabe en el disco. Libera espacio y se instalará sola.`;
    const told = `La versión ${version} está descargada pero esta copia no puede instalarla sola.`;
    const address = updates.downloadPage.replace(/^\w+:\/\//, '');
    return address ? `${told} Descárgala una vez desde ${address} y quedará resuelto.` : told;
  }

  async function notifyOnce(version: string, isStaged: boolean): Promise<void> {
    if (_osNotifiedFor === version) return;
    if (await shell.notifications.show({ title: APP_NAME, body: sentence(version, isStaged) }))
      _osNotifiedFor = version;
  }

  async function warn(version: string, tries: number, since: number, count: number): Promise<void> {
    cancelRepeat();
    const isOnPage = _warnedStuckFor === version;
    const isStaged = stagedBundlePath() !== '';
    if (!isOnPage && mainWin()) {
      const page = isStaged ? updates.downloadPage : '';
      sendToPage('zuv:update-stuck', { version, tries, since: since || clock.now(), isStaged, page });
    }
    const wait = !isOnPage && count < QUICK_REPEATS ? waits.noticeRepeat : waits.rareNotice;
    const repeat = () => void warn(version, tries, since, count + 1);
    cancelRepeat = clock.after(wait, repeat);
    await notifyOnce(version, isStaged);
    if (_warnedStuckFor === version && _osNotifiedFor === version) cancelRepeat();
  }

  return { warnUpdateStuck: (version, tries, since) => void warn(version, tries, since, 0) };
}
