// The application in its real window, on a display of its own.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { Conversation } from '../../src/conversations/records.ts';
import { browserFolderOf } from '../../src/shell/main/index.ts';
import { attach, DEBUGGING_PORT } from '../attach.ts';
import { type Spaces, setDesk } from '../desk.ts';
import { startDisplay } from '../display.ts';
import { type MainProcess, mainProcessAt } from '../driver/process.ts';
import { applicationOf, type Kit } from '../kit.ts';
import { createWorld, type World } from '../world.ts';
import { messageAt } from './conversations.ts';

/**
 * Starts the application as a child process and lends it to a piece of work, taking everything
 * down again afterwards. The functions nest: `inWindow` adds a display and a prepared world to
 * `whileRunning`, which adds the attached page to `whileStarted`, which owns the process and its
 * socket. Each layer cleans up after the one inside it has finished.
 */
export const MESSAGES = 500;
export const SETTLED = 2_000;

/**
 * Ids count from zero, so two chats are `chat0` and `chat1`. Message n is made from the same index
 * in every chat, and a second call yields the same ids.
 */
export const longChats = (count: number, length = MESSAGES): Conversation[] =>
  Array.from({ length: count }, (_, n) => ({
    id: `chat${n}`,
    title: `Chat ${n}`,
    messages: Array.from({ length }, (_, index) => messageAt(index)),
  }));

export interface Running extends MainProcess {
  page: Page;
  pid: number;
  world: World;
}

/** Starts the main process in that world, and ends it when the work is done. */
export async function whileStarted<Result>(
  kit: Kit,
  world: World,
  env: Record<string, string>,
  work: (app: MainProcess & { pid: number }) => Promise<Result>,
): Promise<Result> {
  const socket = join(world.folder, 'driver');
  // Listening begins before the child is spawned, since the child is told this path and connects
  // to it.
  const server = createServer().listen(socket);
  const child = spawn(process.execPath, [join(applicationOf(kit), 'driver.cjs')], {
    env: { ...world.env, ...env, ZUV_DRIVER: socket, ZUV_BROWSER_ARGS: DEBUGGING_PORT },
    stdio: 'ignore',
  });
  const ended = once(child, 'exit');
  try {
    const line = mainProcessAt((await once(server, 'connection'))[0]);
    // `setImmediate` lets this call return before `run` begins, so the answer does not wait for
    // the application's start.
    await line.main(({ run }) => void setImmediate(run));
    return await work({ ...line, pid: Number(child.pid) });
  } finally {
    // Runs after a failure too. The exit is awaited so that the caller may take away the display
    // or start another process in the same world.
    child.kill();
    await ended;
    server.close();
  }
}

/** The same, with its page in view. */
export function whileRunning<Result>(
  kit: Kit,
  world: World,
  env: Record<string, string>,
  work: (app: Running) => Promise<Result>,
): Promise<Result> {
  return whileStarted(kit, world, env, async (app) => {
    const { browser, page } = await attach(browserFolderOf(world.profile));
    await page.waitForSelector('.panel');
    // Leaves the start's remaining work time to finish, so that it does not fall into what `work`
    // measures.
    await pause(SETTLED);
    const result = await work({ ...app, page, world });
    await browser.close();
    return result;
  });
}

/** A user who is signed in, and whose agents never end. */
export function deskWith(kit: Kit, spaces: Spaces, chats: Conversation[]): World {
  const world = setDesk(createWorld(kit), spaces, chats);
  world.claude.always([{ do: 'hang' }]);
  return world;
}

/**
 * `prepare` runs when the desk is written but before the process starts, so the application finds
 * its changes already there. The display is stopped last, after the process that draws on it has
 * ended.
 */
export async function inWindow<Result>(
  kit: Kit,
  spaces: Spaces,
  chats: Conversation[],
  work: (app: Running) => Promise<Result>,
  prepare: (world: World) => void = () => {},
) {
  const display = await startDisplay();
  const world = deskWith(kit, spaces, chats);
  prepare(world);
  try {
    return await whileRunning(kit, world, { DISPLAY: display.name }, work);
  } finally {
    await display.stop();
  }
}
