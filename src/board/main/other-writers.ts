// Tells the page when another program has written the board. Only the store looks at the files, and it reads them only when
// they have changed.
import { attemptAsync } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { waits } from '../waits.ts';
import type { BoardFolder } from './folder.ts';

export function watchOtherWriters({ services: { clock }, sendToPage }: MainContext, folder: BoardFolder): void {
  let isDue = false;

  async function look(): Promise<void> {
    isDue = false;
    if (folder.isThere() && (await folder.ask('hasNews'))) sendToPage('kb:outside');
  }

  const lookSoon = () => void attemptAsync(look);

  folder.onFilesTouched = () => {
    if (isDue) return;
    isDue = true;
    clock.after(waits.outsideSettles, lookSoon);
  };
  clock.every(waits.outsideLook, lookSoon);
}
