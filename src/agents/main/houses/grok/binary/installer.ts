// Where the vendor offers no download that can be verified, its installer script runs, if somebody has reviewed it.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../../../base/answer.ts';
import { sha256Hex } from '../../../../../base/main/hash.ts';
import { MiB } from '../../../../../base/sizes.ts';
import type { GrokUpdateResult } from '../../../../records.ts';
import { waits } from '../../../../waits.ts';
import type { GrokExec, GrokHome, GrokPorts, InstallResult, OnStage, PrivateFiles } from '../parts.ts';
import { checkedRegularFile } from './checked-file.ts';
import { descriptorSha256, fileSha256 } from './digest.ts';
import type { Follower } from './direct.ts';
import { downloadText, vendorFolder } from './download.ts';
import type { Trust } from './trust.ts';
import type { Validation } from './validation.ts';

/**
 * Bounds both the download and the copy reopened before it runs. A script of exactly 4 MiB,
 * 4,194,304 bytes, passes the length check; one byte more is refused.
 */
const SCRIPT_MAX = 4 * MiB;

export interface Installer {
  /** Both run inside the lock, with the folders made. */
  install(follower: Follower): Promise<InstallResult>;
  update(onStage?: OnStage): Promise<GrokUpdateResult>;
}

/** Makes the installer. `installerDigests` are the SHA-256 of the scripts that may run. */
export function createInstaller(
  services: GrokPorts['services'],
  home: GrokHome,
  files: PrivateFiles,
  exec: GrokExec,
  trust: Trust,
  { _validateInstalled, forget }: Validation,
  installerDigests: ReadonlySet<string>,
): Installer {
  const { fs } = services;
  const { bin } = home;

  function removeAll(): void {
    forget();
    // A failed deletion is swallowed in there, so callers go on whether or not something was left
    // to remove.
    trust.removeWithStamp();
  }

  // With an empty set of digests every script is refused, though only after its download. The
  // digest goes back with the bytes so that `runScript` can compare the file on disk with it.
  async function reviewedScript(): Promise<{ script: Buffer; digest: string }> {
    const script = await downloadText(services, `${vendorFolder(services.endpoints)}/install.sh`);
    if (script.length === 0 || script.length > SCRIPT_MAX) throw new Error('Invalid Grok installer response');
    const digest = sha256Hex(script);
    if (installerDigests.has(digest)) return { script, digest };
    throw new Error(
      'Grok installer authenticity check failed; Telvano must review the new official installer before running it',
    );
  }

  /** Runs the script. The shell reads the very bytes that were checked, through a descriptor. */
  async function runScript({ script, digest }: { script: Buffer; digest: string }, { onStage, onChild }: Follower) {
    const file = join(home.tmpDir, `install-${randomUUID()}.sh`);
    files._writePrivateFile(file, script);
    const { fd, opened } = checkedRegularFile(fs, file, SCRIPT_MAX, { privateMode: true });
    try {
      // The bytes have gone through a file since they were checked, so they are hashed again
      // through the open descriptor. A mismatch throws before bash starts.
      if ((await descriptorSha256(fs, fd, opened)) !== digest)
        throw new Error('Grok installer authenticity changed before execution');
      onStage?.('Installing Grok Build inside Telvano…');
      // `fd` is the fourth entry of `stdio`, index 3, and so becomes descriptor 3 of the child,
      // which `/dev/fd/3` names. Moving it in that list would leave bash without its script.
      await exec('/bin/bash', ['/dev/fd/3'], {
        env: home.installerEnv(),
        timeoutMs: waits.grokInstaller,
        onChild,
        spawnOptions: { stdio: ['pipe', 'pipe', 'pipe', fd] },
      });
    } finally {
      // Reached only once `exec` has settled, so the descriptor stays open while bash reads. A
      // failure to delete the file is swallowed and cannot hide how the script ended.
      fs.closeSync(fd);
      attempt(() => fs.rmSync(file, { force: true }));
    }
  }

  async function install(follower: Follower): Promise<InstallResult> {
    const { onStage, onChild, isAborted = () => false } = follower;
    // A stop wins even over a finished installation: the answer is `aborted`, while the program
    // and its stamp stay for the next caller.
    const whenInstalled = (version: string): InstallResult =>
      isAborted() ? { aborted: true } : { installed: true, bin, version };
    if (await trust.installed()) {
      // A stamped program that fails validation gives undefined here and is installed afresh,
      // unless the follower has stopped; then the empty version is never seen, because
      // `whenInstalled` answers `aborted`.
      const valid = await attemptAsync(() => _validateInstalled(onChild));
      if (valid || isAborted()) return whenInstalled(valid?.version ?? '');
    }
    // From here on there is no program until the script has succeeded. A failed download or an
    // unknown digest rejects outside the `try` below, with the old program already gone, which is
    // why `update` keeps a copy first.
    removeAll();
    if (isAborted()) return { aborted: true };
    onStage?.('Downloading the official Grok Build installer…');
    const reviewed = await reviewedScript();
    if (isAborted()) return { aborted: true };
    try {
      await runScript(reviewed, follower);
      // A script that ended well is not enough: the file must also pass the checks on folders,
      // owner and mode. Only after validation is it stamped, and the stamping compares identity
      // and digest once more with what was validated.
      if (!trust._candidateBin()) throw new Error('The official installer did not create a safe Grok binary');
      const { version, validated } = await _validateInstalled(onChild);
      await trust._recordBinaryStamp(validated);
      return whenInstalled(version);
    } catch (failure) {
      // Nothing half installed may stay behind. After a stop the failure is most likely its
      // consequence, so it is answered as `aborted` and not thrown.
      removeAll();
      if (isAborted()) return { aborted: true };
      throw failure;
    }
  }

  /** Keeps a whole copy, since the installer may write into the program itself. */
  async function copyAside(copy: string): Promise<void> {
    const current = trust._candidateBin();
    if (!current) throw new Error('The current Grok binary failed safety validation');
    // The digest is taken from the original before copying and compared with the copy afterwards,
    // so a short or altered copy stops the update while the current program is still in place.
    const digest = await fileSha256(fs, current.realPath, current.stat);
    await fs.promises.copyFile(current.realPath, copy, fs.constants.COPYFILE_EXCL);
    fs.chmodSync(copy, 0o700);
    if ((await fileSha256(fs, copy, fs.lstatSync(copy))) !== digest)
      throw new Error('The Grok rollback backup failed content verification');
  }

  // The old program must go first, since `COPYFILE_EXCL` refuses an existing target. The old stamp
  // fits the copy because it records size and digest, not the inode; `installed` then checks that
  // it really does.
  async function restore(copy: string, stamp: Buffer): Promise<boolean> {
    trust.removeWithStamp();
    await fs.promises.copyFile(copy, bin, fs.constants.COPYFILE_EXCL);
    fs.chmodSync(bin, 0o700);
    files._writePrivateFile(home.binaryStampFile, stamp);
    return trust.installed();
  }

  async function update(onStage?: OnStage): Promise<GrokUpdateResult> {
    // Brings the present program into a valid, stamped state, so that there is something sound to
    // copy. Without `isAborted` neither installation in this method can be stopped.
    await install({ onStage });
    onStage?.('Installing the reviewed Grok Build update…');
    const copy = join(home.downloads, `zuv-rollback-${randomUUID()}`);
    await copyAside(copy);
    // Has to be read before `removeAll`, which deletes the stamp. That removal also makes the
    // second `install` run the script, as it would otherwise find a valid program and return
    // early.
    const stamp = files.readPrivateFile(home.binaryStampFile);
    removeAll();
    try {
      const result = await install({ onStage });
      if ('aborted' in result) throw new Error('The reviewed Grok update did not install');
      attempt(() => fs.rmSync(copy));
      return { ok: true, message: result.version || 'Grok Build updated' };
    } catch (failure) {
      if (await trust.installed()) throw failure;
      // A restoration that throws and one that ends without a trusted program both count as
      // failed. After a successful one the first failure is still thrown, so a rollback is never
      // reported as an update.
      const restored = await attemptAsync(() => restore(copy, stamp));
      if (!restored) throw new Error('Grok update failed and the previous binary was preserved');
      forget();
      throw failure;
    }
  }

  return { install, update };
}
