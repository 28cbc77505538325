import { messageOf } from '../../../base/answer.ts';

/** An answer that refuses, in the words that the browser gets. */
export class HttpFailure extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

export function refuse(status: number, message: string): never {
  throw new HttpFailure(status, message);
}

/** Of a failure that says how to answer it. */
export function statusOfFailure(failure: unknown): number | undefined {
  const status = (failure as { status?: unknown } | null)?.status;
  return typeof status === 'number' && status >= 400 && status < 600 ? status : undefined;
}

/** What the journal or the page says is the browser's to know: it tells whether the input has acted. */
export function asConflict(failure: unknown): never {
  throw new HttpFailure(statusOfFailure(failure) ?? 409, messageOf(failure));
}
