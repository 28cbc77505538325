/**
 * Turns an arrow key into a unit step, y growing downwards; other keys give undefined.
 */
export interface Arrow {
  x: number;
  y: number;
}

const ARROWS = new Map<string, Arrow>([
  ['ArrowLeft', { x: -1, y: 0 }],
  ['ArrowRight', { x: 1, y: 0 }],
  ['ArrowUp', { x: 0, y: -1 }],
  ['ArrowDown', { x: 0, y: 1 }],
]);

export const arrowOf = ({ key }: KeyboardEvent) => ARROWS.get(key);
