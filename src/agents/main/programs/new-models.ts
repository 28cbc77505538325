// A model that was never listed before often needs a newer CLI, so that is there before anybody picks the model.
import { join } from 'node:path';
import { runtimeBinFolder } from '../../../accounts/main/cli-search.ts';
import type { CliHouse, ModelEntry } from '../../../accounts/records.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { writeCache } from '../../../base/main/write.ts';
import { KiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { Updates } from './updates.ts';

/** Whether a Grok CLI is there to be kept current: its first use installs it, and only on macOS is it updated. */
export function hasOwnGrok(context: MainContext): boolean {
  const { fs, platform } = context.services;
  return platform === 'darwin' && fs.existsSync(join(runtimeBinFolder(context), 'grok'));
}

export function createModelWatch(context: MainContext, { actualizaCli }: Pick<Updates, 'actualizaCli'>) {
  const { fs } = context.services;
  const fileOf = (house: CliHouse) => join(context.profile, `ids-vistos-${house}.json`);

  function seenBy(house: CliHouse): unknown[] {
    const stored = readJsonBounded(fs, fileOf(house), 256 * KiB);
    return Array.isArray(stored) ? stored : [];
  }

  const remember = (house: CliHouse, ids: string[]) =>
    writeCache(fs, fileOf(house), [...new Set([...seenBy(house), ...ids])]);

  async function updateFor(house: CliHouse, ids: string[]): Promise<void> {
    const { ok, skipped } = await actualizaCli(house, { force: true, nuevo: true });
    // Otherwise the next list asks again.
    if (ok && !skipped) remember(house, ids);
  }

  return function vigilaIdsNuevos(house: CliHouse, models: ModelEntry[]): void {
    const ids = models.map(({ id }) => id).filter(Boolean);
    const seen = seenBy(house);
    if (ids.every((id) => seen.includes(id))) return;
    if (seen.length === 0 || (house === 'grok' && !hasOwnGrok(context))) remember(house, ids);
    else void updateFor(house, ids);
  };
}
