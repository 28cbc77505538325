// From `chat:send` to an answer: entry → attempts → router → a road, put together once.
import { accountsPageOf } from '../../accounts/failures/wording.ts';
import type { Accounts } from '../../accounts/main/index.ts';
import type { Agents } from '../../agents/main/index.ts';
import { dormidoTotal } from '../../agents/main/sleep.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { CredentialVault } from '../../vault/main/index.ts';
import { consultScriptOf, type InstructionTexts, instructionTexts } from '../instructions/index.ts';
import { crearRelojDeTurnos } from '../worked-time.ts';
import { createApprovals } from './approvals.ts';
import { createAttempts } from './attempts/index.ts';
import { type CompactionPorts, createCompaction } from './compaction/index.ts';
import { createDirectRoad, type DirectPorts } from './direct/index.ts';
import { createEntry, type EntryPorts } from './entry/index.ts';
import { createHouses, type HousesPorts } from './houses/index.ts';
import { type CliRoadPorts, createCliRoad } from './prompt/index.ts';
import { createRouter, type RouterPorts } from './router.ts';
import { createSetting } from './setting.ts';
import { createSubtasks } from './subtasks.ts';
import { createTwoModels } from './two-models/index.ts';

/**
 * The types are picked from the stages that use them, so a changed need of a stage shows up here
 * as a type error at the caller.
 */
export interface TurnsPorts
  extends Pick<EntryPorts, 'wsPurgadaContiene' | 'mac' | 'messagesSince' | 'forgetGrokProvider'>,
    Pick<HousesPorts, 'compat' | 'grok' | 'muse'>,
    Pick<CliRoadPorts, 'museNombre'>,
    Pick<CompactionPorts, 'isDead'> {
  accounts: Accounts;
  agents: Agents;
  vault: CredentialVault;
  /**
   * One object serves both the router and the direct road, so it must satisfy the two types at
   * once.
   */
  citations: RouterPorts['citations'] & DirectPorts['citations'];
}

export type Turns = ReturnType<typeof createTurns>;

function textsOf({ modes, services: { folders, packaged, endpoints, platform } }: MainContext): () => InstructionTexts {
  let texts: InstructionTexts | undefined;
  return () => {
    // Built at the first call and kept for later ones. If building throws, nothing is kept and the
    // next call tries again.
    texts ??= instructionTexts({
      modes,
      isMac: platform === 'darwin',
      consultScript: consultScriptOf(folders.application, packaged),
      website: endpoints.website,
      accountsPage: accountsPageOf(endpoints.accountsService),
    });
    return texts;
  };
}

/** Puts the stages of a turn together. Starts nothing and reads nothing. */
export function createTurns(context: MainContext, { accounts, agents, ...ports }: TurnsPorts) {
  const { clock } = context.services;
  const texts = textsOf(context);
  const setting = createSetting(context, texts);
  const reloj = crearRelojDeTurnos({ ahora: clock.now, dormidoTotal: () => dormidoTotal(clock.now()) });
  // The members of accounts and agents are laid out flat. On an equal name the later spread wins,
  // and texts and setting, which come last, replace any given from outside.
  const shared = { ...accounts, ...agents, ...ports, texts, setting };

  // The order from here on follows the needs: compaction takes the subtasks, the CLI road takes
  // both, the router takes the two roads, the attempts take the router's runTurn, and the entry
  // takes the attempts.
  const approvals = createApprovals(context);
  const subtasks = createSubtasks(context, shared);
  const compaction = createCompaction(context, { ...shared, subtasks });
  // Made once and given to both the CLI road and the attempts. A second createHouses would hold
  // Codex chains of its own, apart from these.
  const roads = { twoModels: createTwoModels(shared), houses: createHouses(context, shared) };
  const { runTurnCli } = createCliRoad(context, { ...shared, ...roads, subtasks, compaction });
  const { runTurnAnthropic } = createDirectRoad(context, { ...shared, approveRun: approvals.approveRun });
  // The router gets only the function that starts the clock, while the entry gets the whole clock;
  // both must come from the same one.
  const { runTurn } = createRouter({ ...shared, runTurnCli, runTurnAnthropic, arranca: reloj.arranca });
  const { cuerpoDelTurno } = createAttempts(context, { ...shared, ...roads, runTurn });
  const entry = createEntry(context, { ...shared, cuerpoDelTurno, reloj });

  return {
    texts,
    setting,
    reloj,
    compaction,
    turnFolders: entry.turnFolders,
    endDeleted: entry.endDeleted,
    // Left to the caller, so that putting the stages together has no effect by itself.
    register(): void {
      for (const part of [approvals, subtasks, entry]) part.register();
    },
  };
}
