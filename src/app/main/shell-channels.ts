/*
 * Connects the page's general requests to the main process: quitting, the menu shortcut, fault
 * reports, file access, running turns and sleep. Channels registered with `handle` return an
 * answer to the page, those with `on` only take a message. What the page sends is untyped, so the
 * handlers convert or check it first, and both file channels test the path's reach before touching
 * the disk.
 */
import { once } from 'node:events';
import { liveReqs } from '../../agents/main/running-turns.ts';
import { type Answer, attempt, messageOf } from '../../base/answer.ts';
import { readFileBufBounded } from '../../base/main/read.ts';
import type { Services } from '../../base/main/services.ts';
import { MiB } from '../../base/sizes.ts';
import { isWithinReach } from '../../workspaces/main/index.ts';
import type { AppContext } from './context.ts';

const FILE_BUFFER_MAX = 64 * MiB;
/**
 * Counted in characters, so that one long trace cannot flood the log.
 */
const TRACE_MAX = 4_000;

async function putToSleep({ spawn }: Services): Promise<Answer> {
  try {
    // `once` rejects if the process emits "error", so a program that cannot be started ends in the
    // catch below instead of leaving the page waiting.
    const [code, signal] = await once(spawn('/usr/bin/pmset', ['sleepnow'], { stdio: 'ignore' }), 'exit');
    // A process ended by a signal has a null code, so the message prefers the signal's name.
    return code === 0 ? { ok: true } : { ok: false, error: `pmset ended with ${signal ?? code}` };
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
}

export function registerShellChannels(context: AppContext): void {
  const { registry, modes, services, shell } = context;

  registry.handle('app:quit', () => {
    // In web mode a quit would end the server for a user who only wants to leave the page.
    if (modes.ZUV_WEB_MODE) return { ok: false, error: 'Close the browser tab; agents continue on the server.' };
    shell.lifecycle.quit();
    return undefined;
  });
  registry.on('menu:set-new-panel-accel', (accelerator) => {
    if (!accelerator) return;
    // Stored before the menu is built again, so that the new menu can use it.
    context.frame.newPanelAccel = String(accelerator);
    context.buildAppMenu();
  });
  registry.on('app:fault', (trace) => context.logError(`page fault ${String(trace).slice(0, TRACE_MAX)}`));
  registry.on('app:ready', () => context.frame.tellLoaded());
  // The interface has one language.
  registry.on('app:lang', () => {});
  registry.handle(
    'fs:exists',
    (path) => typeof path === 'string' && isWithinReach(context, path) && services.fs.existsSync(path),
  );
  registry.handle('file:read-buffer', (given) => {
    // A missing argument becomes an empty path, and a path out of reach is answered with null.
    const path = String(given ?? '');
    return isWithinReach(context, path) ? readFileBufBounded(services.fs, path, FILE_BUFFER_MAX) : null;
  });
  // Never an empty list on a failure: the page would take it for "nothing runs" and settle its turns.
  registry.handle('zuv:live-reqs', () => attempt(liveReqs) ?? null);
  registry.handle('system:sleep', () =>
    modes.ZUV_WEB_MODE
      ? { ok: false, error: 'El servidor permanece activo para continuar las tareas.' }
      : putToSleep(services),
  );
}
