// A card shows the done line of the turn that closed or parked it, once that line is on disk. The line's key is saved with
// the card, the line itself with its chat: whatever came between the two is found here.
import { attempt, attemptAsync } from '../../base/answer.ts';
import type { Cancel, Clock } from '../../base/clock.ts';
import { textOf } from '../../base/json.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import { allCards } from '../live/general.ts';
import type { KanbanCard } from '../records.ts';
import type { BoardSession } from '../session/index.ts';
import { confirmedAnswer, confirmedText } from './confirmed.ts';
import { type FoundLines, findLines, type LinesOnDisk } from './stored-lines.ts';

/** How long a check waits for further writes, so that a burst makes one check. */
const AFTER_WRITES = 300;

export interface LinePorts {
  session: Pick<BoardSession, 'kbWriteNow' | 'live' | 'saveKanban' | 'state'>;
  clock: Clock;
  /** Holds the manager's history. */
  storage: KeyValueStorage;
  convLinesOnDisk: LinesOnDisk;
  repaint(): void;
}

/** Ties a card's answer to its line in the chat once that line is on disk. */
export interface AnswerLines {
  kbConfirmaLineaDeTarjetas(keys: string | Iterable<string>): void;
  /** Looks for the lines that cards wait for. Asked while a check runs, it makes one more afterwards. */
  kbCuraTarjetasPendientes(): Promise<void>;
  /** Hears that a chat was written. */
  kbTrasEscribir(chatKey: string): void;
  /** The check that runs, if one does. */
  pendingLineCheck(): Promise<void> | null;
}

const pendingKey = ({ doneAnswer }: KanbanCard): string => textOf(doneAnswer?.rkPend);

export function createAnswerLines(ports: LinePorts): AnswerLines {
  const { session, clock, repaint } = ports;
  const { live, state } = session;
  const startedAt = clock.now();
  /** Chat writes so far. */
  let writes = 0;
  /** Lines that no chat had, and none was written since: asking again would find the same. */
  const missing = new Set<string>();
  let check: Promise<void> | null = null;
  let isAskedAgain = false;
  let timer: Cancel | null = null;

  /** Confirms the lines in the undo photos, too: that a line exists is no edit, and no undo takes it back. */
  function confirmInPhotos(keys: ReadonlySet<string>): void {
    state.kbUndo.forEach((photo, at) => {
      state.kbUndo[at] = confirmedText(photo, keys);
    });
    if (state._kbLastSaved) state._kbLastSaved = confirmedText(state._kbLastSaved, keys);
  }

  function kbConfirmaLineaDeTarjetas(given: string | Iterable<string>): void {
    const keys = new Set(typeof given === 'string' ? [given] : given);
    keys.delete('');
    if (keys.size === 0) return;
    attempt(() => confirmInPhotos(keys));
    const waiting = allCards(live.KB).filter((card) => keys.has(pendingKey(card)));
    if (waiting.length === 0) return;
    for (const card of waiting) if (card.doneAnswer) card.doneAnswer = confirmedAnswer(card.doneAnswer);
    attempt(session.saveKanban);
    // The application may end before the tick does, with the line in its chat already. The next start would see to that,
    // so the page does not wait for the disk.
    attempt(() => session.kbWriteNow());
    attempt(repaint);
  }

  /** Has the review lines written again that were lost when the application ended between the two writes. */
  function askForLostLines(asked: ReadonlySet<string>, { lines }: FoundLines): void {
    const inReview = live.KB.boards.flatMap(({ cards, cardOrder }) =>
      (cardOrder.review ?? []).flatMap((cardId) => cards[cardId] ?? []),
    );
    // The clock may have been ahead while an earlier page ran.
    function isOfThisPage({ doneAnswer }: KanbanCard): boolean {
      const since = doneAnswer?.rkPendAt ?? 0;
      return since >= startedAt && since <= clock.now();
    }
    const lost = inReview.filter(
      (card) => asked.has(pendingKey(card)) && !lines.has(pendingKey(card)) && !isOfThisPage(card),
    );
    for (const card of lost) {
      delete card.doneAnswer?.rkPend;
      delete card.doneAnswer?.rkPendAt;
      card.lineaRevisarPendiente = true;
    }
    if (lost.length > 0) session.saveKanban();
  }

  async function look(): Promise<void> {
    const keys = new Set(allCards(live.KB).map(pendingKey));
    keys.delete('');
    if ([...keys].every((key) => missing.has(key))) return;
    const writesBefore = writes;
    const found = await findLines([...keys], ports);
    kbConfirmaLineaDeTarjetas(found.lines);
    if (!found.isWhole) return;
    for (const key of keys) if (writes === writesBefore && !found.lines.has(key)) missing.add(key);
    askForLostLines(keys, found);
  }

  function kbCuraTarjetasPendientes(): Promise<void> {
    isAskedAgain = check !== null;
    check ??= attemptAsync(look).then(() => {
      check = null;
      if (isAskedAgain) void kbCuraTarjetasPendientes();
    });
    return check;
  }

  return {
    kbConfirmaLineaDeTarjetas,
    kbCuraTarjetasPendientes,
    kbTrasEscribir(chatKey) {
      writes++;
      missing.clear();
      if (timer || !allCards(live.KB).some((card) => pendingKey(card).startsWith(`${chatKey}|`))) return;
      timer = clock.after(AFTER_WRITES, () => {
        timer = null;
        void kbCuraTarjetasPendientes();
      });
    },
    pendingLineCheck: () => check,
  };
}
