/** The end of a text that grows without limit, such as a program's output. */
export interface Tail {
  readonly text: string;
  /** Whether some of its beginning is gone. */
  readonly cut: boolean;
  add(piece: string): void;
}

/** Makes an empty tail. Whenever its text passes `max` characters, the last half of that stays. */
export function createTail(max: number): Tail {
  const tail = {
    text: '',
    cut: false,
    add(piece: string) {
      tail.text += piece;
      if (tail.text.length <= max) return;
      tail.text = tail.text.slice(-max / 2);
      tail.cut = true;
    },
  };
  return tail;
}
