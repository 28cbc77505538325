// Asks the user whether a command may run. Whatever is not a plain yes is a no.

import { turnoCancelado, waitUnlessStopped } from '../../agents/main/running-turns.ts';
import { attempt } from '../../base/answer.ts';
import { timedId } from '../../base/ids.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { ShellWindow } from '../../shell/index.ts';
import { PAGE_ENDINGS } from '../../shell/index.ts';
import type { RunDecision } from '../records.ts';

export interface Approvals {
  /**
   * Asks the user. Waits without a time limit, and never rejects: the loss of the page, a quit and the turn's stop
   * answer "deny".
   */
  approveRun(command: string, cwd: string | undefined, reqId: string | undefined): Promise<RunDecision>;
  register(): void;
}

export function createApprovals({ services, shell, registry, mainWin, sendToPage }: MainContext): Approvals {
  /** How to answer each open question, by its id. */
  const open = new Map<string, (decision: unknown) => void>();
  /**
   * The windows that are listened to. Their listeners cannot be removed, so each window gets one set for all its
   * questions.
   */
  const watched = new WeakSet<ShellWindow>();
  let quitting = false;

  function denyAll(): void {
    for (const answer of open.values()) answer('deny');
  }

  function watch(window: ShellWindow): void {
    if (watched.has(window)) return;
    watched.add(window);
    for (const ending of PAGE_ENDINGS) window.on(ending, denyAll);
  }

  const withdraw = (id: string) => attempt(() => sendToPage('run:withdrawn', { id }));

  async function approveRun(command: string, cwd: string | undefined, reqId: string | undefined) {
    const window = mainWin();
    // A question sent to a page that is not there is lost, and nobody would ever answer it.
    if (!window || window.isLoading() || window.isCrashed() || quitting || turnoCancelado(reqId)) return 'deny';
    watch(window);

    const id = timedId(services.clock, '', 10);
    const answered = new Promise((answer) => open.set(id, answer));
    const stopListening = registry.once(`run:decision:${id}`, (decision) => open.get(id)?.(decision));
    try {
      sendToPage('run:ask', { id, command, cwd });
      await waitUnlessStopped(reqId, answered);
      if (turnoCancelado(reqId) || quitting) {
        withdraw(id);
        return 'deny';
      }
      const decision = await answered;
      return decision === 'once' || decision === 'session' ? decision : 'deny';
    } catch {
      return 'deny';
    } finally {
      stopListening();
      open.delete(id);
    }
  }

  return {
    approveRun,
    register() {
      shell.lifecycle.beforeQuit(() => {
        quitting = true;
        denyAll();
      });
    },
  };
}
