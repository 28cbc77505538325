import { createServer, request as httpRequest, type IncomingMessage, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';
import type { LoopbackBridge } from '../src/agents/main/houses/bridges/loopback.ts';
import type { HttpsOpener } from '../src/base/main/https.ts';

/** A server that stands in for every one outside, and the way to it. `asked` holds the addresses that were meant. */
export async function openUpstream(answer: RequestListener) {
  const server = createServer(answer);
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  const asked: string[] = [];
  const openHttps: HttpsOpener = async (address, options) => {
    asked.push(address.href);
    return httpRequest({ ...options, host: '127.0.0.1', port, path: address.pathname + address.search, agent: false });
  };
  return { openHttps, asked };
}

export async function textOf(message: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of message) chunks.push(chunk);
  return Buffer.concat(chunks).toString();
}

/** Asks a bridge as the CLI does. */
export async function askBridge(
  bridge: LoopbackBridge,
  path: string,
  { key = 'a-key-of-this-house', ...init }: RequestInit & { key?: string } = {},
) {
  await bridge.listo;
  const response = await fetch(bridge.base() + path, { ...init, headers: { 'x-api-key': key, ...init.headers } });
  return { status: response.status, headers: response.headers, text: await response.text() };
}
