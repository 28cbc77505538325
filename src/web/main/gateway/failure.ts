import { codeOf, messageOf } from '../../../base/answer.ts';
import { UNSAVED } from '../../protocol/commands.ts';

const FULL_DISK = 'El servidor no puede escribir en su disco. Libera espacio y vuelve a intentarlo.';

/** An answer that refuses, in the words that the browser gets. */
export class HttpFailure extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** The refusal of an input that could not act: its tab lost control before, so nothing has come of it. */
export class CalledOff extends HttpFailure {}

export function refuse(status: number, message: string): never {
  throw new HttpFailure(status, message);
}

/**
 * Hands on what the journal or the page says. It is the browser's to know, for it tells whether the input has acted.
 */
export function asConflict(failure: unknown): never {
  if (failure instanceof HttpFailure) throw failure;
  // Only the journal's own writes fail with a code.
  if (codeOf(failure)) throw new HttpFailure(UNSAVED, FULL_DISK);
  throw new HttpFailure(409, messageOf(failure));
}
