/** Starts the job when all earlier ones have settled, and answers as the job does. */
export type InTurn = <T>(job: () => T | Promise<T>) => Promise<T>;

export function createQueue(): InTurn {
  let last: Promise<unknown> = Promise.resolve();
  return (job) => {
    const done = last.then(job);
    last = done.catch(() => {});
    return done;
  };
}
