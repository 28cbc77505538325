/*
 * Lets the user drag a whole column sideways to another place in the row. It works through
 * followPress as the card drag does: a ghost follows the pointer, a placeholder marks the gap, and
 * at the end the columns behind the placeholder tell dropColumn the new order. Positions are
 * measured anew on every follow, since the board may scroll or be repainted meanwhile.
 */
import { create } from '../../../../ui/page/index.ts';
import { kb, kbIsAll } from '../../../live/general.ts';
import { placeInRow } from '../../../operations/place.ts';
import { session } from '../../outside.ts';
import { renderKanban } from '../../view/paint.ts';
import { isBoardShown } from '../../view/shown.ts';
import { dropColumn } from '../columns.ts';
import { boardElement, bodyOf, columnElement, columnElements, idsBehind, isOnShow, stageElement } from '../elements.ts';
import { liftGhost } from './ghost.ts';
import { type Drag, followPress } from './press.ts';
import { scrollNearEdge } from './scrolling.ts';

const THRESHOLD = 5;

/** Copies a column with those of its cards that are in view: it may hold thousands. */
function copyOf(column: HTMLElement): HTMLElement {
  const copy = column.cloneNode(false) as HTMLElement;
  const body = bodyOf(column);
  // The body is copied without its children, and the other parts, such as the head, with theirs.
  for (const part of column.children) copy.append(part.cloneNode(part !== body));
  const area = body?.getBoundingClientRect();
  const shown = [...(body?.children ?? [])].filter((card) => {
    const { top, bottom, height } = card.getBoundingClientRect();
    // With a body from 100 to 500, a card from 480 to 540 is copied and one that starts at 500 is
    // not. Cards without height are hidden ones.
    return area && height > 0 && bottom > area.top && top < area.bottom;
  });
  bodyOf(copy)?.append(...shown.map((card) => card.cloneNode(true)));
  return copy;
}

function liftColumn(fromX: number, colId: string): Drag | undefined {
  const pressed = columnElement(colId);
  if (!pressed) return undefined;
  const ghost = liftGhost('kb-col-drag', copyOf(pressed), pressed.getBoundingClientRect());
  const placeholder = create('div', { className: 'kb-col-placeholder' });

  function settle(): void {
    const element = columnElement(colId);
    element?.classList.add('kb-lifted');
    if (!placeholder.isConnected) element?.before(placeholder);
  }
  settle();

  return {
    follow(pointer) {
      settle();
      // Scrolls before the columns are measured, so that their positions are those after the
      // scroll.
      const scrolls = scrollNearEdge(stageElement(), pointer);
      const others = columnElements().filter(isOnShow);
      const middleOf = (at: number) => {
        const { left = 0, width = 0 } = others[at]?.getBoundingClientRect() ?? {};
        return left + width / 2;
      };
      // Null past the last column, which makes insertBefore put the placeholder at the end.
      const next = others[placeInRow(others.length, middleOf, pointer.x)] ?? null;
      ghost.moveBy({ x: pointer.x - fromX, y: 0 });
      if (placeholder.nextElementSibling !== next) boardElement().insertBefore(placeholder, next);
      return scrolls;
    },
    end(dropped) {
      // Read before the placeholder leaves the page, since its place is the only record of the
      // target.
      const following = idsBehind(placeholder, 'col');
      ghost.remove();
      placeholder.remove();
      columnElement(colId)?.classList.remove('kb-lifted');
      if (dropped && isBoardShown()) dropColumn(colId, following);
      else renderKanban();
    },
  };
}

/** Starts to drag a column. A plain press on its head is for its cards, so this one asks for a key with it. */
export function kbColDragStart(event: PointerEvent, colId: string): void {
  const { KB } = session.live;
  if (event.button !== 0 || !(event.metaKey || event.shiftKey) || kbIsAll(KB)) return;
  if (!kb(KB).cols.some(({ id }) => id === colId)) return;
  event.preventDefault();
  followPress(event, {
    // Only the way sideways counts: 40 pixels straight down start nothing, 5 to the left do.
    isDrag: (dx) => Math.abs(dx) >= THRESHOLD,
    start: () => liftColumn(event.clientX, colId),
  });
}
