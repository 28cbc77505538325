import { logFaults } from '../../base/faults.ts';
import type { Services } from '../../base/main/services.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { createRegistry } from '../../bridge/main/registry.ts';
import type { Engine, Files, LocalPlatform } from '../../relay/main/index.ts';
import type { PageStorage, Shell, ShellWindow } from '../../shell/index.ts';
import { type Executions, type WebDesk, webShell } from '../../web/main/index.ts';
import { createKnown, type Known } from '../../workspaces/main/index.ts';
import { type AgentWork, chatMemoryOf, createAgentWork, turnFoldersOf } from './agent-work.ts';
import { appendToErrorLog, traceOf } from './error-log.ts';
import { buildAppMenu, type MenuPorts } from './menu.ts';
import type { Health } from './recovery.ts';
import type { RunMode } from './run-mode.ts';
import { createStores, type Stores } from './stores.ts';

/** What the frame itself keeps. Features reach it only through the functions of `MainContext`. */
export interface Frame {
  mainWin?: ShellWindow;
  health?: Health;
  newPanelAccel: string;
  /** Settles `pageLoaded`. */
  tellLoaded(): void;
  /** Prepares what an agent finds in the user's home. The first to ask begins it, and nobody waits long. */
  prepareAgents(): Promise<unknown>;
  /** Settles once project links may be made. The page asks for them as it boots, and waits for none. */
  linksAllowed?: Promise<void>;
  /** The ledger of agents' runs. Only in web mode. */
  executions?: Executions;
  /** What takes the desktop's place. It is there once browsers are served. */
  desk?: WebDesk;
  /** The server is about to begin anew: no agent starts any more. */
  isFrozen: boolean;
  /** Ends the agents and lets the stores write, for an end without a page. */
  endWork(): Promise<void>;
  /** The local platform's web server and window. They are there on a Mac, once the engine starts. */
  localPlatform?: LocalPlatform;
  /** The line to the web server. It is there once that can connect. */
  engine?: Engine;
  /** What an engine does with files for its web server. */
  files?: Files;
}

export interface AppContext extends MainContext, AgentWork {
  known: Known;
  rootPreset: RunMode['rootPreset'];
  engineLink?: RunMode['engineLink'];
  serverKey?: RunMode['serverKey'];
  frame: Frame;
  stores: Stores;
  pageStorage?: PageStorage;
}

export function createContext(
  services: Services,
  runMode: RunMode,
  shell: Shell,
  menuPorts: (context: AppContext) => MenuPorts,
  pageStorage?: PageStorage,
): AppContext {
  const frame: Frame = {
    newPanelAccel: 'CmdOrCtrl+T',
    tellLoaded() {},
    prepareAgents: async () => {},
    isFrozen: false,
    endWork: async () => {},
  };
  const mainWin = () => (frame.mainWin?.isDestroyed() ? undefined : frame.mainWin);
  const logError = (line: string) => appendToErrorLog(services, runMode.profile, line);
  logFaults((trace) => logError(`fault ${trace}`));
  const forBrowsers = () =>
    webShell(shell, { desk: () => frame.desk, show: (sentence) => context.sendToPage('zuv:web-notice', sentence) });
  const context: Omit<AppContext, 'stores' | keyof AgentWork> = {
    ...runMode,
    services,
    known: createKnown({ services, profile: runMode.profile }),
    shell: runMode.modes.ZUV_WEB_MODE ? forBrowsers() : shell,
    frame,
    pageStorage,
    mainWin,
    pageLoaded: new Promise((resolve) => {
      frame.tellLoaded = resolve;
    }),
    logError,
    registry: createRegistry({
      trusts: ({ window, mainFrame, url }) => window === frame.mainWin && mainFrame && url === window.url,
      onListenerFailure: (channel, failure) => logError(`listener of ${channel} failed: ${traceOf(failure)}`),
    }),
    sendToPage: (channel, ...value) => mainWin()?.send(channel, ...value),
    buildAppMenu: () => buildAppMenu(whole, menuPorts(whole)),
  };
  const stores = createStores(
    context,
    chatMemoryOf(() => whole),
    turnFoldersOf(() => whole),
  );
  const whole: AppContext = Object.assign(
    context,
    { stores },
    createAgentWork(context, stores, () => frame.prepareAgents()),
  );
  return whole;
}
