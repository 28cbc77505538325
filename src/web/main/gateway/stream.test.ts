import { randomBytes } from 'node:crypto';
import { createServer, get, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MiB } from '../../../base/sizes.ts';
import { openStream } from './stream.ts';

test.each([true, false])(
  'a line that ends in the middle of a state takes nothing else (packed: %s)',
  async (isPacked) => {
    const server = createServer();
    onTestFinished(() => void server.close());
    const asked = new Promise<ServerResponse>((resolve) => server.on('request', (_, response) => resolve(response)));
    await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
    // Nobody reads at the other end.
    get({ port: (server.address() as AddressInfo).port, host: '127.0.0.1' }, () => {}).on('error', () => {});
    const response = await asked;
    const failed = vi.fn();
    response.on('error', failed);
    const stream = openStream(response, 'token', isPacked);
    stream.tell([Buffer.from(randomBytes(12 * MiB).toString('hex'))]);
    await expect.poll(() => response.writableLength, { interval: 1, timeout: 9000 }).toBeGreaterThan(0);
    stream.end();
    await expect.poll(() => response.closed).toBe(true);
    expect(failed).not.toHaveBeenCalled();
  },
);
