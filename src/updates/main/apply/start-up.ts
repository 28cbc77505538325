// What a start does for updates: it finishes what an earlier run has staged, or arranges the checks.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import { recordOf, textOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { removeTreeAsync } from '../../../base/main/tree.ts';
import { semverGt } from '../../versions.ts';
import { waits } from '../../waits.ts';
import type { Bundles, Failures, Swap, UpdateBase, UpdateCheck } from '../parts.ts';
import { stagedNote, stageFolder } from '../places.ts';
import type { createUpdaterAgent } from '../swap/updater-agent.ts';
import { leave } from './auto-apply.ts';
import { APPLY_FAILS_LOUD } from './failures.ts';
import type { LoopGuard } from './loop-guard.ts';
import type { Notice } from './notice.ts';
import { MARKER_MAX, type Staged } from './staged.ts';

interface StartUpParts {
  bundles: Bundles;
  staged: Staged;
  failures: Failures;
  notice: Notice;
  guard: LoopGuard;
  swap: Swap;
  check: UpdateCheck;
  agent: ReturnType<typeof createUpdaterAgent>;
}

export function createStartUp(base: UpdateBase, parts: StartUpParts) {
  const { context, state } = base;
  const { services, profile } = context;
  const { fs, clock, version: running } = services;
  const { bundles, staged, failures, notice, guard, swap, check, agent } = parts;
  const { noteApplyFailure } = failures;
  const note = stagedNote(profile);
  const isNewer = (version: string) => semverGt(version, running);
  const removeNote = () => attempt(() => fs.rmSync(note, { force: true }));

  /** Clears the stage folder. A copy that runs now, or an older one, would only take room. */
  const clearLanded = () => attemptAsync(() => removeTreeAsync(fs, stageFolder(profile)));

  /**
   * Tells of a bundle that waits. No installation was tried, so only one that has waited for a whole day is worth a
   * word.
   */
  async function tellWaiting(version: string): Promise<void> {
    if (!staged.stagedIsStale(waits.stale, version) || !(await staged.stagedBundleUsable(version))) return;
    notice.warnUpdateStuck({ version, n: 0, since: staged.stagedFirstSeen(version), lacksRoom: false });
  }

  /** Finishes what an earlier run has staged. True when the swap script waits for the end of this process. */
  async function rematarActualizacionPendiente(): Promise<boolean> {
    const noted = recordOf(readJsonBounded(fs, note, MARKER_MAX));
    const [version, newApp] = [textOf(noted.version), textOf(noted.newApp)];
    const inStage = isNewer(version) ? version : await staged.stagedBundleVersion();
    const pending = isNewer(inStage) ? inStage : '';
    if (!pending) {
      removeNote();
      void clearLanded();
      return false;
    }
    if (!version || !newApp) {
      removeNote();
      void tellWaiting(pending);
      return false;
    }
    const failed = failures.applyFailRecord();
    if (failed?.version === pending && failed.n >= APPLY_FAILS_LOUD) return false;
    if (!guard.autoApplyLoopSafe(pending)) return false;
    const cur = bundles.appBundlePath();
    if (!cur) {
      noteApplyFailure(pending);
      return false;
    }
    if (!isNewer(version)) {
      noteApplyFailure(pending);
      removeNote();
      return false;
    }
    if (!bundles.bundleWritable(cur)) {
      noteApplyFailure(version);
      return false;
    }
    state._pendingUpdate = { newApp, cur, version };
    // A bundle that was damaged is better fetched again.
    if (!(await swap.proveUpdate())) removeNote();
    else if (await guard.stageOnce(version, async () => true)) return true;
    state._pendingUpdate = null;
    return false;
  }

  return {
    async setupAutoUpdate(): Promise<boolean> {
      const placed = agent.ensureUpdaterAgent();
      await failures.clearApplyFailuresIfLanded();
      const isLeaving = await attemptAsync(rematarActualizacionPendiente);
      if (isLeaving) {
        await placed;
        leave(base);
        return true;
      }
      void failures.checkStrandedUpdate();
      clock.after(waits.firstCheck, () => check.checkWhenCalm());
      clock.every(waits.checks, () => check.checkWhenCalm({ isPeriodic: true }));
      return false;
    },
    async installAtQuit(): Promise<void> {
      if (!state._pendingUpdate || state._swapStaged) return;
      await within(clock, waits.stagingAtQuit, swap.stageUpdateSwap(false), false);
    },
  };
}
