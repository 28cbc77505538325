// Where a text stands in a chat or a card. What is drawn is read there; of other messages it is worked out what they
// will show.

import { dispText } from '../../../conversations/message-kinds.ts';
import { type ChatPanel, drawApart, messageOf, partsOf } from '../../../conversations/page/index.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { countMatches } from '../../find-text.ts';
import { outside } from '../outside.ts';
import { collect, countIn, isOnScreen, type Piece, totalOf } from './marks.ts';
import { textsOf } from './message-texts.ts';
import type { Work } from './slices.ts';
import { textNodesOf } from './text-nodes.ts';

/** How many matches each message has, as it was drawn last or will be. */
export type Counts = Map<ChatMessage, number>;

/** Whether the element would be seen if it were laid out. */
const isShownThere = (element: Element) => !element.closest('.hidden');

const sum = (counts: number[]) => counts.reduce((total, count) => total + count, 0);

const countApart = (element: Element, pattern: RegExp) =>
  sum(textNodesOf(element).map((node) => countIn(node, pattern, isShownThere)));

/** Draws a card's message out of the page, because only the board knows what its cards show. */
function cardOf(panel: ChatPanel, message: ChatMessage): Element | undefined {
  const isCard = message.role === 'user' && (message.kbCard || outside.board.parseKbTaskText(dispText(message)));
  return isCard ? drawApart(panel, message) : undefined;
}

function countUndrawn(panel: ChatPanel, message: ChatMessage, pattern: RegExp): number {
  const card = cardOf(panel, message);
  return card ? countApart(card, pattern) : sum(textsOf(message).map((text) => countMatches(text, pattern)));
}

function* readText(pieces: Piece[], element: Element, pattern: RegExp, holder?: ChatMessage | Element): Work {
  for (const node of textNodesOf(element)) {
    const count = countIn(node, pattern, isOnScreen);
    collect(pieces, { holder: holder ?? node.parentElement ?? element, node, count });
    yield;
  }
}

/** Finds the matches of a text that is drawn whole. It must hold no marks, nor may the list that `surveyChat` gets. */
export function* surveyText(container: Element, pattern: RegExp): Work<Piece[]> {
  const pieces: Piece[] = [];
  yield* readText(pieces, container, pattern);
  return pieces;
}

export function* surveyChat(panel: ChatPanel, pattern: RegExp, counts: Counts): Work<Piece[]> {
  const pieces: Piece[] = [];
  for (const part of partsOf(panel)) {
    const before = totalOf(pieces);
    const holder = part instanceof Element ? (messageOf(part) ?? part) : part;
    if (!(part instanceof Element)) {
      collect(pieces, { holder, count: counts.get(part) ?? countUndrawn(panel, part, pattern) });
    } else if (isOnScreen(part)) {
      yield* readText(pieces, part, pattern, holder);
    } else {
      collect(pieces, { holder, count: countApart(part, pattern) });
    }
    if (!(holder instanceof Element)) counts.set(holder, totalOf(pieces) - before);
    yield;
  }
  return pieces;
}
