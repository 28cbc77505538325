// Kimi, GLM, MiniMax and Qwen on the Claude CLI: their endpoint, their model, their key, and nobody else's.
import { houseName } from '../../../../accounts/houses.ts';
import { providerForModel } from '../../../../accounts/providers.ts';
import type { Environment, Services } from '../../../../base/main/services.ts';
import type { CompatHouses } from '../../claude/compat-houses.ts';
import type { ProcessPorts } from '../../processes/index.ts';

export interface Compat extends CompatHouses, ProcessPorts {}

function notYet(): never {
  throw new Error('casa_compat_desconocida');
}

export function createCompat(_services: Pick<Services, 'clock' | 'openHttps'>): Compat {
  return {
    casaCompat(model) {
      const provider = providerForModel(model);
      if (provider !== 'kimi' && provider !== 'glm' && provider !== 'qwen' && provider !== 'minimax') return null;
      return { provider, id: model.slice(provider.length + 1), name: houseName(provider), maker: '', effort: false };
    },
    listoPuente: async () => notYet(),
    baseAnthropic: notYet,
    tokenCompat: notYet,
    entornoCompat: notYet,
    ajustesCompat: notYet,
    renovadorCompat: notYet,
    conCandado: notYet,
    entornoFinalCompat: (_env: Environment) => notYet(),
  };
}
