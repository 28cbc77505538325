// Tells whether Codex really ran during a Claude turn: it then wrote to a session file.
import { join, sep } from 'node:path';
import { codexHome, userCodexHome } from '../../../accounts/main/cli-homes.ts';
import { attemptAsync } from '../../../base/answer.ts';
import { yieldToLoop } from '../../../base/main/loop.ts';
import { pacing } from '../../../base/main/pace.ts';
import type { MainContext } from '../../../bridge/main/context.ts';

/** How many partitions are read of a tree with thousands of files. The second is for a turn that crosses midnight. */
const NEWEST_PARTITIONS = 2;

const isDatePartition = (name: string) => /^\d+$/.test(name);

export async function latestCodexMtime({ services, profile }: MainContext, ownOnly: boolean): Promise<number> {
  const { fs, clock } = services;
  // The turn that asks launches its CLI first. Its answer waits for the last look, so no step of it leaves the thread.
  await yieldToLoop();
  const pause = pacing(clock);
  let latest = 0;

  /** Whether there is a session file at any depth. */
  async function walk(folder: string): Promise<boolean> {
    const entries = fs.readdirSync(folder, { withFileTypes: true });
    const logs = entries.filter((entry) => !entry.isDirectory() && entry.name.endsWith('.jsonl'));
    for (const { name } of logs) {
      latest = Math.max(latest, fs.statSync(folder + sep + name).mtimeMs);
      const resting = pause();
      if (resting) await resting;
    }

    const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
    let holdsLogs = logs.length > 0;
    for (const name of folders.filter((name) => !isDatePartition(name))) {
      if (await walk(join(folder, name))) holdsLogs = true;
    }
    let partitions = 0;
    for (const name of folders.filter(isDatePartition).sort().reverse()) {
      if ((await walk(join(folder, name))) && ++partitions === NEWEST_PARTITIONS) break;
    }
    return holdsLogs || partitions > 0;
  }

  const homes = ownOnly ? [codexHome(profile)] : [codexHome(profile), userCodexHome(services.folders.home)];
  for (const home of homes) await attemptAsync(() => walk(join(home, 'sessions')));
  return latest;
}
