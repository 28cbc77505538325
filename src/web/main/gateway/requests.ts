// What every request has to pass before a route sees it, and how routes read and answer.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { attempt } from '../../../base/answer.ts';
import { type Fields, recordOf } from '../../../base/json.ts';
import { HttpFailure, refuse } from './failure.ts';

const COOKIE = '__Host-zuv';
const COOKIE_ATTRIBUTES = '; Path=/; Secure; HttpOnly; SameSite=Strict; Max-Age=';

const POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  "media-src 'self' blob:",
  "connect-src 'self'",
  "base-uri 'none'",
  "object-src 'none'",
  "frame-ancestors 'none'",
  "form-action 'self'",
].join('; ');

export interface Visit {
  request: IncomingMessage;
  response: ServerResponse;
  /** "GET" or "POST". */
  method: string;
  path: string;
}

export const cookieOf = (token: string, seconds: number) => `${COOKIE}=${token}${COOKIE_ATTRIBUTES}${seconds}`;

/** The session's token. None when there are several: one of them may be somebody else's. */
export function tokenOf({ headers }: IncomingMessage): string | undefined {
  const pieces = (headers.cookie ?? '').split(';').map((piece) => piece.trim());
  const tokens = pieces.filter((piece) => piece.startsWith(`${COOKIE}=`));
  return tokens.length === 1 ? tokens[0]?.slice(COOKIE.length + 1) : undefined;
}

/** Lets a request in. Throws for whatever is not addressed to this server by its own page, in plain words. */
export function receive(request: IncomingMessage, response: ServerResponse, home: URL): Visit {
  response.setHeader('Cache-Control', 'no-store');
  response.setHeader('X-Content-Type-Options', 'nosniff');
  response.setHeader('Referrer-Policy', 'no-referrer');
  response.setHeader('X-Frame-Options', 'DENY');
  response.setHeader('Content-Security-Policy', POLICY);
  const { method = '', url: target = '', headers } = request;
  if (headers.host !== home.host) refuse(403, 'Invalid host');
  const url = attempt(() => new URL(target, home));
  if (!url || url.origin !== home.origin || url.search) refuse(400, 'Invalid URL');
  // Without this, one spelling of a route could pass for another.
  if (url.pathname !== target) refuse(404, 'Ruta no encontrada');
  if (method !== 'GET' && method !== 'POST') refuse(405, 'Method not allowed');
  const { origin } = headers;
  if (origin === undefined ? method === 'POST' : origin !== home.origin) refuse(403, 'Origin rejected');
  return { request, response, method, path: target };
}

/** Reads a body. Refuses what has more than `limit` bytes, as soon as it is known. */
export async function readBytes(request: IncomingMessage, limit: number, tooLarge: string): Promise<Buffer> {
  if (Number(request.headers['content-length']) > limit) refuse(413, tooLarge);
  const pieces: Buffer[] = [];
  let size = 0;
  try {
    // Leaving the loop must not cut the line: the answer has yet to go out.
    for await (const piece of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
      size += piece.length;
      if (size > limit) break;
      pieces.push(piece);
    }
  } catch {
    refuse(400, 'Interrupted request');
  }
  if (size > limit) refuse(413, tooLarge);
  return Buffer.concat(pieces);
}

/** Reads a body of JSON. `empty` refuses one that is nothing, false, zero or an empty text. */
export async function readJson(request: IncomingMessage, limit: number, empty?: string): Promise<Fields> {
  if (!/^application\/json\s*(;|$)/i.test(request.headers['content-type'] ?? '')) refuse(415, 'JSON required');
  const bytes = await readBytes(request, limit, 'Request too large');
  let value: unknown;
  try {
    value = JSON.parse(bytes.toString());
  } catch {
    refuse(400, 'Invalid JSON');
  }
  if (!value && empty) refuse(400, empty);
  return recordOf(value);
}

/** Answers in JSON. `value` is what to tell, or the bytes of its JSON, which may be packed. */
export function answerJson(response: ServerResponse, status: number, value: object): void {
  response.statusCode = status;
  response.setHeader('Content-Type', 'application/json; charset=utf-8');
  response.end(Buffer.isBuffer(value) ? value : JSON.stringify(value));
}

/** Answers a failure. Only a refusal's own words reach the browser. */
export function answerFailure(response: ServerResponse, failure: unknown, isSignedOut: boolean): void {
  if (response.headersSent) {
    response.end();
    return;
  }
  if (isSignedOut) answerJson(response, 401, { error: 'Sesión caducada' });
  else if (failure instanceof HttpFailure) answerJson(response, failure.status, { error: failure.message });
  else answerJson(response, 500, { error: 'Error interno' });
}
