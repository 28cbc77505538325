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

/** The tab lost control before its input could act, so nothing has come of that. */
export class CalledOff extends HttpFailure {}

export function refuse(status: number, message: string): never {
  throw new HttpFailure(status, message);
}

/** What the journal or the page says is the browser's to know: it tells whether the input has acted. */
export function asConflict(failure: unknown): never {
  if (failure instanceof HttpFailure) throw failure;
  // Only the journal's own writes fail with one.
  if (codeOf(failure)) throw new HttpFailure(UNSAVED, FULL_DISK);
  throw new HttpFailure(409, messageOf(failure));
}
