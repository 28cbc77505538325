// Runs the program that listens to the microphone, one at a time, and hands its results to the page.

import type { ChildProcess } from 'node:child_process';
import { dirname, join } from 'node:path';
import { type Answer, attempt, messageOf } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { ShellWindow } from '../../shell/index.ts';
import { PAGE_ENDINGS } from '../../shell/index.ts';
import type { DictationEvent } from '../channels.ts';
import { readDictationLines } from './dictation-lines.ts';
import { toggleMacDictation } from './dictation-macos.ts';
import type { DictationPorts } from './dictation-ports.ts';

const PROGRAM = 'helper/zuv-dictate';

export function registerDictation(context: MainContext, ports: DictationPorts): void {
  const { fs, clock, folders, platform } = context.services;
  // Beside the built application, where no build touches it: the resources of a package, or the top of a checkout.
  const program = join(dirname(folders.application), PROGRAM);
  /** The windows that are listened to. Listeners cannot be removed, so each window gets one set. */
  const watched = new WeakSet<ShellWindow>();
  let current: ChildProcess | undefined;
  let lastError = '';

  function stop(): { ok: true } {
    const child = current;
    current = undefined;
    if (child) attempt(() => ports.processes.segadoInmediato(child));
    return { ok: true };
  }

  /** Stops the program with its page: the next one knows of no dictation, so the microphone would stay on. */
  function stopWithPage(window: ShellWindow | undefined): void {
    if (!window || watched.has(window)) return;
    watched.add(window);
    for (const ending of PAGE_ENDINGS) window.on(ending, stop);
  }

  function follow(child: ChildProcess): void {
    function tell(event: DictationEvent): void {
      if (child !== current) return;
      if (event.type === 'error') lastError = event.error;
      if (event.type === 'stopped') current = undefined;
      attempt(() => context.sendToPage('dictate:event', event));
    }
    child.stdout?.setEncoding('utf8').on('data', readDictationLines(tell));
    child.on('error', (failure) => tell({ type: 'error', error: messageOf(failure) }));
    child.on('close', () => tell({ type: 'stopped' }));
  }

  /** Starts the program. It waits for nothing, so that a stop which the page sends right after it finds the program. */
  function start(): Answer {
    if (!fs.existsSync(program)) return { ok: false, error: 'helper missing' };
    stop();
    stopWithPage(context.mainWin());
    lastError = '';
    try {
      // In a group of its own: when the program is a script, the recorder that it started must end with it.
      const env = ports.claudeSpawnEnv();
      current = ports.processes.spawn(program, [], { env, detached: true, stdio: ['pipe', 'pipe', 'ignore'] });
      follow(current);
      return { ok: true };
    } catch (failure) {
      lastError = messageOf(failure);
      return { ok: false, error: lastError };
    }
  }

  /** Why there is no dictation. The page asks for the system's own only after the program failed. */
  function whyNoDictation(): Answer {
    if (!fs.existsSync(program)) return { ok: false, error: `Para dictar hace falta instalar el programa ${PROGRAM}.` };
    return { ok: false, error: `No se pudo iniciar el dictado${lastError ? `: ${lastError.slice(0, 140)}` : '.'}` };
  }

  const { registry } = context;
  registry.handle('dictate:start', start);
  registry.handle('dictate:stop', stop);
  registry.handle('dictation:trigger', () =>
    platform === 'darwin' ? toggleMacDictation(clock, ports) : whyNoDictation(),
  );
}
