import type { ClientRequest, IncomingMessage, RequestOptions } from 'node:http';
import type { Socket } from 'node:net';

export interface HttpsRequest {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** How long the whole exchange may take, from connecting to the last byte. */
  timeoutMs: number;
  maxBytes: number;
  signal?: AbortSignal;
  /** Sees the connection before anything is sent through it. When it rejects, nothing is, and so does the request. */
  examine?(connection: Socket): Promise<void>;
}

export interface HttpsResponse {
  status: number;
  headers: Record<string, string | string[] | undefined>;
  body: Buffer;
}

/**
 * Makes a request. It never follows a redirect, and any status is an answer. Rejects on a transport failure, with the
 * system's code, and at its own two limits, with the codes "timeout" and "response_too_large".
 */
export type HttpsClient = (request: HttpsRequest) => Promise<HttpsResponse>;

export const isLoopback = ({ hostname }: URL) => ['127.0.0.1', 'localhost', '[::1]'].includes(hostname);

const overLimit = (code: 'timeout' | 'response_too_large', message: string) =>
  Object.assign(new Error(message), { code });

/** Loads what a request needs at the first one, so that the start does not pay for TLS. */
async function transportFor(address: URL, plainHost?: string) {
  if (address.protocol === 'https:') return (await import('node:https')).request;
  const mayBePlain = isLoopback(address) || (plainHost && address.hostname === plainHost);
  if (address.protocol === 'http:' && mayBePlain) return (await import('node:http')).request;
  throw new Error('Request refused: only HTTPS may leave this computer');
}

/**
 * Opens an exchange that is streamed. The same addresses as above, and no redirect is followed. Everything else is the
 * caller's: its limits, the errors of request and answer, and `end`.
 */
export type HttpsOpener = (address: URL, options: RequestOptions) => Promise<ClientRequest>;

export const openHttps: HttpsOpener = async (address, options) => (await transportFor(address))(address, options);

/** Opens plain exchanges with one host too, for answers that prove themselves, whatever road they took. */
export const plainTo =
  (host: string): HttpsOpener =>
  async (address, options) =>
    (await transportFor(address, host))(address, options);

/** Sends a request without a body. The answer's own errors are the caller's. */
export const answerTo = (request: ClientRequest): Promise<IncomingMessage> =>
  new Promise((resolve, reject) => {
    request.on('response', resolve).on('error', reject).end();
  });

/** The request's connection, once it stands. One that an earlier exchange has left open does already. */
const connectionOf = (request: ClientRequest): Promise<Socket> =>
  new Promise((resolve) => {
    request.once('socket', (socket) => {
      if (socket.connecting) socket.once('connect', () => resolve(socket));
      else resolve(socket);
    });
  });

/** The client of the application. Its errors name the host alone: a path or a query may hold a secret. */
export const httpsClient: HttpsClient = async (exchange) => {
  const { url, method, headers, body, timeoutMs, maxBytes, signal, examine } = exchange;
  const address = new URL(url);
  const open = await transportFor(address);
  signal?.throwIfAborted();
  const length = body === undefined ? {} : { 'Content-Length': Buffer.byteLength(body) };
  const request = open(address, { method, headers: { ...headers, ...length }, signal });
  let deadline: NodeJS.Timeout | undefined;
  try {
    return await new Promise<HttpsResponse>((resolve, reject) => {
      deadline = setTimeout(() => reject(overLimit('timeout', `Request to ${address.host} timed out`)), timeoutMs);
      request.on('error', reject);
      // Nobody is heard before he was asked, either.
      const send = () => request.on('response', receive).end(body);
      if (examine) connectionOf(request).then(examine).then(send).catch(reject);
      else send();

      function receive(response: IncomingMessage): void {
        const chunks: Buffer[] = [];
        let size = 0;
        response.on('error', reject);
        response.on('data', (chunk: Buffer) => {
          size += chunk.length;
          if (size > maxBytes)
            reject(overLimit('response_too_large', `The answer of ${address.host} is over ${maxBytes} bytes`));
          else chunks.push(chunk);
        });
        response.on('end', () =>
          resolve({ status: response.statusCode ?? 0, headers: response.headers, body: Buffer.concat(chunks) }),
        );
      }
    });
  } finally {
    clearTimeout(deadline);
    // Also after an answer, which may have overtaken the upload. A finished exchange keeps its connection.
    request.destroy();
  }
};
