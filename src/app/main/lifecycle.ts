import { attempt, attemptAsync, messageOf } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import { APP_NAME } from '../../base/product.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { isDesktop, isServerEngine } from '../../bridge/main/context.ts';
import { waits } from '../waits.ts';
import type { AppContext } from './context.ts';
import { traceOf } from './error-log.ts';
import { settleUnsaved, type UnsavedPorts } from './unsaved.ts';

const FULL_DISK =
  'No queda sitio en el disco. Todo lo tuyo sigue aquí, pero lo que escribas ahora puede no guardarse: libera espacio.';

export interface LifecyclePorts extends UnsavedPorts {
  /** Ends the agents, with the time that a stop gives them. Settles when none is left. */
  endAllRuns(): Promise<void>;
  /** Resolves once every pending write of every store has been attempted. */
  flushStores(): Promise<void>;
  /** Brings up the local platform's own window. */
  showUi(): void;
  /** Has every child killed at once that starts from now on. */
  refuseNewChildren(): void;
  /** Arranges that the update which waits, if any, is installed once this process has ended. */
  installUpdate(): Promise<void>;
}

export function showInterface(context: MainContext, { showUi }: Pick<LifecyclePorts, 'showUi'>): void {
  if (context.modes.ZUV_LOCAL) {
    showUi();
    return;
  }
  context.mainWin()?.show();
  context.mainWin()?.focus();
}

/** Follows launches, closed windows and quits. Answers what ends all work of the main process. */
export function installLifecycle(context: AppContext, ports: LifecyclePorts): () => Promise<void> {
  const { services, modes, shell } = context;

  /** Ends the agents, and waits for the stores: they have answered the page's last saves by now, but write later. */
  async function endWork(): Promise<void> {
    attempt(ports.refuseNewChildren);
    const ended = attemptAsync(ports.endAllRuns);
    const flushing = attemptAsync(() => ports.flushStores().then(() => true));
    const flushed = await within(services.clock, waits.storesAtQuit, flushing, false);
    if (!flushed) context.logError('quit before the stores had finished writing');
    await settleUnsaved(context, ports);
    await ended;
    await attemptAsync(ports.installUpdate);
  }

  shell.lifecycle.on('second-launch', () =>
    attempt(() => {
      // A server's engine has nothing to show, and the newcomer says so itself.
      if (isServerEngine(modes)) return;
      showInterface(context, ports);
      if (modes.ZUV_LOCAL) return;
      if (context.mainWin()?.isCrashed()) context.mainWin()?.reload();
      else context.frame.health?.lookAgain();
    }),
  );
  shell.lifecycle.on('all-windows-closed', () => {
    const staysWithoutWindows = services.platform === 'darwin' && !modes.ZUV_LOCAL;
    // The local platform has lost its engine's own page then, as with Cmd+Q, and could serve nobody.
    if (!staysWithoutWindows && !modes.ZUV_WEB_MODE) shell.lifecycle.quit();
  });
  // No window can come, so there is none for an error box either.
  void new Promise<string>((resolve) => shell.lifecycle.on('browser-failed', resolve)).then(async (sentence) => {
    context.logError(`browser failed: ${sentence}`);
    console.error(sentence);
    await endWork();
    shell.lifecycle.exit(1);
  });
  // The pages save and close meanwhile.
  shell.lifecycle.beforeQuit(() => void attemptAsync(ports.endAllRuns));
  shell.lifecycle.willQuit(endWork);
  return endWork;
}

function showStartFailure({ shell }: MainContext, failure: unknown): Promise<void> {
  return shell.dialogs.error(APP_NAME, `No se pudo arrancar: ${messageOf(failure)}`);
}

export function showFullDisk({ shell }: MainContext): Promise<void> {
  return shell.dialogs.error(APP_NAME, FULL_DISK);
}

/**
 * Logs why the start has failed. A process without a window also tells its user, and ends: it would keep the
 * single-instance lock and make every later launch show nothing.
 */
export async function handleFailedStart(
  context: MainContext,
  failure: unknown,
  entry = `unhandledRejection ${traceOf(failure)}`,
): Promise<void> {
  const { modes } = context;
  context.logError(entry);
  console.error(messageOf(failure));
  // The page of an engine shows nothing. Without its line it would look alive to its supervisor, and serve nobody.
  if (context.mainWin() && !modes.ZUV_ENGINE_RELAY) return;
  if (isDesktop(modes) || modes.ZUV_LOCAL) await attemptAsync(() => showStartFailure(context, failure));
  context.shell.lifecycle.exit(1);
}
