import { loadCliPaths } from '../src/accounts/main/cli-paths.ts';
import type { RunProgress, RunResult } from '../src/agents/records.ts';
import { createContext } from '../src/app/main/context.ts';
import { menuPorts } from '../src/app/main.ts';
import { systemClock } from '../src/base/clock.ts';
import { type HttpsClient, httpsClient, isLoopback } from '../src/base/main/https.ts';
import { testContext } from './context.ts';
import { useRoot } from './profile.ts';
import type { AccountsService } from './standins/accounts.ts';
import type { World } from './world.ts';

export const HOUSES = ['claude', 'codex'] as const;

export type House = (typeof HOUSES)[number];

const MODELS = { claude: 'claude-opus-5', codex: 'gpt-5.5' };

export interface Job {
  reqId: string;
  prompt?: string;
  /** The account to lease while there is a service; the service's own choice without it. */
  account?: number;
  onProgress?(progress: RunProgress): void;
}

const https: HttpsClient = (request) =>
  isLoopback(new URL(request.url)) ? httpsClient(request) : Promise.reject(new Error('This world has no network.'));

/** Accounts and agents as the application wires them, on the real clock. With a service, that is switched on. */
export async function openAgentWork(world: World, service?: AccountsService) {
  if (service) world.env.QOR_MODELOS_LOCAL = service.origin;
  const { services, modes, profile, shell } = testContext({ world, services: { clock: systemClock, https } });
  const context = createContext(services, { modes, profile, rootPreset: {} }, shell, menuPorts);
  const { accounts, agents } = context;
  useRoot({ world });
  await loadCliPaths(context);
  if (service) accounts.settings.saveSubscriptionsState({ enabled: true, key: service.key, connectedAt: 1 });

  /** The road of a turn: a scope, a lease, a slot, the CLI. A failure of either house comes as `error`. */
  function run(house: House, { account = 0, prompt = 'Hola', ...job }: Job): Promise<RunResult> {
    const model = MODELS[house];
    return accounts.leases
      .inTurn(house, job.reqId, async () => {
        if (service) await accounts.policy.leaseForTurn(model, account);
        if (house === 'claude') return agents.claudePrompt({ ...job, prompt, model, cwd: world.root });
        return agents.codexExec({ ...job, prompt, model });
      })
      .catch((failure) => ({ ...failure, error: failure.message }));
  }

  return { context, accounts, agents, run };
}
