import { connect } from 'node:net';
import type { Clock } from '../../../base/clock.ts';
import { parseJson } from '../../../base/json.ts';
import { MiB } from '../../../base/sizes.ts';

const REPLY_MAX = 8 * MiB;

/**
 * Asks the connector of the owner's Mac one question: a line of JSON each way, on a connection of its own. Never
 * rejects; `caido` tells that no answer came.
 */
export function conector(clock: Clock, path: string, question: object, timeoutMs: number): Promise<unknown> {
  return new Promise((resolve) => {
    const socket = connect({ path });
    let reply = '';

    function end(answer: unknown): void {
      cancel();
      socket.destroy();
      resolve(answer);
    }
    const fail = (error: string) => end({ ok: false, error, caido: true });
    const cancel = clock.after(Math.max(1, timeoutMs), () => fail('el Mac no contestó a tiempo'));

    socket.setEncoding('utf8');
    socket.on('connect', () => socket.write(`${JSON.stringify(question)}\n`));
    socket.on('data', (piece: string) => {
      const newline = piece.indexOf('\n');
      reply += newline < 0 ? piece : piece.slice(0, newline);
      if (reply.length > REPLY_MAX) return fail('respuesta demasiado grande');
      if (newline < 0) return;
      const answer = parseJson(reply);
      if (answer === undefined) fail('respuesta no válida del conector');
      else end(answer);
    });
    socket.on('error', () => fail('el Conector no está en marcha en el servidor'));
    socket.on('close', () => fail('el Conector cerró la conexión'));
  });
}
