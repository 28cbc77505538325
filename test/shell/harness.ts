// The shell alone, with a page that the test writes, in a scratch world.
import { spawn } from 'node:child_process';
import { on, once } from 'node:events';
import { cpSync, existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { PageTransport, WindowOptions } from '../../src/shell/index.ts';
import { bundleForNode, bundleForPage } from '../../tools/build.ts';
import { mainProcessAt } from '../driver/process.ts';
import { currentKit } from '../kit.ts';
import { createWorld } from '../world.ts';
import type { Insides } from './fixture/main.ts';

const POLICY = /<meta http-equiv="Content-Security-Policy".*>/;

/** What the fixture's bridge gives its page. */
export interface PageInsides {
  transport: PageTransport;
  beforeLeaving(save: () => void): void;
}

export interface StageOptions {
  /** Markup of the body. */
  body?: string;
  /** The texts of head.js and page.js. */
  head?: string;
  script?: string;
  /** False leaves out the application's content security policy. */
  policy?: boolean;
  /** `DISPLAY` here makes a real window. */
  env?: Record<string, string>;
  profile?: string;
}

let building: Promise<string> | undefined;

async function build(): Promise<string> {
  const folder = mkdtempSync(join(currentKit().folder, 'shell'));
  await bundleForNode({ main: 'test/shell/fixture/main.ts' }, folder);
  await bundleForPage({ shell: 'src/shell/page/isolated.ts', bridge: 'test/shell/fixture/bridge.ts' }, folder);
  return folder;
}

/** Steps travel as text, so they see none of the test's variables; their argument and result travel as JSON. */
function driverAt(socket: Socket) {
  const { main: run, gone } = mainProcessAt(socket);
  const main = run as unknown as <Result, Argument = undefined>(
    step: (insides: Insides, argument: Argument) => Result,
    argument?: Argument,
  ) => Promise<Awaited<Result>>;
  return {
    main,
    gone,
    page: <Result, Argument = undefined>(
      step: (page: PageInsides, argument: Argument) => Result,
      argument?: Argument,
    ) =>
      main(({ window }, text) => window.evaluate(text), `(${step})(window, ${JSON.stringify(argument)})`) as Promise<
        Awaited<Result>
      >,
    /** Resolves when its page has loaded. */
    open: (options: Partial<WindowOptions> = {}) =>
      main(({ open }, chosen) => new Promise((loaded) => open(chosen).on('load-finished', loaded)), options),
    /** Resolves when the next load has finished. */
    reload: () =>
      main(({ window }) => {
        window.reload();
        return new Promise((loaded) => window.on('load-finished', loaded));
      }),
  };
}

/** One profile and page, on which main processes can be started. They all end with the test. */
export async function createStage(options: StageOptions = {}) {
  const world = createWorld();
  const { body = '', head = '', script = '', policy = true, profile = world.profile } = options;
  const application = join(world.folder, 'app');
  const [driver, journal] = [join(world.folder, 'driver'), join(world.folder, 'journal')];
  building ??= build();
  cpSync(await building, application, { recursive: true });
  const meta = policy ? POLICY.exec(readFileSync('src/app/page/view.html', 'utf8')) : '';
  const markup = `<!doctype html>${meta}<script src="head.js"></script><body>${body}<script src="page.js"></script>`;
  for (const [name, text] of Object.entries({ 'index.html': markup, 'head.js': head, 'page.js': script })) {
    writeFileSync(join(application, name), text);
  }

  const server = createServer().listen(driver);
  const arrivals = on(server, 'connection');
  const sockets: Socket[] = [];
  onTestFinished(async () => {
    const open = sockets.filter((socket) => !socket.destroyed);
    await Promise.all(open.map((socket) => once(socket.end(), 'close').catch(() => {})));
    server.close();
  });

  /** The next main process that comes up. */
  async function arrival() {
    const [socket] = (await arrivals.next()).value as [Socket];
    sockets.push(socket);
    return driverAt(socket);
  }

  function notes(): { name: string; value?: unknown }[] {
    const lines = existsSync(journal) ? readFileSync(journal, 'utf8').split('\n').slice(0, -1) : [];
    return lines.map((line) => JSON.parse(line));
  }

  return {
    world,
    profile,
    application,
    arrival,
    /** Events of the shell and its windows, and what the page sent to the channel `note`, in order. */
    noted: (pattern = /./) => notes().flatMap(({ name }) => (pattern.test(name) ? [name] : [])),
    valuesOf: (wanted: string) => notes().flatMap(({ name, value }) => (name === wanted ? [value] : [])),
    async launch() {
      const env = { ...world.env, ZUV_DRIVER: driver, ZUV_JOURNAL: journal, ZUV_PROFILE: profile, ...options.env };
      const child = spawn(process.execPath, [join(application, 'main.cjs')], { env, cwd: world.home, detached: true });
      let output = '';
      child.stdout.on('data', (chunk) => {
        output += chunk;
      });
      child.stderr.pipe(process.stderr, { end: false });
      const exitCode = once(child, 'exit').then(([code]) => code as number | null);
      return { ...(await arrival()), pid: child.pid as number, exitCode, output: () => output };
    },
  };
}

/** A stage with one main process and its loaded window. */
export async function startShell(options: StageOptions & { window?: Partial<WindowOptions> } = {}) {
  const stage = await createStage(options);
  const running = await stage.launch();
  await running.open(options.window);
  return { ...stage, ...running };
}
