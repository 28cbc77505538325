import { type Accounts, createAccounts } from '../../accounts/main/index.ts';
import { _barreraCli } from '../../agents/main/barriers.ts';
import type { CodexThreadEntry } from '../../agents/main/continuation/index.ts';
import { type Agents, createAgents, createProcesses } from '../../agents/main/index.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { ChatThreads } from '../../conversations/main/ports.ts';
import type { CompactionRecord } from '../../turns/main/compaction/index.ts';
import { createTurns, type Turns } from '../../turns/main/index.ts';
import type { TurnFolders } from '../../workspaces/main/ports.ts';
import { later } from '../later.ts';
import type { Stores } from './stores.ts';

export interface AgentWork {
  accounts: Accounts;
  agents: Agents;
  turns: Turns;
  cliUpkeep: ReturnType<typeof later.cliUpkeep>;
}

/** They need each other: a sign-in starts a CLI, and a CLI runs on an account and under a turn's instructions. */
export function createAgentWork(context: MainContext, { secrets, chats, vault, workspacePurge }: Stores): AgentWork {
  const isDead = (convId: string) => chats.deadConvs.has(convId);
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
    isDead,
    esperaActualizacion: cliUpkeep.esperaActualizacion,
    launcher: later.codexLauncher,
    compat: later.compat,
    museNombre: later.museNombre,
    macServer: later.macServer,
    turnSetting: (run) => turns.setting.turnSetting(run),
    arranca: (reqId) => turns.reloj.arranca(reqId),
  });
  const turns: Turns = createTurns(context, {
    accounts,
    agents,
    vault,
    isDead,
    wsPurgadaContiene: workspacePurge.wsPurgadaContiene,
    messagesSince: chats.messagesSince,
    ...later.houses,
    compat: later.compat,
    museNombre: later.museNombre,
    citations: later.citations,
    mac: later.mac,
  });
  return { accounts, agents, turns, cliUpkeep };
}

/** What a deleted chat takes along: its Codex thread and its summary. The stores are made first, hence the getter. */
export function chatMemoryOf(
  work: () => AgentWork,
): ChatThreads<{ thread?: CodexThreadEntry; summary?: CompactionRecord }> {
  return {
    take(convId) {
      const { agents, turns } = work();
      turns.endDeleted();
      return { thread: agents.continuation.codexThreads.take(convId), summary: turns.compaction.take(convId) };
    },
    put(convId, { thread, summary }) {
      if (thread) work().agents.continuation.codexThreads.put(convId, thread);
      if (summary) work().turns.compaction.put(convId, summary);
    },
  };
}

export function turnFoldersOf(work: () => AgentWork): TurnFolders {
  return {
    folders: () => work().turns.turnFolders.folders(),
    isLive: (reqId) => work().turns.turnFolders.isLive(reqId),
    abort: (reqId, reason) => work().turns.turnFolders.abort(reqId, reason),
  };
}
