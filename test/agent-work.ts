import { loadCliPaths } from '../src/accounts/main/cli-paths.ts';
import type { RunProgress, RunResult } from '../src/agents/records.ts';
import { createContext } from '../src/app/main/context.ts';
import { menuPorts } from '../src/app/main.ts';
import { systemClock } from '../src/base/clock.ts';
import { type HttpsClient, httpsClient, isLoopback } from '../src/base/main/https.ts';
import type { TurnAnswer } from '../src/turns/records.ts';
import type { TurnChannels } from './chat.ts';
import { testContext } from './context.ts';
import { useRoot } from './profile.ts';
import type { AccountsService } from './standins/accounts.ts';
import type { World } from './world.ts';

export const HOUSES = ['claude', 'codex'] as const;

export type House = (typeof HOUSES)[number];

export const MODELS = { claude: 'claude-opus-5', codex: 'gpt-5.5' };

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
  const { services, modes, profile, shell, window } = testContext({ world, services: { clock: systemClock, https } });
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

  return { context, window, accounts, agents, run };
}

/** The same with the turn engine on top, asked through its channels as the page asks it. */
export async function openTurns(world: World, service?: AccountsService) {
  const work = await openAgentWork(world, service);
  const { context, window, accounts } = work;
  const { receiver } = context.registry;
  context.frame.mainWin = window;
  context.turns.register();
  context.stores.chats.register();
  if (!service) accounts.signIn.saveSession({ type: 'cli' });

  const message = (channel: string, args: unknown[]) => ({
    channel,
    args,
    sender: { window, mainFrame: true, url: window.url },
  });
  const invoke = async (channel: string, ...args: unknown[]) => receiver.invoke(message(channel, args));
  const channels: TurnChannels = {
    send: (request) => invoke('chat:send', request) as Promise<TurnAnswer>,
    replyStored: (receipt) => invoke('chat:reply-stored', receipt),
  };
  return {
    ...work,
    channels,
    invoke,
    abort: (reqId: string, reason?: string) => receiver.send(message('chat:abort', [reqId, reason])),
  };
}
