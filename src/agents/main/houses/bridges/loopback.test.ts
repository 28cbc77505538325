import { Server } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { listenOnLoopback, sharedBridge } from './loopback.ts';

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
