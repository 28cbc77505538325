// Writes the review lines that parked cards still owe their chat. The chat's queue waits until they are on disk.
import { attempt, attemptAsync } from '../../base/answer.ts';
import { allCards } from '../../board/live/general.ts';
import { kbEnRevision } from '../../board/live/parking.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { tieToLine } from '../../outcome/line-save.ts';
import { LINEA_SIN_CERRAR } from '../../outcome/line-text.ts';
import { isCut, isIdle } from '../../turns/runner/chat-state.ts';
import type { ReviewLines } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import type { Places } from './places.ts';

/** What the card shows with its line. Its answer stays, unless it is of an earlier run. */
function answerOf({ doneAnswer, executionId }: KanbanCard, { role, content }: ChatMessage): string {
  const { text = '', exec } = doneAnswer ?? {};
  const isOfThisRun = exec === undefined || exec === (executionId ?? null);
  return (isOfThisRun && text) || (role === 'assistant' ? content : '');
}

export function createWriter(ports: CardPorts, { hasCardLine, placesIn }: Places): ReviewLines['kbLineasPendientes'] {
  const { board, clock, live, nuevaClaveLinea, runner } = ports;

  const isInReview = (card: KanbanCard) => kbEnRevision(live.KB, card);

  /** Has the next pass of the watchdog try again. No task waits for that. */
  function askAgain(cards: readonly KanbanCard[]): void {
    const parked = cards.filter(isInReview);
    for (const card of parked) Object.assign(card, { lineaRevisarPendiente: true, _lineaNoBloquea: true });
    if (parked.length > 0) board.save();
  }

  function writeLine(host: ChatHost, message: ChatMessage, cards: readonly KanbanCard[]): string {
    const own = hasCardLine(message) ? message.appRk : undefined;
    const isShown = own && message.appSummary === LINEA_SIN_CERRAR;
    const line = own ?? nuevaClaveLinea(host.keys().doneLine);
    Object.assign(message, { appSummary: LINEA_SIN_CERRAR, appRk: line });
    delete message.appSoloRegistro;
    for (const card of cards) tieToLine(card, answerOf(card, message), line, clock.now());
    if (!isShown) attempt(() => host.drawLines(message));
    return line;
  }

  /**
   * Writes the lines of these cards, and answers their keys. Cards of one reply share its line, so each place is found
   * before any line is written.
   */
  function write(host: ChatHost, cards: readonly KanbanCard[]): string[] {
    const places = cards.map(placesIn(host.history()).placeOf);
    const messages = new Set(places.flatMap((message) => message ?? []));
    return [...messages].map((message) => {
      const sharing = cards.filter((_card, at) => places[at] === message);
      return writeLine(host, message, sharing);
    });
  }

  /** Lets the chat's queue go on, unless the panel has got another chat meanwhile. */
  function release(host: ChatHost, chat: string): void {
    const { panel } = host;
    if (panel._guardandoLineas?.has(chat)) return;
    if (panel._lineaEspera === chat) panel._lineaEspera = null;
    if (host.keys().queue === chat) void runner.queue.panelDrainOne(host);
  }

  /**
   * Ties the cards to their lines once these are on disk. One save takes all of them there, so that one of them proves
   * the others.
   */
  async function prove(lines: readonly string[], host: ChatHost): Promise<void> {
    const isSaved = await attemptAsync(() => host.saveProven({ line: lines[0] }));
    if (isSaved) ports.kbConfirmaLineaDeTarjetas(lines);
    // By now the board may hold other objects for these cards.
    else askAgain(allCards(live.KB).filter(({ doneAnswer }) => lines.includes(doneAnswer?.rkPend ?? '')));
  }

  /** Saves the lines, while the chat's queue waits. The save leaves at once, while the panel surely shows this chat. */
  async function save(host: ChatHost, chat: string, lines: readonly string[]): Promise<void> {
    const { panel } = host;
    panel._guardandoLineas ??= new Map();
    const saving = panel._guardandoLineas;
    saving.set(chat, (saving.get(chat) ?? 0) + 1);
    panel._lineaEspera = chat;
    await attemptAsync(() => prove(lines, host));
    const others = (saving.get(chat) ?? 1) - 1;
    if (others > 0) saving.set(chat, others);
    else saving.delete(chat);
    release(host, chat);
  }

  return function kbLineasPendientes(host) {
    const { queue: chat } = host.keys();
    if (!chat || !host.isCurrent() || !isIdle(host) || host.panel._hydrating) return 0;
    const owing = allCards(live.KB).filter((card) => card.lineaRevisarPendiente && host.isAgentOf(card));
    if (owing.length === 0) {
      if (host.panel._lineaEspera === chat) release(host, chat);
      return 0;
    }
    // A cut task resumes first, and its reply may be the one that gets the line.
    if (isCut(host, runner) && !runner.stops.isUserStopped(host)) return 0;

    for (const card of owing) {
      delete card.lineaRevisarPendiente;
      delete card._lineaNoBloquea;
    }
    // The user has taken the others out of "Para revisar".
    const parked = owing.filter(isInReview);
    if (parked.length > 0) host.setRunningTask(null);
    const lines = attempt(() => write(host, parked));
    if (!lines) askAgain(parked);
    board.save();
    if (lines?.length) void save(host, chat, lines);
    else release(host, chat);
    return parked.length;
  };
}
