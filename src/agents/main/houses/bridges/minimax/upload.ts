// The CLI's request on its way to MiniMax, held back while that cannot take more.
import type { ClientRequest, IncomingMessage, ServerResponse } from 'node:http';
import type { Clock } from '../../../../../base/clock.ts';
import { MiB } from '../../../../../base/sizes.ts';
import { answerError } from '../loopback.ts';

/** The most bytes of an upload, and of an answer that is read whole. */
export const LIMITE = 64 * MiB;
/** The time for the rest of an upload that nobody will read. */
const DESCARTE_MS = 30_000;

export interface Upload {
  /** Gives the upload up, once MiniMax has answered or is gone: what is left is read and thrown away. */
  deja(answer?: IncomingMessage): void;
}

export function relayUpload(
  clock: Clock,
  request: IncomingMessage,
  response: ServerResponse,
  upstream: ClientRequest,
): Upload {
  let size = 0;
  let isWhole = false;
  let isAbandoned = false;

  function deja(answer?: IncomingMessage): void {
    if (isAbandoned || isWhole) return;
    isAbandoned = true;
    // A connection that still waits for a body must not serve another request.
    if (answer) answer.once('close', () => upstream.destroy());
    else upstream.destroy();
    request.resume();
    const cancel = clock.after(DESCARTE_MS, () => request.destroy());
    request.once('end', cancel).once('close', cancel);
  }

  request.on('data', (chunk: Buffer) => {
    size += chunk.length;
    if (size > LIMITE) {
      if (isAbandoned) return request.destroy();
      if (!response.headersSent) answerError(response, 413, 'request_too_large', 'request too large');
      return deja();
    }
    if (isAbandoned || upstream.write(chunk)) return;
    request.pause();
    upstream.once('drain', () => request.resume());
  });
  request.on('end', () => {
    if (isAbandoned) return;
    isWhole = true;
    upstream.end();
  });
  request.on('error', () => upstream.destroy());
  return { deja };
}
