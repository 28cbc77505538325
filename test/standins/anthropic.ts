// The Messages API on loopback, for a subscription's token. It refuses what the real one refuses, and a test scripts
// what the model says.
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as bodyOf } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import type { OAuthSession } from '../../src/accounts/main/sign-in/index.ts';
import { HOUR } from '../../src/base/durations.ts';
import { type Fields, parseJson, recordOf } from '../../src/base/json.ts';
import { blocksOf, faultOf, type MessagesRequest, OAUTH_OPENING } from './anthropic-rules.ts';

/** What is done with one request. The gate comes first, then the checks; nothing else means the text "Done.". */
export interface ModelReply {
  /** Holds the answer until `open(gate)`. */
  gate?: string;
  /** One text block for each. */
  say?: string | string[];
  /** The tools that it asks for, after what it says. */
  use?: [name: string, input?: unknown][];
  /** The reason in place of "tool_use" or "end_turn". */
  stop?: string;
  /** Input and output; 100 and 10 unless told. */
  tokens?: [number, number];
  /** The status of `json` or `html`; 200 without it. */
  status?: number;
  json?: unknown;
  html?: string;
  /** More headers, beside the content type. */
  headers?: Record<string, string>;
  /** Cuts the connection. */
  drop?: true;
}

export interface SeenCall {
  headers: IncomingHttpHeaders;
  body: MessagesRequest;
  /** The texts of the tool results in its last message. */
  results: string[];
}

export interface AnthropicApi {
  /** The value for `endpoints.anthropicApi`, and for `endpoints.anthropicConsole`, where tokens are refreshed. */
  readonly origin: string;
  /** The one sign-in that it accepts, good for an hour of real time. A refresh replaces both of its tokens. */
  readonly session: OAuthSession;
  /** Calls of `/v1/messages`, oldest first, from the moment they arrive. */
  readonly requests: SeenCall[];
  /** How many were asked for. */
  readonly refreshes: number;
  /** One reply for each of the next calls, behind those that still wait. A text is a reply that says it. */
  script(...replies: (ModelReply | string)[]): void;
  /** The same for refreshes, of which `say`, `use`, `stop` and `tokens` are no part. */
  scriptRefresh(...replies: ModelReply[]): void;
  /** Lets every request pass that gate, now and later. */
  open(gate: string): void;
  close(): Promise<void>;
}

const randomId = (prefix: string) => prefix + randomBytes(12).toString('hex');

const newSession = (): OAuthSession => ({
  type: 'oauth',
  access_token: randomId('sk-ant-oat01-'),
  refresh_token: randomId('sk-ant-ort01-'),
  expires_at: Date.now() + HOUR,
});

/** An error in the API's own form. */
export const apiError = (status: number, type: string, message: string): ModelReply => ({
  status,
  json: { type: 'error', error: { type, message } },
});

function refusalOf({ headers, body }: SeenCall, token: string): ModelReply | undefined {
  const unauthorised = (message: string) => apiError(401, 'authentication_error', message);
  const invalid = (message: string) => apiError(400, 'invalid_request_error', message);
  if (headers.authorization !== `Bearer ${token}`) return unauthorised('Invalid bearer token');
  if (!String(headers['anthropic-beta']).split(',').includes('oauth-2025-04-20')) {
    return unauthorised('OAuth authentication is currently not supported.');
  }
  if (headers['anthropic-version'] !== '2023-06-01') return invalid('anthropic-version: header is required');
  if (headers['content-type'] !== 'application/json') return invalid('content-type: must be application/json');
  if (blocksOf(body.system)[0]?.text !== OAUTH_OPENING) {
    return invalid('This credential is only authorized for use with Claude Code.');
  }
  const fault = faultOf(body);
  return fault ? invalid(fault) : undefined;
}

function messageFor(model: string, { use = [], say = use.length > 0 ? [] : 'Done.', stop, tokens }: ModelReply) {
  const [input_tokens, output_tokens] = tokens ?? [100, 10];
  return {
    id: randomId('msg_'),
    type: 'message',
    role: 'assistant',
    model,
    content: [
      ...[say].flat().map((text) => ({ type: 'text', text })),
      ...use.map(([name, input = {}]) => ({ type: 'tool_use', id: randomId('toolu_'), name, input })),
    ],
    stop_reason: stop ?? (use.length > 0 ? 'tool_use' : 'end_turn'),
    stop_sequence: null,
    usage: { input_tokens, output_tokens },
  };
}

const isSpelledOut = (reply: ModelReply) => reply.drop || reply.html || 'json' in reply;

/** Serves a bench or a tool, which must `close()` it. */
export async function serveAnthropic(): Promise<AnthropicApi> {
  const replies: ModelReply[] = [];
  const refreshReplies: ModelReply[] = [];
  const gates = new EventTarget();
  const opened = new Set<string>();

  async function nextOf(script: ModelReply[]): Promise<ModelReply> {
    const reply = script.shift() ?? {};
    if (reply.gate && !opened.has(reply.gate)) await once(gates, reply.gate);
    return reply;
  }

  async function answerCall(headers: IncomingHttpHeaders, sent: Fields): Promise<ModelReply> {
    const body = sent as unknown as MessagesRequest;
    const last = Array.isArray(body.messages) ? body.messages.at(-1) : undefined;
    const results = blocksOf(last?.content).filter(({ type }) => type === 'tool_result');
    const call = { headers, body, results: results.map(({ content }) => String(content)) };
    api.requests.push(call);
    const refusal = refusalOf(call, api.session.access_token);
    const reply = await nextOf(replies);
    return refusal ?? (isSpelledOut(reply) ? reply : { json: messageFor(body.model, reply) });
  }

  async function answerRefresh({ grant_type, refresh_token }: Fields): Promise<ModelReply> {
    api.refreshes++;
    const reply = await nextOf(refreshReplies);
    if (isSpelledOut(reply)) return reply;
    if (grant_type !== 'refresh_token' || refresh_token !== api.session.refresh_token) {
      return { status: 400, json: { error: 'invalid_grant', error_description: 'Refresh token not found or invalid' } };
    }
    api.session = newSession();
    const { type, expires_at, ...tokens } = api.session;
    return { json: { token_type: 'Bearer', expires_in: HOUR / 1000, ...tokens } };
  }

  function answer(route: string, headers: IncomingHttpHeaders, sent: Fields) {
    if (route === 'POST /v1/messages') return answerCall(headers, sent);
    if (route === 'POST /v1/oauth/token') return answerRefresh(sent);
    return apiError(404, 'not_found_error', 'Not found');
  }

  const server = createServer(async (request, response) => {
    const sent = await bodyOf(request).catch(() => undefined);
    if (sent === undefined) return;
    const route = `${request.method} ${request.url}`;
    const { drop, status = 200, html, json, headers } = await answer(route, request.headers, recordOf(parseJson(sent)));
    if (drop) return response.destroy();
    response.writeHead(status, { 'content-type': html ? 'text/html' : 'application/json', ...headers });
    response.end(html ?? JSON.stringify(json));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');

  const api = {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    session: newSession(),
    requests: [] as SeenCall[],
    refreshes: 0,
    script(...more: (ModelReply | string)[]) {
      replies.push(...more.map((reply) => (typeof reply === 'string' ? { say: reply } : reply)));
    },
    scriptRefresh: (...more: ModelReply[]) => void refreshReplies.push(...more),
    open(gate: string) {
      opened.add(gate);
      gates.dispatchEvent(new Event(gate));
    },
    close: () => new Promise<void>((resolve) => server.close(() => resolve()).closeAllConnections()),
  };
  return api;
}

/** It closes when the test ends. */
export async function startAnthropic(): Promise<AnthropicApi> {
  const api = await serveAnthropic();
  onTestFinished(api.close);
  return api;
}
