// Puts the computer to sleep once every agent has finished, when the user has asked for that.
import { attemptAsync } from '../../../base/answer.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { esperaPropia } from '../../../conversations/unanswered.ts';
import { waitsForUser } from '../../../outcome/relays.ts';
import { hasOpenTask } from '../chat-state.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

const ARMED = 'Dormiré el Mac cuando todos los agentes terminen';
const ASLEEP = 'Todos los agentes libres — durmiendo el Mac…';

/** How many looks in a row must find no work: between two turns of a chat nothing works for a moment. */
const IDLE_LOOKS = 4;

export function createSleep({ api, chats, toast, isLoopRunning }: RunnerPorts, { newcomers, runs, stops }: Parts) {
  let _sleepWhenIdle = false;
  let _sleepIdleTicks = 0;

  /**
   * Whether a chat has work left. A task that waits to go on by itself is not finished, nor is a long one between two
   * pushes.
   */
  function hasWork(host: ChatHost): boolean {
    const { panel } = host;
    const isQueued = panel.queue.length > 0 && !waitsForUser(host) && !newcomers.holds(host);
    if (panel.busy || isQueued) return true;
    const goesOn = panel._planTimer || ((esperaPropia(panel) || panel._cliIntento?.enCurso) && hasOpenTask(host));
    return Boolean(goesOn) && !stops.isUserStopped(host);
  }

  const isWorkLeft = () => runs.finalizing() > 0 || isLoopRunning?.() || chats.all().some(hasWork);

  return {
    arm(): void {
      _sleepWhenIdle = true;
      _sleepIdleTicks = 0;
      toast(ARMED);
    },

    look(): void {
      _sleepIdleTicks = _sleepWhenIdle && !isWorkLeft() ? _sleepIdleTicks + 1 : 0;
      if (_sleepIdleTicks < IDLE_LOOKS) return;
      _sleepWhenIdle = false;
      toast(ASLEEP);
      void attemptAsync(() => api.systemSleep());
    },
  };
}
