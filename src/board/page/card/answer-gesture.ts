// Reading an answer must never change its mark: a press on the scroll bar, one that drops a selection and the second click
// of a pair all mean something else than "reviewed".

/** An answer: its card, and the key of its line. */
interface Target {
  id: string;
  rk: string;
}

/** The last gesture. It stands outside the elements, because the board may be painted anew between two clicks. */
export interface Gesture extends Target {
  /** Its first click has changed the line. */
  hizoAlgo: boolean;
  /** Text of this answer was selected when it was pressed. */
  habiaSeleccion: boolean;
  enBarra: boolean;
  /** How that first click left the line, and how often the application had accepted its chat's lines by then. */
  puso: boolean;
  gen: number;
}

export const newGesture = (): Gesture => ({
  id: '',
  rk: '',
  hizoAlgo: false,
  habiaSeleccion: false,
  enBarra: false,
  puso: false,
  gen: 0,
});

const isOf = (gesture: Gesture, { id, rk }: Target) => gesture.id === id && gesture.rk === rk;

export function onPress(gesture: Gesture, target: Target, at: { selection: boolean; bar: boolean }): void {
  if (!isOf(gesture, target)) gesture.hizoAlgo = false;
  Object.assign(gesture, target, { habiaSeleccion: at.selection, enBarra: at.bar });
}

/** True when the click is to change the line. `count`: the place of the click in its pair. */
export function onClick(
  gesture: Gesture,
  target: Target,
  at: { selection: boolean; bar: boolean; count: number },
): boolean {
  if (at.count > 1) return false;
  const isOwn = isOf(gesture, target);
  const dropsSelection = isOwn && gesture.habiaSeleccion;
  const onBar = at.bar || (isOwn && gesture.enBarra);
  Object.assign(gesture, target, { hizoAlgo: false, habiaSeleccion: false, enBarra: false });
  return !onBar && !dropsSelection && !at.selection;
}

/** True when the pair was meant to select a word, so that what its first click did is to be undone. */
export function onDoubleClick(gesture: Gesture, target: Target, now: { reviewed: boolean; gen: number }): boolean {
  const undoes = isOf(gesture, target) && gesture.hizoAlgo;
  gesture.hizoAlgo = false;
  return undoes && now.reviewed === gesture.puso && now.gen === gesture.gen;
}
