// When the live board is saved, and when it looks for what others have saved.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { kbNormalize } from '../../live/normalize.ts';
import { kbAparcadasEnSuSitio } from '../../live/parking.ts';
import type { Saves, SessionCore, SessionParts } from '../ports.ts';
import { cacheBoard, knownHash } from './cache.ts';
import { createSending } from './send.ts';
import { createTimer } from './timer.ts';
import { msSince, waits } from './waits.ts';
import { createWriting } from './write.ts';

/**
 * Brings what another program has written to the board into the live one, without waiting for a save. Answers what is to
 * be called for each such write.
 */
function createNews(core: SessionCore, meetNews: SessionParts['meetNews']): () => void {
  const { api, clock, live, screen, state } = core;
  let isDue = false;
  /**
   * How long a look waits. Two pages that each had something to add to the other's board would otherwise write as fast
   * as they can.
   */
  let patience = 0;

  /**
   * Whether a save is due or on its way. It meets the other writer's board itself, or finds that there is nothing to
   * send.
   */
  const isSaving = () => state._kbEnVueloN > 0 || state._kbDiscoT !== null || state._kbWriteT !== null;

  async function look(): Promise<void> {
    isDue = false;
    const { rev: baseGen = 0 } = live.KB;
    const news = isSaving() ? null : await api.kbNews?.({ baseGen, baseHash: knownHash(core, baseGen) });
    if (isSaving() || live.KB.rev !== baseGen) lookIn(waits.newsAfterSave);
    else if (news) patience = meetNews(news) ? Math.min(2 * patience + 1000, waits.newsUnseen) : 0;
  }

  function lookIn(ms: number): void {
    if (isDue) return;
    isDue = true;
    clock.after(ms, () => void attemptAsync(look));
  }

  return () => lookIn(screen.isShown() ? patience : waits.newsUnseen);
}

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
    /** Saves while the user types. The structure of the board does not change meanwhile, so nothing is normalized. */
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
