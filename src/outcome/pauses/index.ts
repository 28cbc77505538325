// Work that can only go on once the user has acted.
import type { Clock } from '../../base/clock.ts';
import type { CardBoard } from '../../board/card-board.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { Completions } from '../completion.ts';
import type { CardLines, OutcomeParts } from '../ports.ts';
import type { ChatTurn, TurnEffects } from '../turn.ts';

export interface PausePorts {
  clock: Clock;
  board: CardBoard;
  cardLines: CardLines;
  completions: Completions;
}

/** A reply that asks the user. */
export interface AskingAnswer extends TurnEffects {
  text: string;
  /** Set here: the wait is stored, and the queue goes on. */
  _parkedWait?: true;
}

export interface Pauses {
  /** True when the reply was dealt with as a wait. False: it goes on as usual, or with `_parkedWait` to the queue. */
  parkTaskWait(turn: ChatTurn, answer: AskingAnswer): Promise<boolean>;
  /** Whether a nudge for these cards must stand back for a cut task. */
  empujeEsperaACortada(host: ChatHost, cardIds: readonly string[]): boolean;
}

export function createPauses(_ports: PausePorts, _parts: OutcomeParts): Pauses {
  return { parkTaskWait: async () => false, empujeEsperaACortada: () => false };
}
