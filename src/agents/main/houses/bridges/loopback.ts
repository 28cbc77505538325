// A small HTTP server on this computer alone, through which a CLI reaches a house that it may not talk to itself.
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { randomHex } from '../../../../base/ids.ts';
import { USABLE_KEY } from '../compat/houses.ts';
import { errorEnvelope } from './envelope.ts';

export interface LoopbackBridge {
  /** What the CLI gets as its base address; empty until the server listens. */
  base(): string;
  /** Rejects when it cannot listen. */
  listo: Promise<void>;
  cierra(): Promise<void>;
  /** The only address that keys are sent on to. */
  destino: string;
}

/** `path` is the request's path below the bridge's own secret one, with its query, or null for any other path. */
export type BridgeAnswer = (request: IncomingMessage, response: ServerResponse, path: string | null) => void;

const ANTHROPIC_KEY = /^sk-ant-/i;

/** The house's key that the CLI sent. One of Anthropic's own must never leave for another house. */
export function tokenDe({ 'x-api-key': given, authorization = '' }: IncomingHttpHeaders): string | null {
  const key = String(given || authorization.replace(/^bearer\s+/i, ''));
  return USABLE_KEY.test(key) && !ANTHROPIC_KEY.test(key) ? key : null;
}

export function answerJson(response: ServerResponse, status: number, text: string, headers = {}): void {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(text);
}

export const answerError = (response: ServerResponse, status: number, type: string, message: string, headers = {}) =>
  answerJson(response, status, errorEnvelope(type, message), headers);

export function listenOnLoopback(name: string, destino: string, answer: BridgeAnswer): LoopbackBridge {
  const prefix = `/${name}/${randomHex(16)}`;
  // An upload takes as long as the user's connection needs. Node would end it after five minutes.
  const server = createServer({ requestTimeout: 0 }, (request, response) => {
    const url = request.url ?? '';
    answer(request, response, url.startsWith(`${prefix}/`) ? url.slice(prefix.length) : null);
  });
  const listo = new Promise<void>((resolve, reject) => {
    // It is heard later, too: a connection that cannot be accepted must not end the application.
    server.on('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  server.unref();
  return {
    base: () => (server.listening ? `http://127.0.0.1:${(server.address() as AddressInfo).port}${prefix}` : ''),
    listo,
    cierra: () => new Promise((closed) => server.close(() => closed())),
    destino,
  };
}

/** The process's one bridge of a house, made by its first use. One that could not listen is forgotten. */
export function sharedBridge(make: () => LoopbackBridge): () => LoopbackBridge {
  let bridge: LoopbackBridge | undefined;
  return () => {
    if (!bridge) {
      const made = make();
      bridge = made;
      made.listo.catch(() => {
        if (bridge === made) bridge = undefined;
      });
    }
    return bridge;
  };
}
