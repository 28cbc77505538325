import type { Services } from '../../../../../base/main/services.ts';
import { type LoopbackBridge, listenOnLoopback } from '../loopback.ts';

/** `destino` is the upstream base address. */
export function createQwenBridge(_services: Pick<Services, 'openHttps'>, destino: string): LoopbackBridge {
  return listenOnLoopback('qwen', destino, (_request, response) => response.writeHead(501).end());
}
