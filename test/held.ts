/** A promise that the test settles. */
export function held<T>() {
  let end = (_result: T | Promise<T>) => {};
  const promise = new Promise<T>((resolve) => {
    end = resolve;
  });
  return { promise, end };
}

/** Goes on with `step` until the work is over, and answers what has come of it. */
export async function during<T>(work: Promise<T>, step: () => unknown): Promise<T> {
  let isOver = false;
  const end = () => {
    isOver = true;
  };
  work.then(end, end);
  while (!isOver) await step();
  return work;
}
