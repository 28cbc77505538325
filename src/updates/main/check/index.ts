// Fetches what is newer, whenever a check is due, and stages it. Every failure ends a check in silence: the next one
// begins anew.
import { join } from 'node:path';
import { CRITICAL } from '../../../agents/main/slots/levels.ts';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { parseJson } from '../../../base/json.ts';
import { removeTreeAsync } from '../../../base/main/tree.ts';
import { PRIVATE, PRIVATE_FOLDER } from '../../../base/main/write.ts';
import { semverGt } from '../../versions.ts';
import { waits } from '../../waits.ts';
import {
  type AutoApply,
  BUNDLE_NAME,
  type Bundles,
  type Failures,
  LEGACY_BUNDLE_NAME,
  type PendingUpdate,
  type UpdateBase,
  type UpdateCheck,
} from '../parts.ts';
import { stagedNote, stageFolder } from '../places.ts';
import { type UpdateManifest, verifyUpdateManifest, ZUV_UPDATE_URL } from './manifest.ts';
import { updDownloadVerify, updGetBody } from './transfer.ts';

/**
 * The test compares this text word for word, so both must change together.
 */
const POSTPONED = '[ZUV] presión crítica: se aplaza la comprobación de actualización';

/**
 * A check runs from checkWhenCalm through checkVpsUpdate, check and prepare to settle, which
 * records the bundle and schedules its installation. `state` is shared with the code that
 * installs, so it is read again after waits.
 */
export function createCheck(
  { context, ports, state, runTool }: UpdateBase,
  { appBundlePath, bundleWritable, validateBundle }: Bundles,
  { noteApplyFailure }: Pick<Failures, 'noteApplyFailure'>,
  { scheduleAutoApply }: AutoApply,
): UpdateCheck {
  const { services, profile, logError } = context;
  const { fs, clock, machine, updates } = services;
  const stage = stageFolder(profile);
  const staged = [BUNDLE_NAME, LEGACY_BUNDLE_NAME].map((name) => join(stage, name));
  const archive = join(stage, 'update.zip');
  let cancelRetry = () => {};

  // This merely picks the name under which a bundle was extracted; validateBundle does the
  // proving.
  const isThere = (bundle: string) => attempt(() => fs.lstatSync(join(bundle, 'Contents')).isDirectory()) === true;

  const clearStage = () => attemptAsync(() => removeTreeAsync(fs, stage));

  const helperAlive = () =>
    state._swapHelperPid > 0 &&
    attempt(() => {
      machine.kill(state._swapHelperPid, 0);
      return true;
    }) === true;

  /** Gives up a swap script that has ended in vain. It waits for the end of this process for two minutes only. */
  function releaseDeadSwap(): void {
    if (!state._swapStaged || clock.now() - state._swapStagedAt <= waits.deadSwap || helperAlive()) return;
    Object.assign(state, { _swapStaged: false, _swapStagedAt: 0 });
    // The version has to be read before the next line drops the pending update.
    noteApplyFailure(state._pendingUpdate?.version);
    state._pendingUpdate = null;
  }

  function settle(update: PendingUpdate): void {
    state._pendingUpdate = update;
    const { version, newApp } = update;
    // The next start reads both fields from this note. If writing fails, the update still stands
    // in `state` for this run.
    attempt(() => fs.writeFileSync(stagedNote(profile), JSON.stringify({ version, newApp }), { mode: PRIVATE }));
    scheduleAutoApply();
  }

  async function stagedOf(version: string): Promise<string | undefined> {
    for (const bundle of staged) if (await validateBundle(bundle, version)) return bundle;
    return undefined;
  }

  /** Fetches the new bundle, and answers it once it is proved. */
  async function bring({ version, url, sha512 }: UpdateManifest): Promise<string | undefined> {
    const onFullDisk = () => noteApplyFailure(version, { lacksRoom: true });
    if (!(await updDownloadVerify(services, url, archive, sha512, onFullDisk))) return undefined;
    const extracted = await runTool('/usr/bin/ditto', ['-x', '-k', archive, stage], waits.extraction);
    if (extracted?.code !== 0) return undefined;
    // The archive goes before the bundle is proved, so a finished stage holds the bundle alone.
    await fs.promises.rm(archive, { force: true });
    // If neither name is there, the usual one is tried and fails validation, which gives
    // undefined.
    const bundle = staged.find(isThere) ?? join(stage, BUNDLE_NAME);
    return (await validateBundle(bundle, version)) ? bundle : undefined;
  }

  async function prepare(manifest: UpdateManifest, cur: string): Promise<void> {
    const { version } = manifest;
    const known = await stagedOf(version);
    if (known) return settle({ newApp: known, cur, version });
    // A swap may have been staged while stagedOf was waiting, and clearing the folder would take
    // its bundle away.
    if (state._swapStaged) return;
    await clearStage();
    await fs.promises.mkdir(stage, { recursive: true, mode: PRIVATE_FOLDER });
    // An exception ends as undefined too, so a half-filled stage is cleared in either case.
    const newApp = await attemptAsync(() => bring(manifest));
    if (newApp) settle({ newApp, cur, version });
    else await clearStage();
  }

  async function check(): Promise<void> {
    const cur = appBundlePath();
    if (!cur || !bundleWritable(cur) || !updates.host || !updates.key) return;
    const body = await updGetBody(services, ZUV_UPDATE_URL(updates));
    const manifest = parseJson(body ?? '');
    if (!verifyUpdateManifest(updates, manifest) || !semverGt(manifest.version, services.version)) return;
    if (state._swapStaged) return;
    const { _pendingUpdate } = state;
    // With 1.10.0 pending, a manifest of 1.10.0 is no news, while 1.11.0 is and replaces it.
    const isNews = !_pendingUpdate || semverGt(manifest.version, _pendingUpdate.version);
    // It may have waited for weeks, and been damaged or cleared away with other old files.
    if (!isNews && (await validateBundle(_pendingUpdate.newApp, _pendingUpdate.version))) return scheduleAutoApply();
    // The validation above takes time, in which a swap may have been staged. Nothing waits between
    // this test and the reset below.
    if (state._swapStaged) return;
    // From here on no quit can start a swap from the folder that is about to change.
    state._pendingUpdate = null;
    await prepare(manifest, cur);
  }

  async function checkVpsUpdate(): Promise<void> {
    releaseDeadSwap();
    // No wait lies between this test and the next line, so two calls cannot both start a check.
    if (state._updating || state._swapStaged) return;
    state._updating = true;
    await attemptAsync(check);
    // This is reached after a failed check as well, since attemptAsync catches what check throws.
    // Otherwise one failure would block all later checks.
    state._updating = false;
  }

  function checkWhenCalm({ isPeriodic = false } = {}): void {
    if (ports.pressure.presionMemoria() !== CRITICAL) {
      void checkVpsUpdate();
      return;
    }
    if (isPeriodic) logError(POSTPONED);
    cancelRetry();
    // The retry comes without `isPeriodic`, so it postpones itself again without another line in
    // the log.
    cancelRetry = clock.after(waits.calmer, checkWhenCalm);
  }

  return { checkVpsUpdate, checkWhenCalm };
}
