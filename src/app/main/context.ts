import type { Services } from '../../base/main/services.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { createRegistry } from '../../bridge/main/registry.ts';
import type { Shell, ShellWindow } from '../../shell/index.ts';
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
}

export interface AppContext extends MainContext, AgentWork {
  rootPreset: RunMode['rootPreset'];
  frame: Frame;
  stores: Stores;
}

export function createContext(
  services: Services,
  runMode: RunMode,
  shell: Shell,
  menuPorts: (context: AppContext) => MenuPorts,
): AppContext {
  const frame: Frame = { newPanelAccel: 'CmdOrCtrl+T' };
  const mainWin = () => (frame.mainWin?.isDestroyed() ? undefined : frame.mainWin);
  const logError = (line: string) => appendToErrorLog(services, runMode.profile, line);
  const context: Omit<AppContext, 'stores' | keyof AgentWork> = {
    ...runMode,
    services,
    shell,
    frame,
    mainWin,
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
  const whole: AppContext = Object.assign(context, { stores }, createAgentWork(context, stores));
  return whole;
}
