// Which account can serve a model now: what turns have learnt, what a probe reads, and what the service lists.
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ModelId, Provider } from '../../records.ts';
import type { Leases } from '../service/index.ts';
import { credencialDeProveedor, olvidaCredencial } from '../turn-scope.ts';
import { type AccountMemory, createAccountMemory } from './account-memory.ts';
import { type Availability, type AvailabilityPorts, createAvailability } from './availability.ts';
import { createProbe, type Probe, type ProbePorts } from './probe.ts';

export type { AccountId } from './account-memory.ts';
export { cuantasDe, type ListingReading } from './availability.ts';

export interface Quota extends AccountMemory, Availability, Probe {
  /**
   * The account of the credential that is held; 0 for none. Call it under the provider's lock: when that account is
   * known to lack the model, it drops the credential and throws Codex's own refusal, with `cuentaServida` set.
   */
  cuentaServidaUtil(provider: Provider, model: ModelId): number;
}

export type QuotaPorts = AvailabilityPorts & ProbePorts & { leases: Pick<Leases, 'clearSubscriptionCredentialFiles'> };

export function createQuota(context: MainContext, ports: QuotaPorts): Quota {
  const memory = createAccountMemory(context.services.clock);

  return {
    ...memory,
    ...createAvailability(context, ports),
    ...createProbe(context, ports),

    cuentaServidaUtil(provider, model) {
      const account = Number(credencialDeProveedor(provider)?.account_id) || 0;
      if (memory.modeloEnCuenta(provider, model, account) !== false) return account;
      ports.leases.clearSubscriptionCredentialFiles(provider);
      olvidaCredencial(provider);
      const message = `ChatGPT error: The '${model}' model is not supported when using Codex with a ChatGPT account. (K55: el panel dio la cuenta ${account}, que consta sin este modelo)`;
      throw Object.assign(new Error(message), { safeToReplay: true, hadAction: false, cuentaServida: account });
    },
  };
}
