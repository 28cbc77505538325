// A long answer through each of the bridges on this computer, beside the same stream read without one.
import { once } from 'node:events';
import { request as httpRequest } from 'node:http';
import { Worker } from 'node:worker_threads';
import type { LoopbackBridge } from '../../src/agents/main/houses/bridges/loopback.ts';
import { createMinimaxBridge } from '../../src/agents/main/houses/bridges/minimax/index.ts';
import { createQwenBridge } from '../../src/agents/main/houses/bridges/qwen/index.ts';
import { MINIMAX_BASE, QWEN_DESTINO } from '../../src/agents/main/houses/compat/houses.ts';
import { systemClock } from '../../src/base/clock.ts';
import type { HttpsOpener } from '../../src/base/main/https.ts';
import { type Figure, median } from './figures.ts';

/**
 * Five events to a piece make 2,000 writes by the house in each answer.
 */
const EVENTS = 10_000;
const ROUNDS = 15;
/** Of one event on the network, as a house sends them. */
const TOGETHER = 5;

/**
 * Numbered words make the events differ from one another. Both formats below end an event with a
 * blank line, which is where the reader cuts the stream.
 */
const word = (at: number) => `palabra ${at} `;
const ofQwen = (at: number) =>
  `data: ${JSON.stringify({ id: 'c1', object: 'chat.completion.chunk', choices: [{ index: 0, delta: { content: word(at) } }] })}\n\n`;
/**
 * These events already have the form of Anthropic's stream, whereas those for Qwen are chat
 * completion chunks.
 */
const ofMinimax = (at: number) =>
  `event: content_block_delta\ndata: ${JSON.stringify({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: word(at) } })}\n\n`;

/** In a thread of its own, as the CLI is a program of its own: it parses each event. */
const READER = `
const { parentPort } = require('node:worker_threads');
const { request } = require('node:http');
parentPort.on('message', ({ url, body }) => {
  const began = performance.now();
  const headers = { 'x-api-key': 'a-key-of-this-house', 'content-type': 'application/json' };
  request(url, { method: 'POST', headers, agent: false }, (response) => {
    let rest = '';
    response.setEncoding('utf8').on('data', (text) => {
      const events = (rest + text).split('\\n\\n');
      rest = events.pop();
      for (const event of events) if (!event.includes('[DONE]')) JSON.parse(event.slice(event.indexOf('data: ') + 6));
    });
    response.on('end', () => parentPort.postMessage(performance.now() - began));
  }).end(body);
});`;

/**
 * Messages carry no id, so a reader must serve one call at a time: the next message is taken as
 * the answer. The time comes from the reader's own clock, from the request to the end of the
 * response.
 */
async function read(reader: Worker, url: string): Promise<number> {
  reader.postMessage({ url, body: JSON.stringify({ model: 'qwen3.8-max', stream: true, messages: [] }) });
  const [time] = await once(reader, 'message');
  return time;
}

/** A house's server, far away from everything else. */
const HOUSE = `
const { once } = require('node:events');
const { createServer } = require('node:http');
const { parentPort, workerData } = require('node:worker_threads');
const server = createServer(async (request, response) => {
  await once(request.resume(), 'end');
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  for (const piece of workerData) if (!response.write(piece)) await once(response, 'drain');
  response.end('data: [DONE]\\n\\n');
});
server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port));`;

/**
 * House and reader each have a thread, which leaves the bridge alone with the main one. Otherwise
 * their work would hold up the bridge and count as its own.
 */
async function measure(name: string, event: (at: number) => string, make: (openHttps: HttpsOpener) => LoopbackBridge) {
  // The pieces are joined before the clock starts: piece 3 holds events 15 to 19.
  const pieces = Array.from({ length: EVENTS / TOGETHER }, (_, piece) =>
    Array.from({ length: TOGETHER }, (_, at) => event(piece * TOGETHER + at)).join(''),
  );
  const house = new Worker(HOUSE, { eval: true, workerData: pieces });
  // The port arrives once the server is listening, so no request can come too early.
  const [port] = await once(house, 'message');
  // Whatever host the bridge asks for, it gets the local house over plain HTTP. The fields after
  // the spread win over those in `options`, and `agent: false` opens a new connection for each
  // request.
  const bridge = make(async ({ pathname }, options) =>
    httpRequest({ ...options, host: '127.0.0.1', port, path: pathname, agent: false }),
  );
  // The bridge must be ready before its address is used below.
  await bridge.listo;
  const reader = new Worker(READER, { eval: true });
  const [through, direct]: number[][] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    // Direct and bridged reads alternate, so that a slow spell of the computer touches both
    // medians.
    direct?.push(await read(reader, `http://127.0.0.1:${port}/`));
    through?.push(await read(reader, `${bridge.base()}/v1/messages`));
  }
  // The reader goes first, when no answer is under way. The workers have to be ended, since an
  // open server or message listener would keep them alive.
  await reader.terminate();
  await house.terminate();
  await bridge.cierra();
  const figure: Figure = {
    name: `${EVENTS} events through the ${name} bridge`,
    value: median(through ?? []),
    unit: 'ms',
    yardstick: { name: 'the same without it', value: median(direct ?? []) },
    aim: 1.5,
  };
  return figure;
}

/**
 * The awaits in the list run in order, so the first bridge and its threads are gone before the
 * second is measured.
 */
export const benchBridges = async (): Promise<Figure[]> => [
  await measure('Qwen', ofQwen, (openHttps) => createQwenBridge({ openHttps }, QWEN_DESTINO)),
  await measure('MiniMax', ofMinimax, (openHttps) =>
    createMinimaxBridge({ openHttps, clock: systemClock }, MINIMAX_BASE),
  ),
];
