import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { openSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { attempt } from '../src/base/answer.ts';
import { browserFolderOf, type SurfaceControl } from '../src/shell/main/index.ts';
import { attach, DEBUGGING_PORT, eventually } from './attach.ts';
import { type MainProcess, type MainStep, mainProcessAt } from './driver/process.ts';
import { applicationOf, currentKit } from './kit.ts';
import { loggedFaults, pointAtRoot } from './profile.ts';
import { failFor } from './told-faults.ts';
import { createWorld, type World } from './world.ts';

type Remote<T> = {
  [Name in keyof T]: T[Name] extends (...args: infer Args) => infer Result ? (...args: Args) => Promise<Result> : never;
};

export interface AppOptions {
  /** A world that exists, as it is. Without one, a new world with a data root. */
  world?: World;
  signedIn?: boolean;
  env?: Record<string, string>;
  /** The folder of another copy of the built application. */
  application?: string;
  /** The program of a bundle, which starts its own copy. */
  program?: string;
  /** A file for all that it prints. */
  output?: string;
  /** Runs in the main process before it starts: the place to shorten waits and to script the first dialog. */
  before?: MainStep<unknown>;
}

export interface Instance extends MainProcess {
  world: World;
  /** Plays the user on menus, dialogs and the tray. */
  control: Remote<SurfaceControl>;
  /** Waits until the page has booted and attaches to it. After a crash, ask again. */
  openPage(): Promise<Page>;
  /** Signal 9 for the main process. */
  kill(): Promise<void>;
}

export interface Launch extends Instance {
  exitCode: Promise<number | null>;
  /** The instance that this one started as it ended. */
  relaunched(): Promise<Instance>;
}

export interface App extends Launch {
  page: Page;
}

const BOOTED = "performance.getEntriesByName('booted').length > 0";

let launches = 0;

async function startInstance(line: MainProcess, world: World, before?: MainStep<unknown>): Promise<Instance> {
  const { main, gone } = line;
  const pid = await main(({ control }) => {
    control.recordOnly();
    return process.pid;
  });
  let alive = true;
  void gone.then(() => {
    alive = false;
  });
  async function kill(): Promise<void> {
    if (alive) attempt(() => process.kill(pid, 'SIGKILL'));
    await gone;
  }
  onTestFinished(async () => {
    // The hard exit takes Chromium along at once.
    await main(({ context }) => context.shell.lifecycle.exit(0)).catch(kill);
    for (const fault of loggedFaults(world)) failFor(new Error(fault));
  });
  if (before) await main(before);
  await main(({ run }) => void setImmediate(run));

  const remoteCall =
    (name: string) =>
    (...args: unknown[]) =>
      main(({ control }, call) => Reflect.get(control, call.name)(...call.args), { name, args });
  return {
    ...line,
    world,
    kill,
    control: new Proxy({}, { get: (_, name: string) => remoteCall(name) }) as Instance['control'],
    async openPage() {
      await eventually('the boot', () => main(({ context }, booted) => context.mainWin()?.evaluate(booted), BOOTED));
      const { browser, page } = await attach(browserFolderOf(world.profile));
      onTestFinished(() => browser.close());
      return page;
    },
  };
}

function newWorld(): World {
  const world = createWorld();
  pointAtRoot(world);
  return world;
}

/** Starts the main process in a scratch world and waits for nothing. It ends with the test. */
export async function launchApp({
  world = newWorld(),
  signedIn,
  env,
  application = applicationOf(currentKit()),
  program,
  output,
  before,
}: AppOptions = {}): Promise<Launch> {
  if (signedIn) world.claude.signIn();
  const socket = join(world.folder, `driver-${++launches}`);
  const arrived: MainProcess[] = [];
  const server = createServer((line) => arrived.push(mainProcessAt(line))).listen(socket);
  onTestFinished(() => void server.close());
  await once(server, 'listening');

  const file = output && openSync(output, 'w');
  const [command, ...args] = program ? [program] : [process.execPath, join(application, 'driver.cjs')];
  const child = spawn(command, args, {
    cwd: world.folder,
    env: { ...world.env, ZUV_DRIVER: socket, ZUV_BROWSER_ARGS: DEBUGGING_PORT, ...env },
    stdio: ['ignore', file || 'ignore', file || 'inherit'],
  });
  const exitCode = new Promise<number | null>((resolve) => child.on('exit', resolve));
  const next = async () => startInstance(await eventually('the main process', () => arrived.shift()), world, before);
  return { ...(await next()), exitCode, relaunched: next };
}

/** The whole application in a scratch world, with its page booted. */
export async function startApp(options?: AppOptions): Promise<App> {
  const launch = await launchApp(options);
  return { ...launch, page: await launch.openPage() };
}
