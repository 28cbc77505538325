/*
 * Wires accounts, agents and turns into one object and solves their circular needs by order and by
 * getters. What a part needs at once is passed by value and must be made above it; what is made
 * further down is passed as an arrow that looks it up when called. The two helpers at the end do
 * the same for the stores, which createContext makes before any of this exists. Moving a
 * declaration or turning an arrow into a plain value can therefore break the start.
 */
import { type Accounts, createAccounts } from '../../accounts/main/index.ts';
import { type CloudKeyMirror, createKeyMirror } from '../../accounts/main/key-mirror/index.ts';
import { createTrayIcon, type TrayIcon } from '../../accounts/main/tray/index.ts';
import { _barreraCli } from '../../agents/main/barriers.ts';
import type { CodexThreadEntry } from '../../agents/main/continuation/index.ts';
import { createCompat } from '../../agents/main/houses/compat/index.ts';
import { createGrok, createGrokDriver, type Grok } from '../../agents/main/houses/grok/index.ts';
import { createMuse, createMuseDriver, type Muse } from '../../agents/main/houses/muse/index.ts';
import { type Agents, createAgents, createProcesses } from '../../agents/main/index.ts';
import { createPrograms, type Programs } from '../../agents/main/programs/index.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { ChatThreads } from '../../conversations/main/ports.ts';
import { createOwnersMac, type OwnersMac } from '../../relay/main/mac/index.ts';
import { createCitations } from '../../relay/main/pages/index.ts';
import type { CompactionRecord } from '../../turns/main/compaction/index.ts';
import { createTurns, type Turns } from '../../turns/main/index.ts';
import { createAuthBroker } from '../../web/main/index.ts';
import type { TurnFolders } from '../../workspaces/main/ports.ts';
import type { Stores } from './stores.ts';

export interface AgentWork {
  accounts: Accounts;
  authBroker: ReturnType<typeof createAuthBroker>;
  agents: Agents;
  turns: Turns;
  programs: Programs;
  grok: Grok;
  muse: Muse;
  trayIcon: TrayIcon;
  keyMirror: CloudKeyMirror;
  ownersMac: OwnersMac;
}

/**
 * Makes accounts, agents and turns together, for they need each other: a sign-in starts a CLI, and a CLI runs on an
 * account and under a turn's instructions.
 */
export function createAgentWork(
  context: MainContext,
  { secrets, chats, vault, workspacePurge }: Stores,
  prepareAgents: () => Promise<unknown>,
): AgentWork {
  // Looks the chat up at each call, so one that is deleted later also counts as dead for the
  // agents and turns already made.
  const isDead = (convId: string) => chats.deadConvs.has(convId);
  const ownersMac = createOwnersMac(context.services);
  const { mac, macServer } = ownersMac;
  const compat = createCompat(context.services);
  const processes = createProcesses(context, compat);
  const authBroker = createAuthBroker(context.services, processes);
  const keyMirror = createKeyMirror(context);
  // One half of a loop: accounts takes trayIcon.usage by value, so the tray comes first and gets
  // accounts as a getter.
  const trayIcon = createTrayIcon(context, () => accounts);
  const muse = createMuse(context, { processes, accounts: () => accounts });
  const grok = createGrok(context, {
    processes,
    macServer,
    accounts: () => accounts,
    // programs is declared below. Until that line has run, calling this arrow throws a
    // ReferenceError, so createGrok must only keep it, not call it.
    noteModels: (models) => programs.vigilaIdsNuevos('grok', models),
  });
  const programs = createPrograms(context, {
    processes,
    choice: () => agents.choice,
    updateGrok: () => grok.grokProvider().update(),
  });
  // Within clis, spawn and segadoInmediato follow the spread, so those of processes win over
  // anything of the same name in programs.
  const accounts: Accounts = createAccounts(context, {
    secrets,
    clis: {
      ...programs,
      spawn: processes.spawn,
      segadoInmediato: processes.segadoInmediato,
      hasBarrier: (house) => _barreraCli.has(house),
    },
    grok: grok.account,
    web: authBroker,
    installers: { grok: grok.installer, meta: muse.installer },
    mirror: keyMirror,
    tray: trayIcon.usage,
  });
  const agents: Agents = createAgents(context, {
    processes,
    accounts,
    isDead,
    // Both waits begin together, and a rejection of either rejects the whole. prepareAgents is
    // called for each wait, so it has to bear repeated calls.
    async esperaActualizacion(house) {
      await Promise.all([prepareAgents(), programs.esperaActualizacion(house)]);
    },
    launcher: programs.launcher,
    compat,
    museNombre: muse.museNombre,
    macServer,
    // turns takes agents by value, so agents can reach turns only through arrows like this one and
    // the next.
    turnSetting: (run) => turns.setting.turnSetting(run),
    arranca: (reqId) => turns.reloj.arranca(reqId),
  });
  // The common part of what the Grok and Muse drivers get. The spread copies the members of agents
  // as they are now, so one replaced later would not reach the drivers; programs, by contrast,
  // reads agents.choice at each call.
  const houses = { ...agents, effort: accounts.effort, macServer };
  // Comes last because it takes accounts, agents, grok and muse by value.
  const turns: Turns = createTurns(context, {
    accounts,
    agents,
    vault,
    isDead,
    wsPurgadaContiene: workspacePurge.wsPurgadaContiene,
    messagesSince: chats.messagesSince,
    grok: createGrokDriver(context, { ...houses, grok, macApunta: mac.macApunta }),
    muse: createMuseDriver(context, { ...houses, muse }),
    forgetGrokProvider: grok.forgetGrokProvider,
    compat,
    museNombre: muse.museNombre,
    citations: createCitations(context),
    mac,
  });
  return { accounts, authBroker, agents, turns, programs, grok, muse, trayIcon, keyMirror, ownersMac };
}

/** What a deleted chat takes along: its Codex thread and its summary. The stores are made first, hence the getter. */
export function chatMemoryOf(
  work: () => AgentWork,
): ChatThreads<{ thread?: CodexThreadEntry; summary?: CompactionRecord }> {
  return {
    // Ends the turns of deleted chats before it removes the two memories, and hands both back so
    // that put can restore them.
    take(convId) {
      const { agents, turns } = work();
      turns.endDeleted();
      return { thread: agents.continuation.codexThreads.take(convId), summary: turns.compaction.take(convId) };
    },
    // The counterpart of take: a chat that had no thread or no summary gets no empty entry.
    put(convId, { thread, summary }) {
      if (thread) work().agents.continuation.codexThreads.put(convId, thread);
      if (summary) work().turns.compaction.put(convId, summary);
    },
  };
}

/**
 * Each method calls work anew, because the stores receive this object before the agent work is
 * there. None of them may be called while the stores are still being made.
 */
export function turnFoldersOf(work: () => AgentWork): TurnFolders {
  return {
    folders: () => work().turns.turnFolders.folders(),
    isLive: (reqId) => work().turns.turnFolders.isLive(reqId),
    abort: (reqId, reason) => work().turns.turnFolders.abort(reqId, reason),
  };
}
