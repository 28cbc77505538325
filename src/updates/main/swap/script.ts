import { dirname, join } from 'node:path';
import { readFileBounded } from '../../../base/main/read.ts';
import type { Services } from '../../../base/main/services.ts';
import { shellWord } from '../../../base/paths.ts';
import { MiB } from '../../../base/sizes.ts';
import { BUNDLE_NAME, LEGACY_BUNDLE_NAME } from '../parts.ts';

/** The script that is shipped: both the one that replaces the application and the updater that works without it. */
const shippedScript = ({ folders }: Pick<Services, 'folders'>) =>
  join(dirname(folders.application), 'updater', 'zuv-updater.sh');

export function readShipped(services: Pick<Services, 'fs' | 'folders'>): string {
  const read = readFileBounded(services.fs, shippedScript(services), MiB);
  if (!read.ok) throw new Error(`The application lacks its updater: ${read.reason}`);
  return read.text;
}

export interface SwapOrder {
  /** The staged bundle. */
  newApp: string;
  /** The installed one. */
  cur: string;
  /** Opens the application afterwards, whichever version is there. */
  reopen: boolean;
  /** The process to wait for. */
  pid: number;
  bundleName?: string;
  legacyName?: string;
}

/** The shipped script with its order in front. */
export function swapScriptBody(shipped: string, order: SwapOrder): string {
  const { newApp, cur, reopen, pid, bundleName = BUNDLE_NAME, legacyName = LEGACY_BUNDLE_NAME } = order;
  const names = `${shellWord(bundleName)} ${shellWord(legacyName)}`;
  return `set -- swap ${shellWord(newApp)} ${shellWord(cur)} ${Number(reopen)} ${Number(pid)} ${names}\n${shipped}`;
}
