// What the page asks and is told of the data root.
import type { MainContext } from '../../bridge/main/context.ts';
import { registerKeptStates } from './kept-states.ts';
import { finishUiMove } from './moves.ts';
import { watchRoot } from './presence.ts';
import { countUses } from './put-back.ts';
import { dataRoot, type RootPorts } from './root.ts';

export function registerRoot(context: MainContext, ports: RootPorts): void {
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
