import type { MainContext } from '../../bridge/main/context.ts';
import { type ExportChats, registerExport } from './export/index.ts';
import { registerFolders } from './folders.ts';
import { type Known, type KnownPorts, registerKnown } from './known/index.ts';
import { registerProjectLinks } from './links/index.ts';
import type { LinkPorts } from './ports.ts';
import type { WorkspacePurge } from './purge/index.ts';
import type { RootPorts } from './root.ts';
import { registerRoot } from './root-channels.ts';

export { assignZuvRoot, canHoldData, getZuvRoot } from './adopt.ts';
export { adoptChosen } from './choice.ts';
export { primeraVez } from './first-run/index.ts';
export { cicloDeHigiene, desinstalaServicioFinder } from './hygiene/index.ts';
export { createKnown, type Known } from './known/index.ts';
export { recoverOrphanedData } from './legacy.ts';
export { cleanupBrokenProjectLinks, linkProjectDir, projectsLinked } from './links/index.ts';
export { projectsFolder } from './links/names.ts';
export { isOwn, mayReadInstructions } from './links/own.ts';
export { clearConvMove, noteRootMoved, rebaseText } from './moves.ts';
export { folderIsThere, isWithinReach, rootIsThere } from './presence.ts';
export { createWorkspacePurge } from './purge/index.ts';
export { type RootPreset, resolveDataRoot } from './resolve.ts';
export { dataRoot, type RootPorts, zuvPaths } from './root.ts';

export interface WorkspacePorts extends RootPorts, KnownPorts, LinkPorts {}

interface WorkspaceStores {
  chats: ExportChats;
  workspacePurge: WorkspacePurge;
}

export function register(
  context: MainContext & { known: Known; stores: WorkspaceStores },
  ports: WorkspacePorts,
): void {
  const { known, stores } = context;
  registerRoot(context, ports);
  registerExport(context, stores.chats, ports);
  registerFolders(context);
  registerKnown(context, known, ports);
  registerProjectLinks(context, ports);
  stores.workspacePurge.register();
}
