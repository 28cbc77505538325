import { noteFault } from './faults.ts';

export interface Refusal {
  ok: false;
  error: string;
}

/** What an operation answers instead of throwing: its data, or why not. */
export type Answer<Data = unknown, Flags = unknown> = ({ ok: true } & Data) | (Refusal & Flags);

export function messageOf(failure: unknown): string {
  const message = (failure as { message?: unknown } | null | undefined)?.message;
  return typeof message === 'string' && message ? message : String(failure);
}

/** Does a step whose failure must not stop its caller: its result, or undefined. Only our own faults are told. */
export function attempt<T>(step: () => T): T | undefined {
  try {
    return step();
  } catch (failure) {
    noteFault(failure);
    return undefined;
  }
}

/** Does the same with a step that waits. It starts at once and never rejects. */
export async function attemptAsync<T>(step: () => T | Promise<T>): Promise<T | undefined> {
  try {
    return await step();
  } catch (failure) {
    noteFault(failure);
    return undefined;
  }
}

/** The system's code of a failure, such as "ENOSPC". */
export function codeOf(failure: unknown): string | undefined {
  const code = (failure as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' ? code : undefined;
}
