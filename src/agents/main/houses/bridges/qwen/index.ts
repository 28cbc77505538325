// The bridge between the Claude CLI, which speaks the Anthropic Messages API, and Qwen, which does not.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { attempt, messageOf } from '../../../../../base/answer.ts';
import { type Fields, isRecord, parseJson } from '../../../../../base/json.ts';
import type { Services } from '../../../../../base/main/services.ts';
import { ANSWER_WAIT, COMPAT } from '../../compat/houses.ts';
import { answerError, answerJson, type LoopbackBridge, listenOnLoopback, tokenDe } from '../loopback.ts';
import { estimaTokens } from './estimate.ts';
import { limpia } from './masking.ts';
import { aOpenAI } from './request.ts';
import { LIMITE, relayAnswer } from './upstream.ts';

const LIGERO = 'qwen3.8-flash';
const MODELOS = ['qwen3.8-max', LIGERO];
const SEGMENTS = /^(?:\/(?!\.{1,2}(?:\/|$))[\w.-]+)+$/;

/** The address to ask, which must have its plainest form: nothing in it that a parser could read in another way. */
function upstreamOf(destino: string): URL {
  const given = destino.replace(/\/+$/, '');
  const url = attempt(() => new URL(given));
  const isPlain = url?.protocol === 'https:' && url.hostname === COMPAT.qwen.hosts[0] && SEGMENTS.test(url.pathname);
  if (!url || !isPlain || given !== `https://${url.hostname}${url.pathname}`)
    throw new Error('qwen_destino_inesperado');
  return new URL(`${given}/chat/completions`);
}

/** The request's body. Null when it is over the limit; the rest of the upload is then read and thrown away. */
function bodyOf(request: IncomingMessage): Promise<Buffer | null> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    request.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= LIMITE) chunks.push(chunk);
      else {
        chunks.length = 0;
        resolve(null);
      }
    });
    request.on('end', () => resolve(Buffer.concat(chunks)));
    request.on('error', reject);
  });
}

const modelList = () =>
  JSON.stringify({ data: MODELOS.map((id) => ({ type: 'model', id, display_name: id })), has_more: false });

export function createQwenBridge({ openHttps }: Pick<Services, 'openHttps'>, destino: string): LoopbackBridge {
  const upstream = upstreamOf(destino);

  async function exchange(body: Fields, key: string, response: ServerResponse): Promise<void> {
    let translated: Fields;
    try {
      translated = aOpenAI(body, LIGERO);
    } catch (failure) {
      return answerError(response, 400, 'invalid_request_error', limpia(messageOf(failure)));
    }
    const text = JSON.stringify(translated);
    const request = await openHttps(upstream, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${key}`,
        'content-type': 'application/json',
        accept: translated.stream ? 'text/event-stream' : 'application/json',
        'content-length': Buffer.byteLength(text),
      },
      timeout: ANSWER_WAIT,
    });
    relayAnswer(request, response, body);
    request.end(text);
  }

  async function answer(request: IncomingMessage, response: ServerResponse, path: string | null): Promise<void> {
    const route = path?.split('?')[0];
    const key = tokenDe(request.headers);
    const isList = request.method === 'GET' && route === '/v1/models';
    if (!isList && (request.method !== 'POST' || route === undefined)) {
      return answerError(response, 404, 'not_found_error', 'not found');
    }
    if (!key) return answerError(response, 401, 'authentication_error', 'missing key');
    if (isList) return answerJson(response, 200, modelList());

    const sent = await bodyOf(request);
    if (!sent) return answerError(response, 413, 'request_too_large', 'request too large');
    const body = parseJson(sent.toString());
    if (body === undefined) return answerError(response, 400, 'invalid_request_error', 'bad json');
    const fields = isRecord(body) ? body : {};
    if (route === '/v1/messages/count_tokens') {
      return answerJson(response, 200, JSON.stringify({ input_tokens: estimaTokens(fields) }));
    }
    if (route !== '/v1/messages') return answerError(response, 404, 'not_found_error', 'not found');
    return exchange(fields, key, response);
  }

  return listenOnLoopback('qwen', upstream.href, (request, response, path) => {
    answer(request, response, path).catch(() => {
      if (response.headersSent) response.destroy();
      else answerError(response, 500, 'api_error', 'bridge error');
    });
  });
}
