import { type Accounts, createAccounts } from '../../accounts/main/index.ts';
import { _barreraCli } from '../../agents/main/barriers.ts';
import { type Agents, createAgents, createProcesses } from '../../agents/main/index.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { later } from '../later.ts';
import type { Stores } from './stores.ts';

export interface AgentWork {
  accounts: Accounts;
  agents: Agents;
  cliUpkeep: ReturnType<typeof later.cliUpkeep>;
}

/** Each needs the other: a sign-in starts a CLI, and a CLI runs on an account. */
export function createAgentWork(context: MainContext, { secrets, chats }: Stores): AgentWork {
  const processes = createProcesses(context, later.compatEnvironment);
  const cliUpkeep = later.cliUpkeep(context);
  const accounts = createAccounts(context, {
    secrets,
    clis: {
      ...cliUpkeep,
      spawn: processes.spawn,
      segadoInmediato: processes.segadoInmediato,
      hasBarrier: (house) => _barreraCli.has(house),
    },
    grok: later.grok,
    installers: later.installers,
    mirror: later.keyMirror,
    tray: later.trayUsage,
  });
  const agents = createAgents(context, {
    processes,
    accounts,
    isDead: (convId) => chats.deadConvs.has(convId),
    esperaActualizacion: cliUpkeep.esperaActualizacion,
    launcher: later.codexLauncher,
    compat: later.compat,
    museNombre: later.museNombre,
    macServer: later.macServer,
    turnSetting: later.turnSetting(context),
    arranca: later.arranca,
  });
  return { accounts, agents, cliUpkeep };
}
