// What lies staged, whichever run has brought it. Its age is counted from when this copy first saw it: dates in an
// archive may be old.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { isRecord, numberOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { KiB } from '../../../base/sizes.ts';
import { BUNDLE_NAME, type Bundles, LEGACY_BUNDLE_NAME, type UpdateBase } from '../parts.ts';
import { stageFolder } from '../places.ts';

export const MARKER_MAX = 64 * KiB;

export interface Staged {
  /** The version that lies staged. Empty when there is none. */
  stagedBundleVersion(): Promise<string>;
  stagedFirstSeen(version: string): number;
  stagedBundleUsable(version: string): Promise<boolean>;
  stagedIsStale(ms: number, version: string): boolean;
}

export function createStaged({ context }: Pick<UpdateBase, 'context'>, bundles: Bundles): Staged {
  const { services, profile } = context;
  const { fs, clock } = services;
  const seenFile = join(profile, '.update-stage-seen');

  const contentsOf = (bundle: string) => {
    const status = attempt(() => fs.lstatSync(join(bundle, 'Contents')));
    return status?.isDirectory() ? status : undefined;
  };

  /** The staged bundle: of the two names that it may have, the one that came last. */
  function stagedBundlePath(): string {
    const found = [BUNDLE_NAME, LEGACY_BUNDLE_NAME].flatMap((name) => {
      const bundle = join(stageFolder(profile), name);
      const contents = contentsOf(bundle);
      return contents ? { bundle, changed: contents.mtimeMs } : [];
    });
    return found.sort((one, other) => other.changed - one.changed)[0]?.bundle ?? '';
  }

  function stagedFirstSeen(version: string): number {
    const changed = contentsOf(stagedBundlePath())?.ctimeMs;
    const sig = changed === undefined ? '' : String(changed);
    const seen = readJsonBounded(fs, seenFile, MARKER_MAX);
    if (isRecord(seen) && seen.version === version && seen.sig === sig && numberOf(seen.at)) return numberOf(seen.at);
    const at = clock.now();
    const isNoted = attempt(() => {
      writeFileWhole(fs, seenFile, JSON.stringify({ version, sig, at }), PRIVATE);
      return true;
    });
    // Else a disk that takes no writes would make the wait begin anew for ever.
    return isNoted ? at : (changed ?? at);
  }

  return {
    stagedFirstSeen,
    async stagedBundleVersion() {
      const bundle = stagedBundlePath();
      return bundle && bundles.versionOf(bundle);
    },
    async stagedBundleUsable(version) {
      const bundle = stagedBundlePath();
      return bundle !== '' && (await bundles.validateBundle(bundle, version));
    },
    stagedIsStale: (ms, version) => clock.now() - stagedFirstSeen(version) > ms,
  };
}
