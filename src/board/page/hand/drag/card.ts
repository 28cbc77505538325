/*
 * Lets the user drag one or more cards to another place on the board. A press goes to followPress,
 * which lifts the cards once the pointer has come far enough and then calls follow and end on the
 * drag. The placeholder's position in the page is the state they share: follow moves it, and end
 * reads the target column and the cards behind it from there. A drop goes to dropOnBoard, and any
 * other ending just repaints.
 */
import { create } from '../../../../ui/page/index.ts';
import { kb } from '../../../live/general.ts';
import { inBoardOrder } from '../../../operations/lists.ts';
import { placeInRow } from '../../../operations/place.ts';
import { press } from '../../card/press.ts';
import { session } from '../../outside.ts';
import { renderKanban } from '../../view/paint.ts';
import { cardElements, isBoardShown } from '../../view/shown.ts';
import { dropOnBoard } from '../cards.ts';
import { bodyOf, columnElements, idsBehind, isOnShow, markHot, stageElement } from '../elements.ts';
import { cardsFor } from '../selection.ts';
import { liftGhost } from './ghost.ts';
import { type Drag, followPress, type Point } from './press.ts';
import { scrollNearEdge } from './scrolling.ts';

const THRESHOLD = 4;

/**
 * The right and bottom edges are outside, so a point on the border between two touching boxes
 * belongs to one of them.
 */
const contains = ({ left, right, top, bottom }: DOMRect, { x, y }: Point) =>
  x >= left && x < right && y >= top && y < bottom;

const bodyAt = (pointer: Point) =>
  columnElements()
    .flatMap((column) => bodyOf(column) ?? [])
    .find((body) => contains(body.getBoundingClientRect(), pointer));

/** The card before which the pointer would let go; null at the column's end. */
function nextCard(body: HTMLElement, moving: ReadonlySet<string>, { y }: Point): Element | null {
  const { children } = body;
  const at = placeInRow(
    children.length,
    (at) => {
      const element = children[at] as HTMLElement;
      const { id } = element.dataset;
      // The placeholder has no id, and the dragged cards are about to leave their places, so
      // neither may count as a neighbour.
      if (!id || moving.has(id) || !isOnShow(element)) return undefined;
      const { top, height } = element.getBoundingClientRect();
      return top + height / 2;
    },
    y,
  );
  return children[at] ?? null;
}

function badge(count: number): HTMLElement[] {
  return count > 1 ? [create('span', { className: 'kb-drag-count' }, String(count))] : [];
}

function liftCard(from: Point, cardId: string): Drag | undefined {
  const pressed = cardElements().get(cardId);
  if (!pressed) return undefined;
  // Board order, whatever the order in which the cards were chosen.
  const ids = inBoardOrder(kb(session.live.KB), new Set(cardsFor(cardId)));
  const moving = new Set(ids);
  const place = pressed.getBoundingClientRect();
  const ghost = liftGhost('kb-drag-layer', pressed.cloneNode(true) as HTMLElement, place, ...badge(ids.length));
  const placeholder = create('div', { className: 'kb-placeholder' });
  placeholder.style.height = `${place.height}px`;

  /**
   * Shows card and placeholder as lifted, also after a repaint, which may have taken away the column that the
   * placeholder was in.
   */
  function settle(): void {
    // Looked up each time, because a repaint may have put another element in the card's place.
    const element = cardElements().get(cardId);
    element?.classList.add('kb-lifted');
    if (!placeholder.isConnected) element?.before(placeholder);
  }
  settle();

  return {
    follow(pointer) {
      settle();
      const stage = stageElement();
      // A column that is scrolled out of the stage still has a box, so the pointer must be within
      // the stage before the bodies are tried.
      const body = contains(stage.getBoundingClientRect(), pointer) ? bodyAt(pointer) : undefined;
      // Both areas get their turn, as the board and the column may scroll at once. This comes
      // before nextCard, whose measurements a later scroll would make stale.
      const scrolls = [stage, body].map((area) => area !== undefined && scrollNearEdge(area, pointer));
      const next = body && nextCard(body, moving, pointer);
      // Nothing is measured from here on.
      ghost.moveBy({ x: pointer.x - from.x, y: pointer.y - from.y });
      markHot(body?.closest('.kb-col') ?? null);
      // Leaves the page alone while the place is the same. With no body under the pointer, the
      // placeholder keeps its last place, and a drop counts there.
      const isThere = placeholder.parentElement === body && placeholder.nextElementSibling === next;
      if (body && !isThere) body.insertBefore(placeholder, next ?? null);
      return scrolls.includes(true);
    },
    end(dropped) {
      // The column and the cards behind must be read while the placeholder is still in the page.
      const colId = placeholder.parentElement?.dataset.col;
      const following = idsBehind(placeholder, 'id');
      markHot(null);
      ghost.remove();
      placeholder.remove();
      cardElements().get(cardId)?.classList.remove('kb-lifted');
      if (dropped && colId !== undefined && isBoardShown()) dropOnBoard({ ids, colId, following });
      else renderKanban();
    },
  };
}

export function kbDragStart(event: PointerEvent, cardId: string): void {
  if (event.button !== 0) return;
  // Stays set after a normal release. It is cleared when the press is broken off or finds no card
  // to lift.
  press._pulsadaAqui = cardId;
  followPress(event, {
    isDrag: (dx, dy) => Math.max(Math.abs(dx), Math.abs(dy)) >= THRESHOLD,
    start: () => liftCard({ x: event.clientX, y: event.clientY }, cardId),
    onBreak() {
      press._pulsadaAqui = null;
    },
  });
}
