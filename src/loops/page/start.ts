import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import { beforeLeaving } from '../../shell/page/index.ts';
import { waits as turnWaits } from '../../turns/waits.ts';
import { showToast } from '../../ui/page/index.ts';
import { workspaceState } from '../../workspaces/page/index.ts';
import { listForAgents } from '../agent/lost.ts';
import { createLoopDirectives } from '../directives.ts';
import { createLoops } from '../index.ts';
import { scopeCalled } from '../targets.ts';
import { waits } from '../waits.ts';
import { loopPanel, restoreLoopChat, resumeLoopChat, startLoopChat, tell } from './chat/index.ts';
import { outside, type Ports } from './outside.ts';
import { loopPorts } from './ports.ts';
import { startLoopsView } from './view/index.ts';

const DAMAGED =
  '⚠ No he podido leer un archivo de bucles, está dañado — guardo una copia, y lo nuevo se guarda igual. Detalle en main-errors.log';
/** How long this notice stays. It comes only once, so it stays longer than other toasts. */
const DAMAGED_MS = 12_000;

/** Loops, as the features around them know them. */
export const loopView: Neighbours['loops'] = {
  list: () => outside.loops?.list.LOOPS ?? [],
  isRunning: () => loopView.list().some(({ _running }) => _running),
};

/**
 * What a reply may have done with loops. It is there from the first moment on: the table of directives is older than
 * the features.
 */
export const loopDirectives = createLoopDirectives({
  get list() {
    return listForAgents(outside.loops, tell);
  },
  scopeOf(host, workspace) {
    const reachesAll = host.mode === 'manager' || host.panel === loopPanel;
    return scopeCalled(workspaceState.WORKSPACES, reachesAll ? null : (host.folder() ?? ''), workspace);
  },
});

/** Comes after the turns. */
export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  startLoopChat(loopDirectives);
  outside.loops = createLoops(loopPorts());
  startLoopsView();
  context.clock.every(waits.tick, () => outside.loops.loopTick());
  context.clock.every(turnWaits.turnWatch, () => outside.loops.agents.look());
  beforeLeaving(() => outside.loops.list.flush());
  context.api.onLoopsDamaged(() => showToast(DAMAGED, DAMAGED_MS));
  // A start without the drive of the data root found no loops.
  context.api.onRootState(({ there }) => {
    if (there) void outside.loops.list.load();
  });
}

/** Switches all loops off, when the user stops everything from afar. Answers how many there are. */
export function stopLoops(): number {
  const { list } = outside.loops;
  for (const loop of list.LOOPS) list.switchLoop(loop, false);
  return list.LOOPS.length;
}

/** Loads the loops and their agent's chat, once the workspaces are known. */
export async function loadLoops(): Promise<void> {
  const { list, loopTick } = outside.loops;
  restoreLoopChat();
  await list.load();
  resumeLoopChat();
  loopTick();
}
