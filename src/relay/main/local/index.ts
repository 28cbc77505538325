// On a Mac the engine starts its web server itself and shows it in a window.
import type { SpawnOptions } from 'node:child_process';
import { attempt } from '../../../base/answer.ts';
import { randomHex } from '../../../base/ids.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Environment, FileSystem } from '../../../base/main/services.ts';
import { statusOf } from '../../../base/main/status.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { Permission } from '../../../shell/index.ts';
import { dataRoot } from '../../../workspaces/main/index.ts';
import type { EngineLink } from '../link/index.ts';
import { makeTls } from './certificate.ts';
import type { ServerKey } from './key.ts';
import { liberaHuerfanos } from './orphans.ts';
import { placesIn, prepareFolders, socketPathFor } from './places.ts';
import { stablePort } from './port.ts';
import { resources } from './program.ts';
import { createLocalServer, type LocalServer } from './server.ts';
import { createLocalWindow, type LocalWindow } from './window.ts';

export type { ServerKey } from './key.ts';

const LOG_MAX = 4 * MiB;

/** Adds to the file whatever it is given. The file is looked at only once, before the first text. */
function createServerLog(fs: FileSystem, file: string): (text: string) => void {
  let fd: number | undefined;

  function open(): number {
    attempt(() => {
      if ((statusOf(fs, file)?.size ?? 0) > LOG_MAX) fs.renameSync(file, `${file}.1`);
    });
    return fs.openSync(file, 'a', PRIVATE);
  }

  return (text) =>
    void attempt(() => {
      fd ??= open();
      fs.appendFileSync(fd, text);
    });
}

export interface LocalPlatformPorts {
  key: ServerKey;
  /** What the web server's page may do. */
  permissions: readonly Permission[];
  startRelay(link: EngineLink): Promise<unknown>;
}

export interface LocalPlatform {
  /**
   * Starts the web server and shows its window; called once. Rejects with a sentence for the user; a quit that comes
   * first ends it in silence.
   */
  start(): Promise<void>;
  /** Shows the window, once there is an address to show. */
  showUi(): void;
  /**
   * Ends the web server, which may still finish its writes. For the end of this process, also in the middle of the
   * start.
   */
  end(): void;
}

export function createLocalPlatform(context: MainContext, ports: LocalPlatformPorts): LocalPlatform {
  const { services, profile, shell } = context;
  const { fs, clock, env, spawn } = services;
  const places = placesIn(profile);
  const log = createServerLog(fs, places.log);
  const secret = randomHex(32);
  const quit = new AbortController();
  let server: LocalServer | undefined;
  let window: LocalWindow | undefined;

  function serverEnv(port: number, socketPath: string, certificate: string): Environment {
    return {
      HOME: env.HOME ?? '',
      PATH: '/usr/bin:/bin:/usr/sbin:/sbin',
      LANG: env.LANG ?? 'en_US.UTF-8',
      TMPDIR: env.TMPDIR ?? '/tmp',
      NODE_ENV: 'production',
      QOR_LOCAL: '1',
      QOR_DATA_ROOT: places.root,
      PORT: String(port),
      QOR_ZUV_ROOT: dataRoot.zuvRootPath ?? '',
      QOR_SKILLS_DIR: dataRoot.zuvSkillsDir,
      ZUV_ENGINE_SOCKET: socketPath,
      ZUV_ENGINE_TOKEN_FILE: places.token,
      QOR_LOCAL_CAP: secret,
      QOR_TLS_KEY_PEM: ports.key.pem,
      QOR_TLS_CERT_PEM: certificate,
    };
  }

  /** Starts the engine's end of the line. Answers where it listens. */
  async function openLink(): Promise<string> {
    const token = randomHex(32);
    const socketPath = socketPathFor(services, profile);
    writeFileWhole(fs, places.token, token, PRIVATE);
    writeFileWhole(fs, places.tokenHash, sha256Hex(token), PRIVATE);
    await ports.startRelay({ socketPath, tokenFile: places.tokenHash });
    attempt(() => fs.chmodSync(socketPath, PRIVATE));
    shell.lifecycle.willQuit(() => void attempt(() => fs.rmSync(socketPath, { force: true })));
    return socketPath;
  }

  async function runSeed(runtime: string, script: string, options: SpawnOptions): Promise<void> {
    const child = spawn(runtime, [script], { ...options, stdio: ['ignore', 'pipe', 'pipe'], signal: quit.signal });
    const { code, stdout, stderr } = await outputOf(clock, child);
    const said = stdout.text + stderr.text;
    log(`[seed] ${said}\n`);
    if (code !== 0) throw new Error(`seed failed: ${said.slice(-400)}`);
  }

  async function carryOut(): Promise<void> {
    const program = resources(services);
    const { runtime } = program;
    prepareFolders(services, profile);
    const socketPath = await openLink();
    const certificate = await makeTls(services, places.run, ports.key.pem);
    const port = await stablePort(services, places, () => liberaHuerfanos(services, program, places.root));
    quit.signal.throwIfAborted();
    window = createLocalWindow(context, {
      port,
      secret,
      permissions: ports.permissions,
      isServed: () => server?.isLive() === true,
      log: places.log,
    });
    // In a group of their own, a Ctrl+C in the terminal does not end them before they have saved.
    const options = { env: serverEnv(port, socketPath, certificate), cwd: places.root, detached: true };
    await runSeed(runtime, program.seed, options);
    quit.signal.throwIfAborted();
    server = createLocalServer(services, {
      port,
      log,
      run: () => spawn(runtime, [program.server], { ...options, stdio: 'pipe' }),
      isBack: () => window?.refresh(),
    });
    await server.start();
    quit.signal.throwIfAborted();
    window.refresh();
  }

  function end(): void {
    quit.abort();
    server?.end();
  }

  return {
    async start() {
      shell.lifecycle.beforeQuit(end);
      try {
        await carryOut();
      } catch (failure) {
        window = undefined;
        if (quit.signal.aborted) return;
        end();
        throw failure;
      }
    },
    showUi: () => window?.showUi(),
    end,
  };
}
