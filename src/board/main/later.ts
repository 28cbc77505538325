/** What the store answers: at once while it lives in this thread, later when it has one of its own. */
export type Later<T> = T | Promise<T>;

export function andThen<T, Result>(value: Later<T>, next: (value: T) => Result): Later<Result> {
  return value instanceof Promise ? value.then(next) : next(value);
}

/** The result of `step`, or what `failed` makes of its failure. */
export function unlessFailed<T, Failed>(step: () => Later<T>, failed: (failure: unknown) => Failed): Later<T | Failed> {
  try {
    const result = step();
    return result instanceof Promise ? result.catch(failed) : result;
  } catch (failure) {
    return failed(failure);
  }
}
