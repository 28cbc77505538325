/** A promise that the test settles. */
export function held<T>() {
  let end = (_result: T | Promise<T>) => {};
  const promise = new Promise<T>((resolve) => {
    end = resolve;
  });
  return { promise, end };
}
