import type { RequestListener } from 'node:http';
import { Server } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { pause, systemClock } from '../../../../base/clock.ts';
import { listenOnLoopback, sharedBridge } from './loopback.ts';

/** Node's own limit for a request, after milliseconds in place of minutes. */
vi.mock('node:http', async (load) => {
  const http = await load<typeof import('node:http')>();
  const limits = { requestTimeout: 30, connectionsCheckingInterval: 10 };
  const createServer = (...given: [object, RequestListener] | [RequestListener]) =>
    http.createServer({ ...limits, ...given.at(-2) }, given.at(-1) as RequestListener);
  return { ...http, createServer };
});

test('a bridge that cannot listen is made anew, and one that listens goes on after a failed connection', async () => {
  const listen = vi.spyOn(Server.prototype, 'listen').mockImplementationOnce(function (this: Server) {
    queueMicrotask(() => this.emit('error', new Error('no port')));
    return this;
  });
  onTestFinished(() => listen.mockRestore());
  const bridge = sharedBridge(() => listenOnLoopback('x', '', (_request, response) => response.end()));
  await expect(bridge().listo).rejects.toThrow('no port');
  const { listo, base, cierra } = bridge();
  await listo;
  onTestFinished(() => void cierra());
  const server = listen.mock.contexts[1] as Server;
  for (const failure of ['first', 'second']) server.emit('error', new Error(failure));
  expect((await fetch(base())).status).toBe(200);
});

test('an upload over a slow connection is not cut', async () => {
  const { listo, base, cierra } = listenOnLoopback('x', '', (request, response) => {
    request.resume().on('end', () => response.end('all of it'));
  });
  await listo;
  onTestFinished(() => void cierra());
  async function* slowly() {
    yield Buffer.from('one');
    await pause(systemClock, 200);
    yield Buffer.from('two');
  }
  const sent = { method: 'POST', body: slowly(), duplex: 'half' } as unknown as RequestInit;
  expect(await (await fetch(base(), sent)).text()).toBe('all of it');
});
