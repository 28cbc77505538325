import type { MainContext } from '../../bridge/main/context.ts';
import { registerKeptStates } from './kept-states.ts';
import { finishUiMove } from './moves.ts';
import { watchRoot } from './presence.ts';
import { countUses } from './put-back.ts';
import { dataRoot, type RootPorts } from './root.ts';

export { assignZuvRoot, canHoldData, getZuvRoot } from './adopt.ts';
export { adoptChosen } from './choice.ts';
export { registerExport } from './export/index.ts';
export { primeraVez } from './first-run/index.ts';
export { registerFolders } from './folders.ts';
export { cicloDeHigiene, desinstalaServicioFinder } from './hygiene/index.ts';
export { createKnown, type Known, registerKnown } from './known/index.ts';
export { recoverOrphanedData } from './legacy.ts';
export { cleanupBrokenProjectLinks, linkProjectDir, projectsLinked, registerProjectLinks } from './links/index.ts';
export { projectsFolder } from './links/names.ts';
export { isOwn, mayReadInstructions } from './links/own.ts';
export { clearConvMove, noteRootMoved, rebaseText } from './moves.ts';
export { folderIsThere, isWithinReach, rootIsThere } from './presence.ts';
export { createWorkspacePurge } from './purge/index.ts';
export { type RootPreset, resolveDataRoot } from './resolve.ts';
export { dataRoot, type RootPorts, zuvPaths } from './root.ts';

export function register(context: MainContext, ports: RootPorts): void {
  const { registry } = context;
  const describeRoot = () => ({
    root: dataRoot.zuvRootPath,
    skills: dataRoot.zuvSkillsDir,
    movedFrom: dataRoot.zuvRootMovedFrom,
    exportedAt: dataRoot.exportedAt,
  });
  registry.handle('zuv:root', describeRoot);
  registry.handleSync('zuv:root-sync', () => {
    const { rootId: id, wasPutBack } = dataRoot;
    dataRoot.wasPutBack = false;
    const deleted = dataRoot.deletedAtStart.splice(0);
    return { ...describeRoot(), id, isKnown: context.known.isRootKnown(), deleted, wasPutBack };
  });
  registry.handleSync('zuv:root-rebased', () => finishUiMove(context, ports));
  registerKeptStates(context);
  watchRoot(context);
  countUses(context);
}
