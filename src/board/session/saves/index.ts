import { attempt } from '../../../base/answer.ts';
import { kbNormalize } from '../../live/normalize.ts';
import { kbAparcadasEnSuSitio } from '../../live/parking.ts';
import type { Saves, SessionCore } from '../ports.ts';
import { cacheBoard } from './cache.ts';
import { createNews } from './news.ts';
import { createSending } from './send.ts';
import { createTimer } from './timer.ts';
import { msSince, waits } from './waits.ts';
import { createWriting } from './write.ts';

export function createSaves(core: SessionCore): Saves {
  const { clock, live, screen, state } = core;
  const timer = createTimer(core);
  const { kbFlushDisk, kbWriteNow } = createWriting(core);
  const { kbEnviaADisco, meetNews } = createSending(core, timer);

  function saveKanbanQuick(): void {
    state._kbWriteT ??= clock.after(0, () => {
      state._kbWriteT = null;
      attempt(() => kbAparcadasEnSuSitio(live.KB, clock));
      kbWriteNow();
    });
  }

  function saveTyped(): void {
    state._kbDiskT?.();
    Object.assign(state, { _kbDiskT: null, _kbDiskAt: clock.now() });
    saveKanbanQuick();
  }

  return {
    saveKanban() {
      attempt(() => kbNormalize(live.KB, clock));
      saveKanbanQuick();
      attempt(screen.syncEmbeds);
      attempt(core.releaseCardModels);
    },
    saveKanbanQuick,
    /** The structure of the board does not change meanwhile, so nothing is normalized. */
    saveKanbanTyping() {
      const left = waits.typing - msSince(clock, state._kbDiskAt);
      if (left <= 0) saveTyped();
      else state._kbDiskT ??= clock.after(left, saveTyped);
    },
    kbWriteNow: kbWriteNow as Saves['kbWriteNow'],
    kbFlushDisk,
    kbEnviaADisco,
    meetNews,
    onOutsideWrite: createNews(core, meetNews),
    kbProgramaTick: timer.kbProgramaTick,
    cancelTick: timer.cancelTick,
    cacheBoard: (text, confirmed) => cacheBoard(core, text, confirmed),
  };
}
