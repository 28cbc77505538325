import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';

/** Makes Chromium listen on a free loopback port and name it in its data folder. */
export const DEBUGGING_PORT = '--remote-debugging-port=0';

/** Asks again and again, until there is an answer. */
export async function eventually<T>(
  what: string,
  ask: () => T | undefined | Promise<T | undefined>,
  limit = 30_000,
): Promise<T> {
  const deadline = Date.now() + limit;
  let cause: unknown;
  while (Date.now() < deadline) {
    try {
      const answer = await ask();
      if (answer) return answer;
    } catch (failure) {
      cause = failure;
    }
    await pause(20);
  }
  throw new Error(`Waited in vain for ${what}.`, { cause });
}

/** Attaches Playwright to the Chromium that runs on that data folder, and to its window with that document. */
export async function attach(
  browserFolder: string,
  document = 'index.html',
): Promise<{ browser: Browser; page: Page }> {
  const browser = await eventually('the browser', () => {
    const [port, path] = readFileSync(join(browserFolder, 'DevToolsActivePort'), 'utf8').split('\n');
    return chromium.connectOverCDP(`ws://127.0.0.1:${port}${path}`, { timeout: 25_000 });
  });
  const [context] = browser.contexts();
  // Without a listener Playwright answers every dialog itself, and so the shell's question before a close.
  context?.on('dialog', () => {});
  const page = await eventually('the page', () => context?.pages().find((open) => open.url().endsWith(`/${document}`)));
  return { browser, page };
}
