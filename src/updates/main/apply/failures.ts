// Which installations have failed, over all runs. Only the arrival of a version clears its failures.
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { isRecord, numberOf, parseJson, recordOf, textOf } from '../../../base/json.ts';
import { readFileBounded, readJsonBounded } from '../../../base/main/read.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { semverGt } from '../../versions.ts';
import { waits } from '../../waits.ts';
import type { FailRecord, Failures, UpdateBase } from '../parts.ts';
import type { Notice } from './notice.ts';
import { MARKER_MAX, type Staged } from './staged.ts';

/**
 * The loop guard counts its longer pauses from this same number, so changing it moves both the
 * first warning and the point where attempts become rare.
 */
export const APPLY_FAILS_LOUD = 3;

/**
 * Null for anything without a version, so a damaged file counts as no failure at all.
 */
function recordIn(value: unknown): FailRecord | null {
  if (!isRecord(value) || !textOf(value.version)) return null;
  return {
    version: textOf(value.version),
    n: numberOf(value.n),
    since: numberOf(value.since),
    lacksRoom: value.lacksRoom === true,
  };
}

export function createFailures(
  { context, state }: Pick<UpdateBase, 'context' | 'state'>,
  { stagedBundleVersion, stagedBundleUsable }: Staged,
  { warnUpdateStuck }: Notice,
): Failures {
  const { services, profile } = context;
  const { fs, clock } = services;
  const failsFile = join(profile, '.update-apply-fails');
  const attemptFile = join(profile, '.update-apply-attempt');
  /** What was written last, for a disk that takes no writes. */
  let _applyFailMem: FailRecord | null = null;

  const stored = () => recordIn(readJsonBounded(fs, failsFile, MARKER_MAX));
  const remove = (file: string) => attempt(() => fs.rmSync(file, { force: true }));

  function write(file: string, value: unknown): boolean {
    const isWritten = attempt(() => {
      writeFileWhole(fs, file, JSON.stringify(value), PRIVATE);
      return true;
    });
    return isWritten === true;
  }

  // Disk and memory can differ after a failed write. For one version the larger count wins: 2 on
  // disk and 3 in memory give 3. For two versions the newer one wins, whatever the counts.
  function applyFailRecord(): FailRecord | null {
    const [onDisk, inMemory] = [stored(), _applyFailMem];
    if (!onDisk || !inMemory) return onDisk ?? inMemory;
    if (onDisk.version === inMemory.version) return inMemory.n > onDisk.n ? inMemory : onDisk;
    return semverGt(onDisk.version, inMemory.version) ? onDisk : inMemory;
  }

  // Counts one more failure of the version given, else of the pending one; without either it does
  // nothing. `since` stays at the first failure. Another version starts again at 1 and replaces
  // the old record.
  function noteApplyFailure(given?: string, { lacksRoom } = { lacksRoom: false }): void {
    const version = given || state._pendingUpdate?.version;
    if (!version) return;
    // The larger count of the two: a file that can be read but not written would tell the same number for ever.
    const [base] = [_applyFailMem, stored()]
      .filter((record) => record?.version === version)
      .sort((one, other) => (other?.n ?? 0) - (one?.n ?? 0));
    const record = { version, n: (base?.n ?? 0) + 1, since: base?.since || clock.now(), lacksRoom };
    _applyFailMem = record;
    const isWritten = write(failsFile, record);
    // A count that could not be written is lost with this process and might never reach 3, so it
    // is told at once.
    if (record.n >= APPLY_FAILS_LOUD || !isWritten) warnUpdateStuck(record);
  }

  async function judgeLastAttempt(): Promise<void> {
    const failed = stored();
    // A failed version that is not newer than the running one has landed or been overtaken.
    if (failed && !semverGt(failed.version, services.version)) {
      remove(failsFile);
      _applyFailMem = null;
    }
    const marker = readFileBounded(fs, attemptFile, MARKER_MAX);
    if (!marker.ok || !marker.text) return;
    // Removed before it is counted, so that one attempt is not counted again at each start.
    remove(attemptFile);
    // A damaged marker still shows that something was tried, so the staged version stands in for
    // the name.
    const version = textOf(recordOf(parseJson(marker.text)).version) || (await stagedBundleVersion());
    if (semverGt(version, services.version)) noteApplyFailure(version);
  }

  async function clearApplyFailuresIfLanded(): Promise<void> {
    await attemptAsync(judgeLastAttempt);
  }

  return {
    noteApplyFailure,
    // Written ahead of the swap. If the next start is still older than this version, it counts as
    // a failure.
    noteApplyAttempt: (version) => write(attemptFile, { version }),
    forgetApplyAttempt: () => void remove(attemptFile),
    applyFailRecord,
    clearApplyFailuresIfLanded,
    async checkStrandedUpdate() {
      await clearApplyFailuresIfLanded();
      const record = applyFailRecord();
      if (!record || !semverGt(record.version, services.version)) return;
      const { version, n, since } = record;
      // A single failure is enough once it is older than `waits.oldFailure`.
      if (n < APPLY_FAILS_LOUD && clock.now() - since <= waits.oldFailure) return;
      // The sentence says that it is downloaded.
      if (!(await stagedBundleUsable(version))) return;
      clock.after(waits.noticeAfterStart, () => warnUpdateStuck(record));
    },
  };
}
