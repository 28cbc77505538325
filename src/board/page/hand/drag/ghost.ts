import { create } from '../../../../ui/page/index.ts';
import type { Point } from './press.ts';

/** A picture of what is dragged, over everything else and out of the way of the pointer. */
export function liftGhost(
  className: string,
  copy: HTMLElement,
  { left, top, width, height }: DOMRect,
  ...more: HTMLElement[]
): { moveBy(offset: Point): void; remove(): void } {
  const ghost = create('div', { className, ariaHidden: 'true', inert: true }, copy, ...more);
  Object.assign(ghost.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
  document.body.append(ghost);
  return {
    moveBy({ x, y }) {
      ghost.style.transform = `translate(${x}px, ${y}px)`;
    },
    remove: () => ghost.remove(),
  };
}
