import type { ServerResponse } from 'node:http';
import { connect } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { manualClock } from '../../../../../../test/clock.ts';
import { randomFrom } from '../../../../../../test/random.ts';
import { askBridge, openUpstream, textOf } from '../../../../../../test/upstream.ts';
import { MINIMAX_BASE } from '../../compat/houses.ts';
import { EVENTO_MAX, filtroSSE } from './filter.ts';
import { createMinimaxBridge } from './index.ts';

const KEY = 'a-key-of-this-house';
const MESSAGE = { type: 'message', id: 'm1', content: [{ type: 'text', text: 'Hola' }] };
const ESCAPED_KEY = [...KEY].map((sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`).join('');

type Answer = [status: number, headers: Record<string, string>, body: string];

const json = (body: unknown, status = 200): Answer => [
  status,
  { 'content-type': 'application/json' },
  JSON.stringify(body),
];

async function bridgeTo(answer: Answer | ((response: ServerResponse) => void)) {
  const requests: { headers: object; body: string }[] = [];
  const { openHttps, asked } = await openUpstream(async (request, response) => {
    requests.push({ headers: request.headers, body: await textOf(request).catch(() => 'cut') });
    if (typeof answer === 'function') answer(response);
    else response.writeHead(answer[0], answer[1]).end(answer[2]);
  });
  const bridge = createMinimaxBridge({ openHttps, clock: manualClock() }, MINIMAX_BASE);
  onTestFinished(() => void bridge.cierra());
  const ask = (path = '/v1/messages', init: Parameters<typeof askBridge>[2] = {}) =>
    askBridge(bridge, path, { method: 'POST', body: '{"model":"m4"}', ...init });
  return { bridge, ask, asked, requests };
}

test('a request goes up with the key and nothing else of the CLI, and its answer comes back byte for byte', async () => {
  const { ask, asked, requests } = await bridgeTo(json(MESSAGE));
  const headers = { authorization: `Bearer ${KEY}`, 'anthropic-version': '1', cookie: 'c', 'x-secret': 's' };
  expect(await ask('/v1/messages?beta=true', { key: '', headers })).toMatchObject({
    status: 200,
    text: JSON.stringify(MESSAGE),
  });
  expect(asked).toEqual([`${MINIMAX_BASE}/v1/messages?beta=true`]);
  expect(requests[0]).toMatchObject({
    headers: { 'x-api-key': KEY, 'anthropic-version': '1' },
    body: '{"model":"m4"}',
  });
  expect(Object.keys(requests[0]?.headers ?? {})).not.toEqual(expect.arrayContaining(['cookie']));
  expect(JSON.stringify(requests)).not.toMatch(/"(?:cookie|x-secret|authorization)"/);
});

test.each<[string, Parameters<typeof askBridge>[2]?]>([
  ['/v1/files'],
  ['/v1/messages', { method: 'GET', body: undefined }],
  ['/v1/messages?a(b'],
  [`/v1/messages?${'a'.repeat(201)}`],
])('%s is no way out', async (path, init) => {
  const { ask, asked } = await bridgeTo(json(MESSAGE));
  expect((await ask(path, init)).status).toBe(404);
  expect(asked).toEqual([]);
});

test.each(['short', 'sk-ant-api03-somebody-elses-key'])('%s is no key of this house', async (key) => {
  const { ask, asked } = await bridgeTo(json(MESSAGE));
  expect([(await ask('/v1/messages', { key })).status, asked]).toEqual([401, []]);
});

test.each<[string, Answer, number, string, string]>([
  [
    'a redirect',
    [307, { location: 'https://evil.example/' }, ''],
    502,
    'api_error',
    'MiniMax answered 307 (redirect not followed)',
  ],
  [
    'a packed answer',
    [200, { 'content-encoding': 'gzip' }, 'x'],
    502,
    'api_error',
    'MiniMax answered with an unexpected encoding',
  ],
  [
    'a page',
    [200, { 'content-type': 'text/html' }, '<p>'],
    502,
    'api_error',
    'MiniMax answered an unexpected content type',
  ],
  ['a list', json([]), 502, 'api_error', 'MiniMax answered an unexpected content type'],
  ['another shape', json({ id: 'm1' }), 502, 'api_error', 'MiniMax answered an unexpected shape'],
  ['its own error', json({ base_resp: { status_code: 1004 } }), 502, 'api_error', 'MiniMax error (api_error)'],
  ['an echo of the key', json({ ...MESSAGE, id: KEY }), 502, 'api_error', 'MiniMax answer withheld'],
  [
    'a hidden echo',
    [200, { 'content-type': 'application/json' }, JSON.stringify({ ...MESSAGE, x: '#' }).replace('#', ESCAPED_KEY)],
    502,
    'api_error',
    'MiniMax answer withheld',
  ],
  [
    'a long prompt',
    json({ error: { message: 'Input length 9 exceeds the maximum' } }, 400),
    400,
    'invalid_request_error',
    'prompt is too long',
  ],
  ['a secret in an error', json({ error: { message: KEY } }, 401), 401, 'authentication_error', 'MiniMax 401'],
  ['a teapot', json({}, 418), 418, 'invalid_request_error', 'MiniMax 418'],
  ['no content', [204, {}, ''], 502, 'invalid_request_error', 'MiniMax 204'],
])('%s becomes an error in our own words', async (_name, answer, status, type, message) => {
  const { ask } = await bridgeTo(answer);
  const { text, ...told } = await ask();
  expect([told.status, JSON.parse(text)]).toEqual([status, { type: 'error', error: { type, message } }]);
});

test('how long to wait is passed on, a date is not', async () => {
  for (const [wait, passed] of [
    ['30', '30'],
    ['Thu, 01 Jan 2026', null],
  ] as const) {
    const { ask } = await bridgeTo([429, { 'retry-after': wait }, '{}']);
    expect((await ask()).headers.get('retry-after')).toBe(passed);
  }
});

test('an upstream that is gone, or cuts its answer, costs one request', async () => {
  const { ask } = await bridgeTo((response) => response.destroy());
  expect(JSON.parse((await ask()).text).error.message).toBe('MiniMax unreachable');
  const cut = await bridgeTo((response) => {
    response.writeHead(200, { 'content-type': 'application/json', 'content-length': '100' }).write('{"a"');
    setTimeout(() => response.destroy(), 20);
  });
  expect(JSON.parse((await cut.ask()).text).error.message).toBe('MiniMax answer incomplete');
});

test('an upload over the limit is refused, and the CLI hears why', async () => {
  const { ask } = await bridgeTo(json(MESSAGE));
  const body = Buffer.alloc(64 * 1024 * 1024 + 1, 'a');
  expect((await ask('/v1/messages', { body })).status).toBe(413);
});

test('a stopped turn ends its request upstream', async () => {
  let gone = () => {};
  const ended = new Promise<void>((resolve) => {
    gone = resolve;
  });
  const { bridge } = await bridgeTo((response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {}\n\n');
    response.on('close', gone);
  });
  await bridge.listo;
  const { port, pathname } = new URL(bridge.base());
  const cli = connect(Number(port), '127.0.0.1');
  cli.write(`POST ${pathname}/v1/messages HTTP/1.1\r\nhost: x\r\nx-api-key: ${KEY}\r\ncontent-length: 2\r\n\r\n{}`);
  cli.once('data', () => cli.destroy());
  await ended;
});

/** What the filter lets through of a text that arrives in pieces of random length. */
async function filtered(text: string, seed = 0, most = 7): Promise<string> {
  const random = randomFrom(seed);
  const filter = filtroSSE(KEY);
  const out: Buffer[] = [];
  filter.on('data', (chunk: Buffer) => out.push(chunk));
  const ended = new Promise((resolve, reject) => filter.on('end', resolve).on('error', reject));
  const bytes = Buffer.from(text);
  for (let at = 0; at < bytes.length; ) {
    const length = 1 + random.below(most);
    filter.write(bytes.subarray(at, at + length));
    at += length;
  }
  filter.end();
  await ended;
  return Buffer.concat(out).toString();
}

const replaced = (type: string) =>
  `event: error\ndata: {"type":"error","error":{"type":"${type}","message":"MiniMax stream error (${type})"}}\n\n`;

test('events pass byte for byte however they are cut, errors and echoes of the key are replaced', async () => {
  const ends = ['\n', '\r\n', '\r'];
  for (let seed = 0; seed < 300; seed++) {
    const end = ends[seed % 3] ?? '\n';
    const plain = `\ufeffevent: ping${end}data: {"a":"ñ\\"${end}data: b"}${end}${end}: comment${end}${end}${end}`;
    const overloaded = `data: {"error":{"type":"overloaded_error"},${end}data: "type":"error"}${end}${end}`;
    const echo = `data: {"text":"${seed % 2 ? KEY : ESCAPED_KEY}"}${end}${end}`;
    const last = `event: message_stop${end}data: {}`;
    expect(await filtered(plain + overloaded + echo + last, seed)).toBe(
      plain + replaced('overloaded_error') + replaced('api_error') + last,
    );
  }
});

test('an event of one MiB passes, one byte more does not', async () => {
  const event = (size: number) => `data: ${'x'.repeat(size - 8)}\n\n`;
  expect(await filtered(event(EVENTO_MAX), 1, 100_000)).toHaveLength(EVENTO_MAX);
  await expect(filtered(event(EVENTO_MAX + 1), 1, 100_000)).rejects.toThrow('SSE event too large');
});
