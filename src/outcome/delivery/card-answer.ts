import { attempt } from '../../base/answer.ts';
import type { MaybeText } from '../../base/prose.ts';
import type { CardAnswer } from '../../board/records.ts';
import type { CardCompletion } from '../completion.ts';
import { sinMarcas } from '../marks.ts';
import type { OutcomePorts } from '../ports.ts';
import { cardFinder } from '../tasks/cards.ts';
import { visible } from '../visible.ts';

const LENGTH_MAX = 4000;

/** What a card shows of a reply: no directive, not even a quoted one. Nothing for a reply that holds no other words. */
export function kbRespuestaDeMensaje(reply: MaybeText, now: number): CardAnswer | null {
  const text = sinMarcas(visible(reply));
  return text ? { text: text.slice(0, LENGTH_MAX), at: now, cortada: text.length > LENGTH_MAX } : null;
}

export function createCardAnswers({ board, clock }: Pick<OutcomePorts, 'board' | 'clock'>) {
  /** Puts the text on the turn's parked cards. Answers what they show now; nothing when there are none. */
  return function guardaEntregaEnTarjeta(states: readonly CardCompletion[], text: string): string {
    const answer = kbRespuestaDeMensaje(text, clock.now());
    if (!answer) return '';
    const cardOf = cardFinder(board);
    // One that asks the user something keeps its question.
    const parked = states
      .flatMap(({ card }) => cardOf(card.id) ?? [])
      .filter((card) => board.kbAparcadaId(card.id) && !card.waitingForUser);
    if (parked.length === 0) return '';
    for (const card of parked) card.doneAnswer = { ...answer, aparcada: true, exec: card.executionId || null };
    attempt(() => board.save());
    attempt(() => board.repaint());
    return answer.text;
  };
}
