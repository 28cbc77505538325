// Repeats the folder flush that a published save could not complete.
import { attemptAsync } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { waits } from '../waits.ts';
import type { BoardFolder } from './folder.ts';

/** A system that never completes a folder flush is not asked for ever. */
const TRIES = 24;

export interface Resync {
  /** Starts the repeat, or joins the one that runs. */
  kbResincroniza(): void;
  /** Whether no folder flush is pending. One that is pending is tried at once. */
  _kbDirAlDia(): Promise<boolean>;
}

export function createResync(context: MainContext, folder: BoardFolder): Resync {
  let pending = false;
  let armed = false;
  let tries = 0;

  async function flushNow(): Promise<boolean> {
    if (!(await folder.ask('resincroniza'))) return false;
    pending = false;
    tries = 0;
    return true;
  }

  function kbResincroniza(): void {
    pending = true;
    if (armed) return;
    if (++tries > TRIES) {
      tries = 0;
      return;
    }
    armed = true;
    context.services.clock.after(waits.folderFlush, async () => {
      armed = false;
      if ((await attemptAsync(flushNow)) === false) kbResincroniza();
    });
  }

  return { kbResincroniza, _kbDirAlDia: async () => !pending || (await attemptAsync(flushNow)) === true };
}
