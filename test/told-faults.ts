// A fault that the code drops counts against the test that caused it, however late it comes.
import { AsyncLocalStorage } from 'node:async_hooks';

interface RunningTest {
  name: string;
  faults: Set<unknown>;
  isOver: boolean;
}

/** The beginning of what a test fails with that has caused some. */
export const FAULT = 'Code that must not fail has done so';

const running = new AsyncLocalStorage<RunningTest>();
/** What a hook of the whole file has started belongs to no test, and so to the one that runs. */
let latest: RunningTest | undefined;

export function failFor(fault: unknown): void {
  const test = running.getStore() ?? latest;
  if (test && !test.isOver) test.faults.add(fault);
  else void Promise.reject(new Error(`A fault after "${test?.name}" had ended`, { cause: fault }));
}

/** Hands the faults so far to a test that wants them. They then fail nothing. */
export function takeFaults(): unknown[] {
  const faults = running.getStore()?.faults ?? new Set();
  const taken = [...faults];
  faults.clear();
  return taken;
}

/** Rejects when a fault came that nobody took. */
export async function withoutFaults(name: string, runTest: () => Promise<void>): Promise<void> {
  const test: RunningTest = { name, faults: new Set(), isOver: false };
  latest = test;
  await running.run(test, runTest);
  test.isOver = true;
  if (test.faults.size > 0) throw new AggregateError(Array.from(test.faults, (cause) => new Error(FAULT, { cause })));
}
