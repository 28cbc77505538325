// A packaged copy on a Mac brings itself up to date. Anywhere else nothing of this runs.
import { attemptAsync } from '../../base/answer.ts';
import { outputOf } from '../../base/main/output.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { createAutoApply } from './apply/auto-apply.ts';
import { createFailures } from './apply/failures.ts';
import { createLoopGuard } from './apply/loop-guard.ts';
import { createNotice } from './apply/notice.ts';
import { createStaged } from './apply/staged.ts';
import { createStartUp } from './apply/start-up.ts';
import { createBundles } from './check/bundles.ts';
import { createCheck } from './check/index.ts';
import type { RunTool, UpdateBase, UpdatePorts } from './parts.ts';
import { createSwap } from './swap/index.ts';
import { createLegacyName } from './swap/legacy-name.ts';
import { createUpdaterAgent } from './swap/updater-agent.ts';

export type { UpdatePorts } from './parts.ts';
export { mayLeaveAtOnce } from './places.ts';

export interface Updates {
  /**
   * Gives an earlier installation the name of today. True when another copy takes over: this process must end at once.
   */
  migrateLegacyBundleName(): Promise<boolean>;
  /**
   * Finishes a staged update, or arranges the checks. True when an update that an earlier run has staged is being
   * installed: this process is about to end.
   */
  setupAutoUpdate(): Promise<boolean>;
  /** Installs what is staged, as the last step of a quit. */
  installAtQuit(): Promise<void>;
}

const NOT_PACKAGED: Updates = {
  migrateLegacyBundleName: async () => false,
  setupAutoUpdate: async () => false,
  installAtQuit: async () => {},
};

export function createUpdates(context: MainContext, ports: UpdatePorts): Updates {
  const { services, modes } = context;
  if (!services.packaged || modes.PACKAGED_MAIN_SELFTEST) return NOT_PACKAGED;
  const runTool: RunTool = (program, args, timeoutMs) =>
    attemptAsync(() => {
      const child = ports.processes.spawnUntracked(program, args, { stdio: ['ignore', 'pipe', 'pipe'] });
      return outputOf(services.clock, child, { timeoutMs });
    });
  const base: UpdateBase = {
    context,
    ports,
    state: { _pendingUpdate: null, _updating: false, _swapStaged: false, _swapStagedAt: 0, _swapHelperPid: 0 },
    runTool,
  };
  const bundles = createBundles(base);
  const staged = createStaged(base, bundles);
  const notice = createNotice(base);
  const failures = createFailures(base, staged, notice);
  const swap = createSwap(base, bundles, failures);
  const guard = createLoopGuard(base, failures, swap);
  const autoApply = createAutoApply(base, swap, guard);
  const check = createCheck(base, bundles, failures, autoApply);
  const agent = createUpdaterAgent(base);
  const startUp = createStartUp(base, { bundles, staged, failures, notice, guard, swap, check, agent });
  return { ...createLegacyName(base, bundles), ...startUp };
}
