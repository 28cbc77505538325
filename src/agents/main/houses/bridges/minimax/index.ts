// MiniMax speaks the CLI's own language, but might send it, and the key with it, to another place. So the CLI talks to
// this bridge, and the bridge alone to MiniMax.
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Services } from '../../../../../base/main/services.ts';
import { ANSWER_WAIT, COMPAT } from '../../compat/houses.ts';
import { answerError, type LoopbackBridge, listenOnLoopback, tokenDe } from '../loopback.ts';
import { relayAnswer } from './answer.ts';
import { relayUpload } from './upload.ts';

const RUTAS = new Set(['POST /v1/messages', 'POST /v1/messages/count_tokens', 'GET /v1/models']);
const PASAN = ['content-type', 'accept', 'anthropic-version', 'anthropic-beta'];
const QUERY = /^(?:\?[\w.=&%-]{0,200})?$/;

function upstreamOf(destino: string, path: string): URL | undefined {
  const url = new URL(destino + path);
  const isExpected = url.protocol === 'https:' && url.hostname === COMPAT.minimax.hosts[0] && !url.port;
  return isExpected && url.pathname.startsWith('/anthropic/v1/') ? url : undefined;
}

/** Makes the bridge. `destino` is the upstream base address. */
export function createMinimaxBridge(
  { openHttps, clock }: Pick<Services, 'openHttps' | 'clock'>,
  destino: string,
): LoopbackBridge {
  async function answer(request: IncomingMessage, response: ServerResponse, path: string | null): Promise<void> {
    const [route = '', ...rest] = (path ?? '').split(/(?=\?)/);
    const query = rest.join('');
    if (!RUTAS.has(`${request.method} ${route}`) || !QUERY.test(query)) {
      return answerError(response, 404, 'not_found_error', 'not found');
    }
    const key = tokenDe(request.headers);
    if (!key) return answerError(response, 401, 'authentication_error', 'missing key');
    const url = upstreamOf(destino, route + query);
    if (!url) return answerError(response, 500, 'api_error', 'bridge error');

    const passed = PASAN.flatMap((name) => (request.headers[name] ? [[name, request.headers[name]]] : []));
    const headers = { ...Object.fromEntries(passed), 'x-api-key': key, 'accept-encoding': 'identity' };
    const upstream = await openHttps(url, { method: request.method, headers, timeout: ANSWER_WAIT });
    const upload = relayUpload(clock, request, response, upstream);
    relayAnswer({ route, key, response, upstream, upload });
  }

  return listenOnLoopback('minimax', destino, (request, response, path) => {
    answer(request, response, path).catch(() => {
      if (response.headersSent) response.destroy();
      else answerError(response, 502, 'api_error', 'MiniMax unreachable');
    });
  });
}
