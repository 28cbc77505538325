import type { Socket } from 'node:net';
import { createInterface } from 'node:readline';

/** The source of a function that the application's main process runs with its insides and `argument`. */
export interface Order {
  id: number;
  source: string;
  argument?: unknown;
}

export interface Reply {
  id: number;
  value?: unknown;
  error?: string;
}

export function writeLine(socket: Socket, message: Order | Reply): void {
  socket.write(`${JSON.stringify(message)}\n`);
}

export function onLine<Message>(socket: Socket, listener: (message: Message) => void): void {
  createInterface(socket)
    .on('line', (line) => listener(JSON.parse(line)))
    .on('error', () => socket.destroy());
}
