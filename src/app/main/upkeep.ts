// What every start does for the agents, their programs and the disk. No step waits, and none that fails stops the next.
import { codexHome, userCodexHome } from '../../accounts/main/cli-homes.ts';
import { turnsFolder } from '../../accounts/main/turn-scope.ts';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import * as skills from '../../skills/main/index.ts';
import * as workspaces from '../../workspaces/main/index.ts';
import { waits } from '../waits.ts';
import type { AppContext } from './context.ts';
import { stripFatalReport } from './crash-net.ts';

const tryAll = (steps: (() => unknown)[]) => steps.forEach((step) => void attemptAsync(step));

/**
 * Prepares the agents' programs, and tells the page how far that is. A page that loads later hears the last line again.
 */
async function warmRuntime(context: AppContext): Promise<void> {
  let last = '';
  function tell(line: string): void {
    last = line;
    context.sendToPage('codex:stage', line);
  }
  context.mainWin()?.on('load-finished', () => last && tell(last));
  await context.programs.upkeep.warmRuntime(tell);
}

/**
 * Answers what prepares skills and project links. Whoever asks first begins it: an agent that starts without them would
 * lack them for a whole turn.
 */
function preparation(context: AppContext, root: string): () => Promise<unknown> {
  let begun: Promise<unknown> | undefined;
  let allow = () => {};
  context.frame.linksAllowed = new Promise((resolve) => {
    allow = resolve;
  });

  async function begin(): Promise<void> {
    const hasSkills = skills.ensureGlobalSkills(context, root);
    // Not before: a workspace's own skills move only into a folder where Claude Code finds them.
    allow();
    await Promise.all([hasSkills, workspaces.linkProjectDir(context, root, true)]);
    await workspaces.projectsLinked(context);
  }

  return () => {
    begun ??= attemptAsync(begin);
    return within(context.services.clock, waits.agentsPrepared, begun, undefined);
  };
}

export function doUpkeep(context: AppContext, root: string, clisLocated: Promise<void>): void {
  const { modes, profile, stores, accounts, agents, programs, frame } = context;
  const { fs, clock, folders } = context.services;
  const { upkeep } = programs;
  frame.prepareAgents = preparation(context, root);

  // The page or its first turn may need these at any moment.
  tryAll([
    accounts.codexHome.writeCodexConfigModel,
    () => fs.rmSync(turnsFolder(profile), { recursive: true, force: true }),
    agents.continuation.codexThreads.carga,
    // On a local platform, the page's list of skills follows from this.
    () => modes.ZUV_LOCAL && frame.prepareAgents(),
    () => modes.ZUV_LOCAL || workspaces.recoverOrphanedData(context),
    stores.secrets.migrateCryptoStores,
  ]);

  const tidyDisk = () => workspaces.cicloDeHigiene(context, { agentsBusy: agents.isBusy });
  void context.pageLoaded
    .then(frame.prepareAgents)
    .then(() => attempt(() => workspaces.cleanupBrokenProjectLinks(context)));
  void Promise.all([context.pageLoaded, clisLocated]).then(() =>
    tryAll([
      () => stripFatalReport(context),
      agents.choice.esperaEleccionClaude,
      upkeep.autoUpdateCodex,
      upkeep.autoUpdateClaude,
      upkeep.autoUpdateGrok,
      accounts.codexHome.podaSesionesCodex,
      () => skills.seedBundledSkills(context, [userCodexHome(folders.home), codexHome(profile)]),
      () => clock.after(waits.hygiene, () => attemptAsync(tidyDisk)),
      () => warmRuntime(context),
    ]),
  );
}
