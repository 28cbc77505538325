import type { Services } from '../../../../../base/main/services.ts';
import { type LoopbackBridge, listenOnLoopback } from '../loopback.ts';

/** `destino` is the upstream base address. */
export function createMinimaxBridge(_services: Pick<Services, 'openHttps' | 'clock'>, destino: string): LoopbackBridge {
  return listenOnLoopback('minimax', destino, (_request, response) => response.writeHead(501).end());
}
