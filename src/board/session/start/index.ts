import { attempt, messageOf } from '../../../base/answer.ts';
import { MINUTE } from '../../../base/durations.ts';
import { isRecord, parseJson } from '../../../base/json.ts';
import { readStored } from '../../../base/storage.ts';
import type { BoardConflict, LoadedBoard } from '../../channels.ts';
import { validaTablero } from '../../document.ts';
import { allCards } from '../../live/general.ts';
import { kbNormalize } from '../../live/normalize.ts';
import type { StoredBoardDocument } from '../../records.ts';
import type { SessionCore, Start } from '../ports.ts';
import { cacheUnsaved } from '../saves/cache.ts';
import { stamped } from '../saves/stamp.ts';
import { waits } from '../saves/waits.ts';
import type { DiskState } from '../state.ts';
import { photoOfLoss } from '../undo/gave-way.ts';
import { type CachedBoard, type Choice, choose, type DiskBoard, revisionOf } from './choice.ts';

const SET_ASIDE =
  'El tablero de la carpeta iba por delante de la copia del navegador: la copia antigua queda en Deshacer';
const NOTICES = {
  restored: 'Esta carpeta ya tenía un tablero más reciente: la copia restaurada no lo sustituye',
  foreign: 'Esta carpeta tiene su propio tablero: es el que se muestra (la copia del navegador era de otra carpeta)',
} satisfies Record<NonNullable<Choice['notice']>, string>;

type DiskAnswer = DiskState & Partial<Pick<LoadedBoard, 'value' | 'hash' | 'own' | 'hasOurs'>>;

/** What the choice leaves to do once the page has started. */
interface Left {
  /** The live board is ahead of the disk: it goes there now, or as soon as there is one that can be written. */
  write?: 'now' | 'later';
  setAside?: string;
  notice?: string;
  /** Another writer's board has taken the place of ours without knowing it. */
  news?: BoardConflict;
}

export function createStart(core: SessionCore): Start {
  const { api, clock, live, parts, rebase, state, storage, toast } = core;
  let left: Left = {};

  function readCache(): CachedBoard | null {
    const value = parseJson(readStored(storage, 'kanban'));
    if (!isRecord(value)) return null;
    const isRestored = clock.now() - Number(readStored(storage, 'zuvStateRestoredAt')) < MINUTE;
    const wasOnDisk = readStored(storage, 'kanbanOnDisk') !== null;
    return { value, builtOn: readStored(storage, 'kanbanHash'), wasOnDisk, isRestored };
  }

  function withPaths(value: StoredBoardDocument): StoredBoardDocument {
    const text = rebase ? JSON.stringify(value) : '';
    const rebased = rebase?.(text) ?? text;
    return rebased === text ? value : JSON.parse(rebased);
  }

  function readDisk(): DiskBoard | null {
    const answer: DiskAnswer | null | undefined = attempt(() => api.kbLoadSync?.());
    if (!answer) return null;
    const { value, hash, own, hasOurs, ...known } = answer;
    state._kbDisco = known;
    // A disk that cannot be read now may hold another board, or lack what is only in page storage.
    if (!known.ok && !value) left.write = 'later';
    if (!value || known.gen === undefined) return null;
    const current = withPaths(value);
    if (known.ok && current !== value) left.write = 'now';
    const disk = { gen: known.gen, value: current, hash, isUncertain: !known.ok, hasOurs };
    if (!own) return disk;
    // The page begins as if it had been open all the time, and then meets what was put there meanwhile.
    const { meeting, ...last } = own;
    left.news = { ok: false, conflict: true, externo: true, gen: disk.gen, value: current, hash, meeting };
    return { ...last, value: withPaths(last.value), isUncertain: false };
  }

  /** Frees the cards of turns that a restart has ended. Their work goes on: the next turn binds them again. */
  function releaseTurns(): boolean {
    const bound = allCards(live.KB).filter(({ runState, runReqId }) => runState === 'running' && runReqId);
    for (const card of bound) card.runReqId = null;
    return bound.length > 0;
  }

  /** What a board that did not come from the disk has in common with it. Null: nobody knows. */
  function agreedText(disk: DiskBoard | null, cache: CachedBoard | null): string | null {
    if (disk && cache && revisionOf(cache.value) === disk.gen) return JSON.stringify(stamped(disk.value, disk.gen));
    const isAllNew = !cache || (state._kbDisco?.ok && !disk);
    if (isAllNew) return JSON.stringify(stamped(live.KB, 0));
    return cache.wasOnDisk ? JSON.stringify(stamped(cache.value, revisionOf(cache.value))) : null;
  }

  function beginWithDisk(disk: DiskBoard): void {
    live.KB = stamped(disk.value, disk.gen);
    // As it came, so that a start without changes writes nothing.
    const stored = JSON.stringify(live.KB);
    state._kbBase = stored;
    const isChanged = normalize();
    if (disk.isUncertain) return;
    state._kbUltimoEnviado = stored;
    parts.cacheBoard(isChanged ? JSON.stringify(live.KB) : stored, disk);
  }

  function beginWithCache(disk: DiskBoard | null, cache: CachedBoard | null): void {
    state._kbBase = agreedText(disk, cache);
    live.KB = cache ? stamped(cache.value, Math.max(0, revisionOf(cache.value))) : stamped(live.KB, 0);
    if (normalize()) cacheUnsaved(core, JSON.stringify(live.KB));
    // An empty folder need not be told of an empty board.
    if (!cache && state._kbDisco?.ok) state._kbUltimoEnviado = state._kbBase;
    if (disk?.isUncertain) left.write = 'later';
    else if (cache && state._kbDisco?.ok) left.write = 'now';
  }

  /** Brings the live board into today's shape. True when cards were released. */
  function normalize(): boolean {
    live.KB = stamped(kbNormalize(live.KB, clock), live.KB.rev ?? 0);
    return releaseTurns();
  }

  function restauraTableroDelDisco(): void {
    left = {};
    const disk = readDisk();
    const cache = readCache();
    // A copy of an earlier version is still better than nothing.
    const isUsable = cache && (!disk || validaTablero(cache.value));
    const choice: Choice = disk ? choose(isUsable ? cache : null, disk) : { winner: 'cache' };
    if (disk && choice.winner === 'disk') beginWithDisk(disk);
    else beginWithCache(disk, cache);
    state._kbLastSaved = JSON.stringify(live.KB);
    const setAside = choice.setAside && kbNormalize(structuredClone(choice.setAside), clock);
    left.setAside = (setAside && photoOfLoss(live.KB, setAside)) ?? undefined;
    left.notice = choice.notice && NOTICES[choice.notice];
    parts.mendTombstonesAtStart();
  }

  return {
    restauraTableroDelDisco,
    flushAtStart() {
      const { news, write, setAside, notice } = left;
      left = {};
      // Before the write, which may keep a photo itself.
      attempt(parts.kbRecuerdoDelArranque);
      try {
        if (news) parts.meetNews(news);
        else if (write === 'now') parts.kbWriteNow('migrate', true);
        if (write === 'later') parts.kbProgramaTick(state._kbDisco?.readOnly ? waits.readOnly : waits.retry, 'migrate');
      } catch (failure) {
        core.logError(`kanban: volcado inicial ${messageOf(failure)}`);
        return;
      }
      if (setAside) {
        parts.pushMergePhoto(setAside);
        toast(SET_ASIDE);
      }
      if (notice) toast(notice);
    },
  };
}
