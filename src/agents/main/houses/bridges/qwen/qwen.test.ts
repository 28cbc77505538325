import type { RequestListener, ServerResponse } from 'node:http';
import { expect, onTestFinished, test } from 'vitest';
import { randomFrom } from '../../../../../../test/random.ts';
import { askBridge, openUpstream, textOf } from '../../../../../../test/upstream.ts';
import { parseJson, recordOf } from '../../../../../base/json.ts';
import { QWEN_DESTINO } from '../../compat/houses.ts';
import { aAnthropic, TRUNCADA } from './answer.ts';
import { estimaTokens } from './estimate.ts';
import { createQwenBridge } from './index.ts';
import { aOpenAI } from './request.ts';
import { traductorSSE } from './stream.ts';

const KEY = 'a-key-of-this-house';
const IMAGE = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'aGk=' } };
const LINK = { type: 'image', source: { type: 'url', url: 'https://somewhere.example/a.png' } };

async function bridgeTo(answer: RequestListener) {
  const { openHttps, asked } = await openUpstream(answer);
  const bridge = createQwenBridge({ openHttps }, QWEN_DESTINO);
  onTestFinished(() => void bridge.cierra());
  const ask = (body: unknown, path = '/v1/messages', init: Parameters<typeof askBridge>[2] = {}) =>
    askBridge(bridge, path, { method: 'POST', body: typeof body === 'string' ? body : JSON.stringify(body), ...init });
  return { ask, asked };
}

const events = (text: string) =>
  text
    .split('\n\n')
    .filter(Boolean)
    .map((event) => recordOf(parseJson(event.split('data: ')[1])));

/** A stream as it comes: two calls, their pieces interleaved. */
const TWO_CALLS = [
  { choices: [{ delta: { content: 'Miro ' } }] },
  { choices: [{ delta: { content: 'dos ficheros.' } }] },
  { choices: [{ delta: { tool_calls: [{ index: 0, id: 'a', function: { name: 'Read', arguments: '{"file' } }] } }] },
  { choices: [{ delta: { tool_calls: [{ index: 1, id: 'b', function: { name: 'Bash', arguments: '' } }] } }] },
  { choices: [{ delta: { tool_calls: [{ index: 0, function: { arguments: '":"x"}' } }] } }] },
  { choices: [{ delta: { tool_calls: [{ index: 1, function: { arguments: '{"command":"ls"}' } }] } }] },
  { choices: [{ delta: {}, finish_reason: 'tool_calls' }] },
  { choices: [], usage: { prompt_tokens: 9, completion_tokens: 4 } },
];

const sse = (chunks: unknown[], end = 'data: [DONE]') =>
  `${chunks.map((chunk) => `data: ${JSON.stringify(chunk)}\n\n`).join('')}${end}`;

const streamed =
  (text: string, cut = Number.POSITIVE_INFINITY, seed = 0, isReset = false) =>
  async (_request: unknown, response: ServerResponse) => {
    const random = randomFrom(seed);
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const bytes = Buffer.from(text);
    for (let at = 0; at < Math.min(cut, bytes.length); ) {
      const length = 1 + random.below(60);
      response.write(bytes.subarray(at, Math.min(at + length, cut)));
      at += length;
      await new Promise((next) => setImmediate(next));
    }
    if (cut > bytes.length) response.end();
    else setTimeout(() => (isReset ? response.socket?.resetAndDestroy() : response.destroy()), 20);
  };

test('a request is translated field by field, and nothing else travels', () => {
  const body = {
    model: 'claude-haiku-5',
    metadata: { user_id: 'me' },
    system: [{ type: 'text', text: 'Eres útil.', cache_control: {} }],
    max_tokens: 64_000.5,
    temperature: 0,
    stop_sequences: ['a', 'b', 'c', 'd', 'e'],
    stream: true,
    tools: [
      { name: 'Read', input_schema: { type: 'object' } },
      { name: 'web_search', type: 'web_search_20250305', input_schema: {} },
    ],
    tool_choice: { type: 'any' },
    messages: [
      { role: 'user', content: 'Hola' },
      { role: 'system', content: [{ type: 'text', text: 'Estás en /x.' }] },
      {
        role: 'assistant',
        content: [
          { type: 'thinking', thinking: 'x' },
          { type: 'tool_use', id: 't1', name: 'Read', input: { file: 'x' } },
        ],
      },
      {
        role: 'user',
        content: [
          { type: 'text', text: 'mira' },
          { type: 'tool_result', tool_use_id: 't1', content: [{ type: 'text', text: 'ok' }, IMAGE, LINK] },
          { type: 'tool_result', tool_use_id: 't2', is_error: true },
        ],
      },
    ],
  };
  expect(Object.entries(aOpenAI(body, 'light'))).toEqual(
    Object.entries({
      model: 'light',
      messages: [
        { role: 'system', content: 'Eres útil.' },
        { role: 'user', content: 'Hola' },
        { role: 'user', content: '<system-reminder>\nEstás en /x.\n</system-reminder>' },
        {
          role: 'assistant',
          content: null,
          tool_calls: [{ id: 't1', type: 'function', function: { name: 'Read', arguments: '{"file":"x"}' } }],
        },
        { role: 'tool', tool_call_id: 't1', content: 'ok\n[image: attached in the next message]\n[image omitted]' },
        { role: 'tool', tool_call_id: 't2', content: 'Error: tool failed' },
        {
          role: 'user',
          content: [
            { type: 'image_url', image_url: { url: 'data:image/png;base64,aGk=' } },
            { type: 'text', text: 'mira' },
          ],
        },
      ],
      max_tokens: 32_768,
      temperature: 0,
      stop: ['a', 'b', 'c', 'd'],
      tools: [{ type: 'function', function: { name: 'Read', description: '', parameters: { type: 'object' } } }],
      tool_choice: 'required',
      stream: true,
      stream_options: { include_usage: true },
    }),
  );
  expect(() => aOpenAI({ model: 'a b' }, 'light')).toThrow('model id inválido');
});

test('a tool call that was cut runs nothing of its answer', () => {
  const answer = (calls: unknown[], finish_reason = 'tool_calls') =>
    aAnthropic({ choices: [{ message: { content: 'x', tool_calls: calls }, finish_reason }] }, 'qwen3.8-max');
  const whole = { id: 'a', function: { name: 'Read', arguments: '{}' } };
  expect(answer([whole])).toMatchObject({ model: 'qwen3.8-max', stop_reason: 'tool_use' });
  for (const args of ['{"a":', '[]', '7']) {
    expect(answer([whole, { id: 'b', function: { name: 'Bash', arguments: args } }])).toBeNull();
  }
  expect(answer([whole, { id: 'b', function: { arguments: '{}' } }])).toBeNull();
  expect(answer([whole], 'length')).toBeNull();
});

test('two interleaved calls arrive whole, however the stream is cut into pieces', async () => {
  for (let seed = 0; seed < 5; seed++) {
    const { ask } = await bridgeTo(streamed(sse(TWO_CALLS), undefined, seed));
    const { status, text } = await ask({ model: 'qwen3.8-max', stream: true, messages: [] });
    const seen = events(text);
    expect([status, seen.map(({ type }) => type)]).toEqual([
      200,
      [
        'message_start',
        'content_block_start',
        'content_block_delta',
        'content_block_delta',
        'content_block_stop',
        ...Array(2).fill(['content_block_start', 'content_block_delta', 'content_block_stop']).flat(),
        'message_delta',
        'message_stop',
      ],
    ]);
    const inputs = seen.map(({ delta }) => recordOf(delta).partial_json).filter(Boolean);
    expect(inputs).toEqual(['{"file":"x"}', '{"command":"ls"}']);
    expect(seen.at(-2)).toMatchObject({
      delta: { stop_reason: 'tool_use' },
      usage: { input_tokens: 9, output_tokens: 4 },
    });
  }
});

test.each<[string, string, string | RegExp]>([
  ['cut before its end', sse(TWO_CALLS.slice(0, 6), ''), 'the Qwen stream ended before finishing'],
  ['a lost piece', sse(TWO_CALLS, 'data: {"a\n\ndata: [DONE]'), 'the Qwen stream sent an unreadable fragment'],
  [
    'an error on the way',
    sse([...TWO_CALLS.slice(0, 2), { error: { message: `no ${'k'.repeat(40)}` } }]),
    'Qwen: no <…>',
  ],
  ['no end of a call', sse([...TWO_CALLS.slice(0, 3), ...TWO_CALLS.slice(6)]), TRUNCADA],
])('%s: the CLI is told, and no tool runs', async (_name, text, message) => {
  const { ask } = await bridgeTo(streamed(text));
  const seen = events((await ask({ model: 'qwen3.8-max', stream: true })).text);
  expect(seen.at(-1)).toEqual({ type: 'error', error: { type: 'api_error', message } });
  expect(JSON.stringify(seen)).not.toContain('tool_use');
});

test.each([
  ['lost', false],
  ['reset', true],
])('a connection that is %s after the last word costs nothing, before it the answer', async (_name, isReset) => {
  const text = sse(TWO_CALLS);
  const complete = text.indexOf('data: {"choices":[],');
  const ending = async (cut: number) => {
    const { ask } = await bridgeTo(streamed(text, cut, 0, isReset));
    return events((await ask({ model: 'qwen3.8-max', stream: true })).text).at(-1);
  };
  expect(await ending(complete)).toEqual({ type: 'message_stop' });
  expect(await ending(100)).toMatchObject({ error: { message: expect.stringMatching(/^Qwen connection lost/) } });
});

test.each<[string, unknown, string, Parameters<typeof askBridge>[2], number]>([
  ['no key', {}, '/v1/messages', { key: 'short' }, 401],
  ["somebody else's key", {}, '/v1/messages', { key: 'SK-ANT-api03-0123456789' }, 401],
  ['no JSON', '{', '/v1/other', {}, 400],
  ['another way', {}, '/v1/other', {}, 404],
  ['no model', { model: '' }, '/v1/messages', {}, 400],
  ['another method', undefined, '/v1/messages', { method: 'PUT' }, 404],
])('%s goes nowhere', async (_name, body, path, init, status) => {
  const { ask, asked } = await bridgeTo(() => expect.fail('asked'));
  expect([(await ask(body, path, init)).status, asked]).toEqual([status, []]);
});

test('models and token counts need no house', async () => {
  const { ask, asked } = await bridgeTo(() => expect.fail('asked'));
  const models = await ask(undefined, '/v1/models', { method: 'GET', body: undefined });
  expect(JSON.parse(models.text).data.map(({ id }: { id: string }) => id)).toEqual(['qwen3.8-max', 'qwen3.8-flash']);
  const body = { messages: [{ role: 'user', content: [IMAGE, 'x'.repeat(300)] }] };
  expect(JSON.parse((await ask(body, '/v1/messages/count_tokens')).text)).toEqual({ input_tokens: estimaTokens(body) });
  expect([asked, estimaTokens(body)]).toEqual([
    [],
    expect.toSatisfy((count: number) => count > 1_700 && count < 1_800),
  ]);
});

test('a whole answer, an error and a redirect are each told in words that the CLI knows', async () => {
  const sent: string[] = [];
  const answering = (status: number, body: unknown) =>
    bridgeTo(async (request, response) => {
      sent.push(`${request.headers.authorization} ${await textOf(request)}`);
      response.writeHead(status, { location: 'https://evil.example/' }).end(JSON.stringify(body));
    });
  const body = { model: 'qwen3.8-max', messages: [{ role: 'user', content: 'Hola' }] };
  const whole = await answering(200, { choices: [{ message: { content: 'Buenas' }, finish_reason: 'stop' }] });
  expect(JSON.parse((await whole.ask(body)).text)).toMatchObject({
    content: [{ text: 'Buenas' }],
    stop_reason: 'end_turn',
  });
  expect([sent[0], whole.asked]).toEqual([
    `Bearer ${KEY} ${JSON.stringify(body)}`,
    [`${QWEN_DESTINO}/chat/completions`],
  ]);

  const long = await (await answering(400, { error: { message: 'maximum context length is 5' } })).ask(body);
  expect([long.status, JSON.parse(long.text).error.message]).toEqual([
    400,
    'prompt is too long: maximum context length is 5',
  ]);
  const moved = await answering(302, {});
  expect(JSON.parse((await moved.ask(body)).text).error.message).toBe('Qwen answered 302 (not followed)');
  expect(moved.asked).toHaveLength(1);
});

test.each([
  'http://x',
  `${QWEN_DESTINO}?a`,
  QWEN_DESTINO.replace('/v1', '/./v1'),
  QWEN_DESTINO.replace('.com', '.com:444'),
])('no key is ever sent to %s', (destino) => {
  const openHttps = () => Promise.reject(new Error('asked'));
  expect(() => createQwenBridge({ openHttps }, destino)).toThrow('qwen_destino_inesperado');
});

test('nothing follows the end of a translated stream', () => {
  const sent: string[] = [];
  const translator = traductorSSE((event) => sent.push(event), 'qwen3.8-max', 5);
  translator.acaba(true);
  const { length } = sent;
  translator.trozo(TWO_CALLS[0]);
  translator.error('late');
  translator.acaba(true);
  expect([length, sent.length, translator.terminado()]).toEqual([3, 3, true]);
});

test('the CLI hears of a long thought that it is not shown', () => {
  const sent: string[] = [];
  const translator = traductorSSE((event) => sent.push(event), 'qwen3.8-max', 5);
  for (let piece = 0; piece < 120; piece++) translator.trozo({ choices: [{ delta: { reasoning_content: 'Hm.' } }] });
  expect(events(sent.join('')).map(({ type }) => type)).toEqual(['message_start', 'ping', 'ping']);
});
