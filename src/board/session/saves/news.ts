// Another program has written the board. It comes into the live one without waiting for a save.
import { attemptAsync } from '../../../base/answer.ts';
import type { SessionCore, SessionParts } from '../ports.ts';
import { knownHash } from './cache.ts';
import { waits } from './waits.ts';

/** Answers what is to be called for each such write. */
export function createNews(core: SessionCore, meetNews: SessionParts['meetNews']): () => void {
  const { api, clock, live, screen, state } = core;
  let isDue = false;
  /** Two pages that each had something to add to the other's board would otherwise write as fast as they can. */
  let patience = 0;

  /** A save that is due or on its way meets the other writer's board itself, or finds that there is nothing to send. */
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
