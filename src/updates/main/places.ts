import { basename, dirname, join } from 'node:path';
import type { Services } from '../../base/main/services.ts';
import { statusOf } from '../../base/main/status.ts';
import { BUNDLE_NAME, LEGACY_BUNDLE_NAME } from './parts.ts';

/** Where an update lies until it is installed: in the profile, so that it outlives a quit. */
export const stageFolder = (profile: string) => join(profile, 'update-stage');

/** The file that tells a later start of the update in it. */
export const stagedNote = (profile: string) => join(profile, '.update-staged');

/** The bundle that runs, three levels above its program. */
export const runningBundle = ({ executable }: Services) => dirname(dirname(dirname(executable)));

export const isKnownBundle = (path: string) => [BUNDLE_NAME, LEGACY_BUNDLE_NAME].includes(basename(path));

/**
 * Whether this start may hand over to another copy before it shows anything: a browser would be started to be ended.
 */
export function mayLeaveAtOnce(services: Services, profile: string): boolean {
  if (!services.packaged) return false;
  const isLegacy = basename(runningBundle(services)) === LEGACY_BUNDLE_NAME;
  return isLegacy || statusOf(services.fs, stageFolder(profile)) !== undefined;
}
