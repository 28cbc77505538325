// The connector of the owner's Mac, as it listens on the server.
import { rmSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { onTestFinished } from 'vitest';
import { type Fields, recordOf } from '../src/base/json.ts';

/** Answers each question with a record, or with a text as it stands. Undefined keeps silent. */
export type ConnectorReply = (question: Fields) => unknown;

const LINE = '\n';

/** Gives a file's bytes part by part. */
export const fileOf =
  (bytes: Buffer, version: unknown = 1): ConnectorReply =>
  ({ offset, length }) => {
    const end = Number(offset) + Number(length);
    const data = bytes.subarray(Number(offset), end).toString('base64');
    return { ok: true, data, size: bytes.length, version, ...(end >= bytes.length && { eof: true }) };
  };

export async function startConnector(path: string, reply: ConnectorReply) {
  const questions: Fields[] = [];
  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    let asked = '';
    sockets.add(socket);
    socket.on('error', () => {}).on('close', () => sockets.delete(socket));
    socket.setEncoding('utf8').on('data', (piece) => {
      asked += piece;
      if (!asked.endsWith(LINE)) return;
      const question = recordOf(JSON.parse(asked));
      questions.push(question);
      const answer = reply(question);
      if (typeof answer === 'string') socket.end(answer);
      else if (answer !== undefined) socket.write(JSON.stringify(answer) + LINE);
    });
  });
  async function stop(): Promise<void> {
    for (const socket of sockets) socket.destroy();
    await new Promise((resolve) => server.close(resolve));
    rmSync(path, { force: true });
  }
  await new Promise<void>((resolve) => server.listen(path, resolve));
  onTestFinished(stop);
  return { questions, stop };
}
