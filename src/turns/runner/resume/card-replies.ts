// Earlier versions left some replies on their cards alone, and in the chat only a line that says so.
import { attempt } from '../../../base/answer.ts';
import { textOf } from '../../../base/json.ts';
import type { CardBoard } from '../../../board/card-board.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { assemble } from '../../../outcome/assembly.ts';
import { kbRespuestaDeMensaje } from '../../../outcome/delivery/card-answer.ts';
import { isVisible } from '../../../outcome/tasks/kinds.ts';

/**
 * Bound to the end of the text, so a reply that merely mentions the sentence earlier is left
 * alone.
 */
const POINTER = /\((?:la entrega entera queda en la tarjeta|the full delivery stays on the card)\)\s*$/;

type History = readonly ChatMessage[];

const isPointer = ({ role, content }: ChatMessage) => role === 'assistant' && POINTER.test(textOf(content));

/**
 * The hidden parts that the reply's own turn stored. Without a time, none of the later ones is sure to be of that turn.
 */
function partsOfTurn(history: History, at: number): ChatMessage[] {
  const { ts } = history[at] ?? {};
  // Where no visible message comes before, -1 + 1 starts at the first message.
  const start = history.findLastIndex((message, index) => index < at && isVisible(message)) + 1;
  const next = history.findIndex((message, index) => index > at && isVisible(message));
  // A timed reply looks on to the next visible message, an untimed one stops at itself. Where
  // nothing visible follows, the -1 becomes `undefined` below and the slice runs to the end.
  const end = ts ? next : at;
  return history
    .slice(start, end < 0 ? undefined : end)
    .filter(
      (message) =>
        message.role === 'assistant' &&
        message._hidden &&
        textOf(message._deliveryChunk).trim() &&
        (!ts || (message.ts ?? 0) <= ts),
    );
}

function assembled(parts: ChatMessage[]): string {
  // Without an owner nothing is assembled, and the empty result leaves the pointer as it is.
  const owners = new Set(parts.flatMap(({ _countedDraftOwners }) => _countedDraftOwners ?? []));
  if (owners.size === 0) return '';
  return kbRespuestaDeMensaje(assemble('', parts, owners), 0)?.text ?? '';
}

export function createCardReplies(board: CardBoard) {
  function answerOnCard(line: string | undefined): string {
    if (!line) return '';
    const answers = board.cards().flatMap(({ doneAnswer }) => doneAnswer ?? []);
    // Either field may hold the reply's line. A blank text is passed over, so a later card with
    // the same line can still answer.
    return answers.find(({ rk, rkPend, text }) => (rk === line || rkPend === line) && text.trim())?.text ?? '';
  }

  // The card's text comes first, and the parts are only the fallback. Replies are changed in
  // place, and 0 means that none was.
  return function respuestaDeTarjetaEnChat(history: ChatMessage[]): number {
    let rebuilt = 0;
    for (const [at, reply] of history.entries()) {
      if (!isPointer(reply)) continue;
      const answer = answerOnCard(reply.appRk) || attempt(() => assembled(partsOfTurn(history, at)));
      if (!answer) continue;
      reply.content = answer;
      rebuilt++;
    }
    return rebuilt;
  };
}
