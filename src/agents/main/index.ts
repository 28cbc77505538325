// What leads from a request to a running CLI: the queue, the drivers and what they remember, put together once.
import type { Accounts } from '../../accounts/main/index.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { createBackground } from './background/index.ts';
import { type ClaudePorts, createClaudeChoice, createClaudeDriver } from './claude/index.ts';
import { type CodexDriver, type CodexDriverPorts, createCodexDriver } from './codex/index.ts';
import { createContinuation } from './continuation/index.ts';
import { createLatency } from './latency.ts';
import type { Processes } from './processes/index.ts';
import { waitUnlessStopped } from './running-turns.ts';
import { createMemoryPressure, createSlots, type SlotPorts } from './slots/index.ts';

export { createProcesses } from './processes/index.ts';

export interface AgentsPorts
  extends Pick<ClaudePorts, 'compat' | 'museNombre' | 'esperaActualizacion' | 'turnSetting'>,
    Pick<CodexDriverPorts, 'launcher' | 'macServer'>,
    Pick<SlotPorts, 'arranca'> {
  /** Made before the accounts, whose sign-ins start children too. */
  processes: Processes;
  accounts: Accounts;
  /** Whether the chat was deleted while this process ran. */
  isDead(convId: string): boolean;
}

export type Agents = ReturnType<typeof createAgents>;

/** Puts all of it together. Starts nothing and reads nothing. */
export function createAgents(context: MainContext, { accounts, ...ports }: AgentsPorts) {
  const { processes, compat, isDead, arranca } = ports;
  const { aseguraCredencialFresca } = accounts.leases;

  const latency = createLatency(context);
  const pressure = createMemoryPressure(context);
  const slots = createSlots(context, { pressure, latency, aseguraCredencialFresca, arranca });
  const choice = createClaudeChoice(context, processes);
  const continuation = createContinuation(context, { casaCompat: compat.casaCompat, isDead });
  const background = context.modes.ZUV_LOCAL ? createBackground(context, processes) : undefined;
  const driverPorts = { ...accounts, ...ports, slots, latency, choice, continuation, background };

  const codex = createCodexDriver(context, driverPorts);

  /** Its environment says who pays for a `claude` that its commands ask. */
  const codexExec: CodexDriver['codexExec'] = async (run) => {
    await waitUnlessStopped(run.reqId, accounts.signIn.commandPayer());
    return codex.codexExec(run);
  };

  function register(): void {
    latency.register();
    if (!background) return;
    context.registry.wrap(
      'chat:send',
      (send) => async (request) => background.cierre(await send(request), request.reqId),
    );
  }

  return {
    processes,
    latency,
    pressure,
    slots,
    choice,
    continuation,
    ...createClaudeDriver(context, driverPorts),
    codexExec,
    isBusy: () => Object.values(slots.counts()).some((count) => count > 0),
    register,
  };
}
