import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MiB } from '../sizes.ts';
import { httpsClient } from './https.ts';

const LIMITS = { timeoutMs: 60_000, maxBytes: 100 };

async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/secret-token`;
}

test.each(['POST', 'DELETE'])('carries a %s with its body and answers any status', async (method) => {
  const url = await serve(async (request, response) => {
    response.writeHead(418).end(`${request.method} ${request.headers.authorization} ${await text(request)}`);
  });
  const answer = await httpsClient({ ...LIMITS, url, method, headers: { Authorization: 'key' }, body: 'año' });
  expect([answer.status, answer.body.toString()]).toEqual([418, `${method} key año`]);
});

test('hands a redirect back instead of following it, with a body of exactly the cap', async () => {
  const url = await serve((_request, response) => response.writeHead(302, { Location: '/' }).end('x'.repeat(100)));
  expect(await httpsClient({ ...LIMITS, url })).toMatchObject({ status: 302, headers: { location: '/' } });
});

test.each<[string, RequestListener, number, RegExp]>([
  ['one byte too many', (_request, response) => response.end('x'.repeat(101)), 60_000, /over 100 bytes$/],
  ['no answer', () => {}, 30, /^Request to [\d.:]+ timed out$/],
  ['a body that never ends', (_request, response) => response.write('x'), 30, /timed out$/],
  ['a cut body', (_request, response) => response.write('x', () => response.destroy()), 60_000, /aborted|reset/i],
])('rejects %s', async (_name, listener, timeoutMs, message) => {
  await expect(httpsClient({ ...LIMITS, url: await serve(listener), timeoutMs })).rejects.toThrow(message);
});

test('an abort ends the connection, and an aborted signal opens none', async () => {
  const stop = new AbortController();
  const closed = vi.fn();
  const url = await serve((_request, response) => {
    response.on('close', closed);
    stop.abort();
  });
  for (const _attempt of ['running', 'already aborted']) {
    await expect(httpsClient({ ...LIMITS, url, signal: stop.signal })).rejects.toMatchObject({ name: 'AbortError' });
  }
  await expect.poll(() => closed).toHaveBeenCalledOnce();
});

test('whoever is refused hears nothing, also at the end of a connection that an earlier exchange left open', async () => {
  const heard = vi.fn();
  const url = await serve((request, response) => response.end(heard(request.socket.remotePort)));
  const examine = vi.fn(async (_connection: Socket) => {});
  await httpsClient({ ...LIMITS, url, examine });
  examine.mockRejectedValue(new Error('a stranger'));
  await expect(httpsClient({ ...LIMITS, url, examine })).rejects.toThrow('a stranger');
  const [first, second] = examine.mock.calls.map(([connection]) => connection);
  expect([first === second, heard.mock.calls.length]).toEqual([true, 1]);
});

test('an answer that comes before the body was sent ends the upload', async () => {
  const closed = vi.fn();
  const url = await serve((request, response) => {
    response.writeHead(413, { 'Content-Length': 0 }).flushHeaders();
    request.socket.on('close', () => closed(request.socket.bytesRead));
    answered.then(() => request.resume());
  });
  const body = new Uint8Array(64 * MiB);
  const answered = httpsClient({ ...LIMITS, url, method: 'POST', body });
  expect((await answered).status).toBe(413);
  await vi.waitUntil(() => closed.mock.calls.length, 10_000);
  expect(closed.mock.lastCall?.[0]).toBeLessThan(body.length);
});

test('speaks TLS to an https address', async () => {
  const url = (await serve((_request, response) => response.end())).replace('http:', 'https:');
  await expect(httpsClient({ ...LIMITS, url })).rejects.toMatchObject({ code: 'EPROTO' });
});

test.each(['http://a.invalid/', 'http://127.0.0.1.invalid/', 'http://localhost@a.invalid/', 'file:///etc/hosts'])(
  'refuses %s',
  async (url) => {
    await expect(httpsClient({ ...LIMITS, url })).rejects.toThrow('only HTTPS may leave this computer');
  },
);
