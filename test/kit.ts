import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../src/base/answer.ts';
import { buildApplication, bundleForNode } from '../tools/build.ts';
import { buildStandins } from './standins/index.ts';

/** What the worlds of one run share, in one temporary folder: the built application and the stand-ins. */
export interface Kit {
  folder: string;
  chromium: string;
}

export const applicationOf = (kit: Kit) => join(kit.folder, 'app');

export async function buildTestKit(chromium: string): Promise<Kit> {
  const folder = mkdtempSync(join(realpathSync(tmpdir()), 'zuv-'));
  const kit = { folder, chromium };
  process.once('exit', () => attempt(() => rmSync(folder, { recursive: true, force: true, maxRetries: 3 })));
  mkdirSync(join(folder, 'bin'));
  symlinkSync(process.execPath, join(folder, 'bin', 'node'));
  // The real one would update programs of this computer.
  writeFileSync(join(folder, 'bin', 'npm'), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  await Promise.all([
    buildApplication(applicationOf(kit)),
    bundleForNode({ driver: 'test/driver/main.ts' }, applicationOf(kit)),
    buildStandins(folder),
  ]);
  return kit;
}

/** The kit of the run that this test belongs to. */
export function currentKit(): Kit {
  const { ZUV_SCRATCH: folder, ZUV_BROWSER: chromium } = process.env;
  if (!folder || !chromium) throw new Error('Run the tests with `npm test`.');
  return { folder, chromium };
}
