// What MiniMax answers, judged before a byte of it reaches the CLI.
import type { ClientRequest, IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream';
import { type Fields, isRecord, parseJson } from '../../../../../base/json.ts';
import { KiB } from '../../../../../base/sizes.ts';
import { errorTypeOf } from '../envelope.ts';
import { answerError } from '../loopback.ts';
import { errorMessage, esErrorJSON, tipoDe } from './envelope.ts';
import { filtroSSE } from './filter.ts';
import { lleva } from './key-echo.ts';
import { LIMITE, type Upload } from './upload.ts';

interface Exchange {
  route: string;
  key: string;
  response: ServerResponse;
  upstream: ClientRequest;
  upload: Upload;
}

const ERR_MAX = 64 * KiB;
const NO_CACHE = { 'cache-control': 'no-cache' };

const EXITO: Record<string, (body: Fields) => boolean> = {
  '/v1/messages': ({ type, id, content }) => type === 'message' && typeof id === 'string' && Array.isArray(content),
  '/v1/messages/count_tokens': ({ input_tokens }) => Number.isFinite(input_tokens),
  '/v1/models': ({ data }) => Array.isArray(data),
};

const medio = (answer: IncomingMessage) => (answer.headers['content-type'] ?? '').split(';')[0]?.trim().toLowerCase();

/** Why a whole answer with status 200 must not reach the CLI. */
function objection(
  { route, key }: Exchange,
  type: string | undefined,
  raw: Buffer,
): [type: string, why: string] | null {
  const text = raw.toString();
  const body = type === 'application/json' ? parseJson(text) : undefined;
  if (!isRecord(body)) return ['api_error', 'MiniMax answered an unexpected content type'];
  if (esErrorJSON(body)) return [tipoDe(body), `MiniMax error (${tipoDe(body)})`];
  if (!EXITO[route]?.(body)) return ['api_error', 'MiniMax answered an unexpected shape'];
  return lleva(key, raw, text) ? ['api_error', 'MiniMax answer withheld'] : null;
}

export function relayAnswer(exchange: Exchange): void {
  const { route, key, response, upstream, upload } = exchange;
  const refuse = (why: string, type = 'api_error') => {
    if (response.writableEnded || response.destroyed) return;
    if (response.headersSent) response.destroy();
    else answerError(response, 502, type, why);
  };

  function relayStream(answer: IncomingMessage): void {
    response.writeHead(200, { 'content-type': 'text/event-stream', ...NO_CACHE });
    pipeline(answer, filtroSSE(key), response, (failure) => failure && response.destroy());
  }

  function relayWhole(answer: IncomingMessage, status: number): void {
    const most = status === 200 ? LIMITE : ERR_MAX;
    const chunks: Buffer[] = [];
    let size = 0;
    answer.on('data', (chunk: Buffer) => {
      size += chunk.length;
      chunks.push(chunk);
      if (size > most) answer.destroy();
    });
    answer.on('close', () => {
      if (response.headersSent || response.destroyed) return;
      const raw = Buffer.concat(chunks);
      if (status === 200) {
        if (size > most || !answer.complete) return refuse('MiniMax answer incomplete');
        const why = objection(exchange, medio(answer), raw);
        if (why) return refuse(why[1], why[0]);
        response.writeHead(200, { 'content-type': 'application/json', ...NO_CACHE }).end(raw);
        return;
      }
      if (size <= most && !answer.complete) return refuse('MiniMax connection lost');
      const wait = answer.headers['retry-after'] ?? '';
      const headers = /^\d{1,6}$/.test(wait) ? { 'retry-after': wait } : {};
      const message = errorMessage(status, raw.subarray(0, most).toString());
      answerError(response, status >= 400 && status < 600 ? status : 502, errorTypeOf(status), message, headers);
    });
  }

  upstream.on('response', (answer) => {
    const status = answer.statusCode ?? 502;
    const encoding = answer.headers['content-encoding']?.toLowerCase() ?? 'identity';
    upload.deja(answer);
    // Its loss is told by `close`.
    answer.on('error', () => {});
    if (status >= 300 && status < 400) refuse(`MiniMax answered ${status} (redirect not followed)`);
    else if (encoding !== 'identity') refuse('MiniMax answered with an unexpected encoding');
    else if (!response.destroyed && !response.headersSent) {
      if (status === 200 && medio(answer) === 'text/event-stream' && route === '/v1/messages') relayStream(answer);
      else relayWhole(answer, status);
      return;
    }
    answer.destroy();
  });
  upstream.on('timeout', () => upstream.destroy());
  upstream.on('error', () => {
    upload.deja();
    refuse('MiniMax unreachable');
  });
  // The turn was stopped.
  response.on('close', () => !response.writableFinished && upstream.destroy());
}
