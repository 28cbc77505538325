// Every run has a link of its own to the program, in a private folder: nobody can swap it between the check and the
// start, and an update never touches what runs.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../../../base/answer.ts';
import type { GrokBinary, GrokHome, GrokLaunch, GrokPorts, PrivateFiles, TrustedBinary } from '../parts.ts';
import { fileSha256 } from './digest.ts';
import { linkBinary, removeBinary, sameBinaryIdentity, sameFileIdentity } from './identity.ts';
import { verifyXaiMacSignature } from './signature.ts';
import type { Trust } from './trust.ts';

export interface Launches extends Pick<GrokBinary, '_trustedLaunch' | '_validateSpawnedLaunch'> {
  /** Makes a launch. Null when the program is no longer that candidate. */
  _trustedLaunchFrom(candidate: TrustedBinary): Promise<GrokLaunch | null>;
}

const PREFIX = 'launch-';

export function createLaunches(
  { services, processes }: GrokPorts,
  home: GrokHome,
  files: PrivateFiles,
  trust: Pick<Trust, '_trustedCandidate'>,
): Launches {
  const { fs } = services;
  let isSwept = false;

  function remove(folder: string): void {
    attempt(() => removeBinary(fs, join(folder, 'grok')));
    attempt(() => fs.rmSync(folder, { recursive: true, force: true }));
  }

  /** Removes the links that a crash has left. They would keep every old program on the disk. */
  function sweepOnce(): void {
    if (isSwept) return;
    isSwept = true;
    const left = attempt(() => fs.readdirSync(home.tmpDir)) ?? [];
    for (const name of left.filter((name) => name.startsWith(PREFIX))) remove(join(home.tmpDir, name));
  }

  async function linkTo({ realPath, digest }: TrustedBinary, folder: string): Promise<GrokLaunch | null> {
    const command = join(folder, 'grok');
    files._privateDir(folder);
    linkBinary(fs, realPath, command);
    const stat = fs.lstatSync(command);
    if (!sameFileIdentity(stat, fs.lstatSync(realPath))) return null;
    if (!(await verifyXaiMacSignature(services, command))) return null;
    const verified = fs.lstatSync(command);
    if (!sameBinaryIdentity(verified, stat)) return null;
    if ((await fileSha256(fs, command, verified, { anew: true })) !== digest) return null;
    return { command, stat, cleanup: () => remove(folder) };
  }

  async function _trustedLaunchFrom(candidate: TrustedBinary): Promise<GrokLaunch | null> {
    const folder = join(home.tmpDir, PREFIX + randomUUID());
    const launch = await attemptAsync(() => {
      files._privateDir(home.tmpDir);
      sweepOnce();
      return linkTo(candidate, folder);
    });
    if (!launch) remove(folder);
    return launch ?? null;
  }

  return {
    _trustedLaunchFrom,
    async _trustedLaunch() {
      const candidate = await trust._trustedCandidate();
      return candidate && _trustedLaunchFrom(candidate);
    },
    _validateSpawnedLaunch({ command, stat }, child, label) {
      try {
        if (!sameFileIdentity(fs.lstatSync(command), stat)) throw new Error(`The Grok binary changed during ${label}`);
      } catch (failure) {
        processes.killTree(child, 'SIGKILL');
        throw failure;
      }
    },
  };
}
