// The whole application on a store of 100 MB: how long its main loop stands still while the page opens and saves a chat.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { browserFolderOf } from '../../src/shell/main/index.ts';
import { attach, DEBUGGING_PORT } from '../attach.ts';
import { applicationOf, type Kit } from '../kit.ts';
import { pointAtRoot } from '../profile.ts';
import { createWorld } from '../world.ts';
import { fillStore, LARGE_CHATS } from './conversations.ts';
import { besideLimit, type Figure } from './figures.ts';

const SAVES = 9;

/** At each signal, prints the longest delay of the loop since the last one. */
const WATCHER = `const delays = require('node:perf_hooks').monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  process.on('SIGUSR2', () => {
    console.log(delays.max / 1e6);
    delays.reset();
  });`;

export async function benchSaving(kit: Kit): Promise<Figure[]> {
  const world = createWorld(kit);
  pointAtRoot(world);
  fillStore(world);
  const watcher = join(world.folder, 'watcher.cjs');
  writeFileSync(watcher, WATCHER);
  const child = spawn(process.execPath, ['--require', watcher, join(applicationOf(kit), 'main.cjs')], {
    env: { ...world.env, ZUV_BROWSER_ARGS: DEBUGGING_PORT },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const ended = once(child, 'exit');

  async function standstill(): Promise<number> {
    child.kill('SIGUSR2');
    const [line] = await once(child.stdout, 'data');
    return Number(line);
  }

  try {
    const { browser, page } = await attach(browserFolderOf(world.profile));
    await page.waitForFunction(() => performance.getEntriesByName('booted').length > 0);
    const figures: Figure[] = [];
    for (const { megabytes, standstill: limit } of LARGE_CHATS) {
      const id = `large${megabytes}`;
      await standstill();
      const messages = await page.evaluateHandle((chat) => window.api.convGet(chat), id);
      figures.push(besideLimit(`standstill, opening ${megabytes} MB`, await standstill(), limit));
      await messages.evaluate(
        async (history, [chat, saves]) => {
          for (let save = 0; save < saves; save++) {
            history.push({ role: 'user', content: 'Una más' });
            const answer = await window.api.convUpsertSync({ id: chat, messages: history });
            if (!answer.ok) throw new Error(answer.error);
          }
        },
        [id, SAVES] as const,
      );
      figures.push(besideLimit(`standstill, saving ${megabytes} MB`, await standstill(), limit));
    }
    await browser.close();
    return figures;
  } finally {
    child.kill();
    await ended;
  }
}
