/** The time between two moves of one kind that the server hears of. */
const PAUSE = 40;

/** Lets one move of a kind through at a time, and always the last. */
export function createMoves() {
  const lastAt = new Map<string, number>();
  const late = new Map<string, { timer: ReturnType<typeof setTimeout>; send(): void }>();

  function forget(): void {
    for (const { timer } of late.values()) clearTimeout(timer);
    late.clear();
  }

  return {
    forget,

    add(type: string, send: () => void): void {
      clearTimeout(late.get(type)?.timer);
      late.delete(type);
      const wait = (lastAt.get(type) ?? Number.NEGATIVE_INFINITY) + PAUSE - performance.now();
      const act = () => {
        late.delete(type);
        lastAt.set(type, performance.now());
        send();
      };
      if (wait <= 0) act();
      else late.set(type, { timer: setTimeout(act, wait), send });
    },

    /** Sends the moves that wait, before anything that comes after them. */
    flush(): void {
      const waiting = [...late.values()];
      forget();
      for (const { send } of waiting) send();
    },
  };
}

export type Moves = ReturnType<typeof createMoves>;
