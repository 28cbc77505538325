// An application cannot replace itself while it runs. A script does, once this process has ended.
import type { SpawnOptions } from 'node:child_process';
import { dirname, join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { changeMarkOf, statusOf } from '../../../base/main/status.ts';
import { changeMarkOfTree } from '../../../base/main/tree.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import { KiB } from '../../../base/sizes.ts';
import { semverGt } from '../../versions.ts';
import { waits } from '../../waits.ts';
import { BUNDLE_NAME, type Bundles, type Failures, type PendingUpdate, type Swap, type UpdateBase } from '../parts.ts';
import { isKnownBundle } from '../places.ts';
import { readShipped, swapScriptBody } from './script.ts';

const SCRIPT = 'zuv-apply-update.sh';

export function createSwap({ context, ports, state, runTool }: UpdateBase, bundles: Bundles, failures: Failures): Swap {
  const { services } = context;
  const { clock, fs, folders } = services;
  let proven: { update: PendingUpdate; mark: string | undefined; at: number } | undefined;
  let staging: Promise<boolean> | undefined;
  let reopens = false;
  /** The update that was looked at last is good, but does not fit on the disk. */
  let lacksRoom = false;

  /** Whether the update fits on the disk. True also when it cannot be told: a copy that finds no room is undone. */
  async function hasRoom({ newApp, cur }: PendingUpdate): Promise<boolean> {
    const size = await runTool('/usr/bin/du', ['-sk', newApp], waits.reading);
    const disk = await attemptAsync(() => fs.promises.statfs(dirname(cur)));
    const needed = Number.parseInt(size?.stdout.text ?? '', 10) * KiB;
    return !disk || !(needed > disk.bavail * disk.bsize);
  }

  async function mayInstall(update: PendingUpdate): Promise<boolean> {
    const { newApp, cur, version } = update;
    lacksRoom = false;
    // The old bundle has to be deleted, too, and another user may have installed it.
    const isOurs = [cur, join(cur, 'Contents')].every(bundles.bundleWritable);
    if (!isKnownBundle(cur) || !isOurs) return false;
    // An earlier installation becomes this one, and never takes the place of another.
    const place = join(dirname(cur), BUNDLE_NAME);
    if (place !== cur && statusOf(fs, place)) return false;
    if (!(await bundles.validateBundle(newApp, version))) return false;
    const running = isAtOrBelow(services.executable, cur) ? services.version : '';
    const installed = (await bundles.versionOf(cur)) || running;
    if (installed === '' || !semverGt(version, installed)) return false;
    lacksRoom = !(await hasRoom(update));
    return !lacksRoom;
  }

  async function isProven(update: PendingUpdate): Promise<boolean> {
    const installed = join(update.cur, 'Contents', 'Info.plist');
    const mark = await attemptAsync(
      async () => changeMarkOf(statusOf(fs, installed)) + (await changeMarkOfTree(fs, update.newApp)),
    );
    const isKnown = proven?.update === update && proven.mark === mark;
    if (isKnown && clock.now() - (proven?.at ?? 0) < waits.proof) return true;
    proven = (await attemptAsync(() => mayInstall(update))) ? { update, mark, at: clock.now() } : undefined;
    return proven !== undefined;
  }

  function writeScript({ newApp, cur }: PendingUpdate): string {
    const file = join(folders.temp, SCRIPT);
    const text = swapScriptBody(readShipped(services), { newApp, cur, reopen: reopens, pid: process.pid });
    // Made anew: others may write in that folder, too, and an earlier script may still be read.
    fs.rmSync(file, { force: true });
    fs.writeFileSync(file, text, { flag: 'wx', mode: 0o700 });
    return file;
  }

  /** Starts the swap script. Counts one failure when it does not start. */
  function start(update: PendingUpdate): boolean {
    const script = attempt(() => writeScript(update));
    const isNoted = script !== undefined && failures.noteApplyAttempt(update.version);
    if (!isNoted) failures.noteApplyFailure(update.version);
    if (!script) return false;
    const options: SpawnOptions = { cwd: '/', detached: true, stdio: 'ignore' };
    const helper = attempt(() => ports.processes.spawnUntracked('/bin/sh', [script], options));
    if (!helper?.pid) {
      failures.forgetApplyAttempt();
      if (isNoted) failures.noteApplyFailure(update.version);
      return false;
    }
    helper.unref();
    Object.assign(state, { _swapStaged: true, _swapStagedAt: clock.now(), _swapHelperPid: helper.pid });
    return true;
  }

  async function stage(mayLeave: () => Promise<boolean>): Promise<boolean> {
    const update = state._pendingUpdate;
    if (!update) return false;
    const isGood = await isProven(update);
    const isWanted = isGood && ((await mayLeave()) || !reopens);
    // A newer one is on its way, and this one's files may be gone.
    if (state._pendingUpdate !== update) return false;
    if (!isGood) failures.noteApplyFailure(update.version, { lacksRoom });
    return isWanted && start(update);
  }

  return {
    async proveUpdate() {
      const update = state._pendingUpdate;
      if (!update) return false;
      // It must still hold once the page has answered.
      if (proven && clock.now() - proven.at > waits.proof - waits.lockHolds) proven = undefined;
      const isGood = await isProven(update);
      if (!isGood && state._pendingUpdate === update) failures.noteApplyFailure(update.version, { lacksRoom });
      return isGood && state._pendingUpdate === update;
    },
    async stageUpdateSwap(reopen, mayLeave = async () => true) {
      if (state._swapStaged) return true;
      // A quit that comes while an automatic installation prepares itself: nothing opens again.
      reopens = reopen && (staging === undefined || reopens);
      staging ??= stage(mayLeave).finally(() => {
        staging = undefined;
      });
      return staging;
    },
  };
}
