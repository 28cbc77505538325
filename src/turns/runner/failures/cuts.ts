// A task that something outside it cut goes on, however often that happens. It is not done over: its agent is told what
// it had done.
import type { LiveChat } from '../../../conversations/live/chat.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { FailedTurn } from '../../records.ts';
import { waits } from '../../waits.ts';
import { hasOpenTask } from '../chat-state.ts';
import type { Failures, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { isRefusedRequest } from './kinds.ts';
import { hiddenNote, noteDone } from './notes.ts';
import { growingWait, wakeAfter } from './wake.ts';

/**
 * Puts the announcement above the note: a chat that ended on the agent's side would count as answered. The last cut's
 * gives way to it.
 */
function announce(history: ChatMessage[], note: ChatMessage, announcement: ChatMessage): void {
  const at = history.lastIndexOf(note);
  const isRepeated = Boolean(history[at - 1]?._reintento);
  history.splice(isRepeated ? at - 1 : at, isRepeated ? 1 : 0, announcement);
}

export function createCuts(
  { chats, clock, repaintOverview, onOnline }: RunnerPorts,
  { queue, repairs, runs, stops }: Parts,
): Pick<Failures, 'reanudaTrasCorteExterno' | 'start'> {
  /** How the cut task of a chat is put off anew. */
  const putOff = new WeakMap<LiveChat, (ms: number) => void>();

  const mayGoOn = (host: ChatHost) => stops.autoTurnAllowed(host, { counts: false });

  function goOn(host: ChatHost, answer: FailedTurn, note: ChatMessage, reason: string | undefined): void {
    // Something else answered it meanwhile.
    if (!mayGoOn(host) || !hasOpenTask(host)) {
      void queue.panelDrainOne(host);
      return;
    }
    if (reason) {
      const _reintento = host.panel._cortesExternos;
      const content = `${reason} Continúo yo solo desde donde se quedó.`;
      announce(host.history(), note, { ...hiddenNote(answer, content, clock.now()), _reintento });
      void host.save();
      repaintOverview();
    }
    runs.start(host, { automatic: true });
  }

  return {
    reanudaTrasCorteExterno(host, answer, reason) {
      const { panel } = host;
      const cuts = (panel._cortesExternos ?? 0) + 1;
      panel._cortesExternos = cuts;
      panel._rechazos = isRefusedRequest(answer.error) ? (panel._rechazos ?? 0) + 1 : 0;
      repairs.bumpRepairs(host.keys().repairs);
      if (!mayGoOn(host)) return false;

      const note = noteDone(host.history(), answer);
      void host.save();
      host.saveQueue();
      const goOnAfter = (ms: number) =>
        wakeAfter(clock, host, { timer: '_corteTimer', ms, reason }, () => goOn(host, answer, note, reason));
      putOff.set(panel, goOnAfter);
      goOnAfter(growingWait(waits.firstCut, 2, waits.longestCut, cuts));
      return true;
    },

    start() {
      // Whatever the cuts were called, most were the lost connection's.
      onOnline(() => {
        for (const { panel } of chats.all()) if (panel._corteTimer) putOff.get(panel)?.(waits.connectionBack);
      });
    },
  };
}
