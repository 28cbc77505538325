// Kimi, GLM, MiniMax and Qwen on the Claude CLI: their endpoint, their model, their key, and nobody else's.
import type { Services } from '../../../../base/main/services.ts';
import type { CompatHouses } from '../../claude/compat-houses.ts';
import type { ProcessPorts } from '../../processes/index.ts';
import { sharedBridge } from '../bridges/loopback.ts';
import { createMinimaxBridge } from '../bridges/minimax/index.ts';
import { createQwenBridge } from '../bridges/qwen/index.ts';
import { type BridgeAddresses, baseAnthropic, tokenCompat } from './endpoint.ts';
import { ajustesCompat, entornoCompat, entornoFinalCompat } from './environment.ts';
import { MINIMAX_BASE, QWEN_DESTINO } from './houses.ts';
import { casaCompat } from './models.ts';
import { conCandado, renovadorCompat } from './renewal.ts';

/**
 * Adds no member of its own: what either interface asks for has to be supplied by `createCompat`.
 */
export interface Compat extends CompatHouses, ProcessPorts {}

export function createCompat(services: Pick<Services, 'clock' | 'openHttps'>): Compat {
  const { clock } = services;
  const bridges = {
    minimax: sharedBridge(() => createMinimaxBridge(services, MINIMAX_BASE)),
    qwen: sharedBridge(() => createQwenBridge(services, QWEN_DESTINO)),
  };
  // Functions rather than texts, so that the address is read at each use: it is empty until the
  // bridge listens.
  const addresses: BridgeAddresses = { minimax: () => bridges.minimax().base(), qwen: () => bridges.qwen().base() };
  return {
    casaCompat,
    // Await this before `baseAnthropic`, which fails with `minimax_puente_no_listo` or
    // `qwen_puente_no_listo` while the address is empty. Kimi and GLM have no bridge and resolve
    // at once.
    async listoPuente({ provider }) {
      if (provider === 'minimax' || provider === 'qwen') await bridges[provider]().listo;
    },
    baseAnthropic: (provider, credential) => baseAnthropic(provider, credential, addresses),
    tokenCompat,
    // Gets the same `addresses` as `baseAnthropic`, because the final check demands that a bridged
    // house's `base` equals its bridge's current address.
    entornoCompat: (baseEnv, house, base) => entornoCompat(baseEnv, house, base, addresses),
    ajustesCompat,
    renovadorCompat: (options) => renovadorCompat(clock, options),
    conCandado: (adquiere, fn, ms) => conCandado(clock, adquiere, fn, ms),
    entornoFinalCompat: (env) => entornoFinalCompat(env, addresses),
  };
}
