// Earlier installations are called `ZUV.app`. The first start of a newer version there gives its own bundle the name of
// today, or hands over to the one that has it. Whatever fails leaves this copy running as it is: a name is only a name.
import { basename, dirname, join, resolve } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { statusOf } from '../../../base/main/status.ts';
import { semverGt } from '../../versions.ts';
import { plistValue } from '../check/bundles.ts';
import { BUNDLE_NAME, type Bundles, LEGACY_BUNDLE_NAME, type UpdateBase } from '../parts.ts';
import { runningBundle } from '../places.ts';

const LSREGISTER =
  '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister';
const LSREGISTER_MS = 20_000;

/** Opens a bundle, or the program itself, given as the third word, when macOS does not open the bundle. */
const OPEN = '/usr/bin/open -n "$1" || { [ -n "$2" ] && exec "$2"; }';

type HandOver = (bundle: string) => boolean | Promise<boolean>;

export interface LegacyHandover {
  legacy: string;
  destination: string;
  handOver: HandOver;
  /** Part of the name under which the old bundle is hidden. */
  stamp: string;
}

/** Gives a bundle another name, and back its own unless `handOver` succeeds. */
async function renamedFor(fs: FileSystem, from: string, to: string, handOver: () => ReturnType<HandOver>) {
  let isHandedOver = false;
  fs.renameSync(from, to);
  try {
    isHandedOver = await handOver();
  } finally {
    if (!isHandedOver && !statusOf(fs, from) && statusOf(fs, to)) fs.renameSync(to, from);
  }
  return isHandedOver;
}

export async function retireLegacyBundleForHandover(
  fs: FileSystem,
  { handOver, stamp, ...given }: LegacyHandover,
): Promise<{ handedOver: true; retired: string } | { handedOver: false; retired: null }> {
  const [legacy, destination] = [resolve(given.legacy), resolve(given.destination)];
  const isSafe =
    basename(legacy) === LEGACY_BUNDLE_NAME &&
    basename(destination) === BUNDLE_NAME &&
    dirname(legacy) === dirname(destination) &&
    [legacy, destination].every((bundle) => fs.existsSync(bundle)) &&
    /^[A-Za-z0-9-]+$/.test(stamp);
  if (!isSafe) throw new Error('unsafe legacy bundle handover');
  const retired = join(dirname(legacy), `.Telvano-legacy-retired-${stamp}.app`);
  if (statusOf(fs, retired)) throw new Error('legacy retirement destination already exists');
  const handedOver = await renamedFor(fs, legacy, retired, () => handOver(destination));
  return handedOver ? { handedOver, retired } : { handedOver, retired: null };
}

export function createLegacyName(
  { context, runTool }: UpdateBase,
  bundles: Bundles,
): { migrateLegacyBundleName(): Promise<boolean> } {
  const { services, shell } = context;
  const { clock, fs } = services;

  async function programOf(bundle: string): Promise<string> {
    const name = await plistValue(runTool, bundle, 'CFBundleExecutable');
    return name ? join(bundle, 'Contents/MacOS', name) : '';
  }

  /**
   * Hands over to a bundle. It opens once this process has ended: before that it would be told that the application
   * runs already.
   */
  async function handOver(bundle: string): Promise<boolean> {
    await runTool(LSREGISTER, ['-f', bundle], LSREGISTER_MS);
    shell.lifecycle.relaunch(['/bin/sh', '-c', OPEN, 'sh', bundle, await programOf(bundle)]);
    return true;
  }

  async function migrate(): Promise<boolean> {
    const legacy = runningBundle(services);
    const destination = join(dirname(legacy), BUNDLE_NAME);
    if (basename(legacy) !== LEGACY_BUNDLE_NAME || !bundles.bundleWritable(legacy)) return false;
    if (!statusOf(fs, destination)) return renamedFor(fs, legacy, destination, () => handOver(destination));

    const version = await bundles.versionOf(destination);
    if (!version || semverGt(services.version, version)) return false;
    if (!(await bundles.validateBundle(destination, version))) return false;
    const stamp = new Date(clock.now()).toISOString().replace(/[:.]/g, '-');
    return (await retireLegacyBundleForHandover(fs, { legacy, destination, handOver, stamp })).handedOver;
  }

  return { migrateLegacyBundleName: async () => (await attemptAsync(migrate)) ?? false };
}
