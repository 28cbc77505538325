// While some of a turn's work waits on the user, the rest of it goes on.
import type { Clock } from '../../base/clock.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { OutcomeParts } from '../ports.ts';
import { taskKey } from '../tasks/kinds.ts';
import type { ChatTurn } from '../turn.ts';

/** How long the user may read the question before the chat is at work again. */
const PAUSE_MS = 500;
const NOTE =
  '[Continue only the remaining executable tasks. Tasks marked _taskWaitingUser require the user and must not be ' +
  'retried. Restate valid earlier units for each executable task inside its delivery block if their ownership was not ' +
  'marked; never repeat already executed actions.]';

export function createGoingOn({ clock }: { clock: Clock }, parts: OutcomeParts) {
  function noteFor({ host }: ChatTurn, turnTasks: readonly ChatMessage[]): ChatMessage {
    const waiting = turnTasks.flatMap((task) => task._taskWaitingUser?.ids ?? []);
    const cardIds = parts.tasks.turnoCardIds(host.panel, turnTasks, true);
    return {
      role: 'user',
      content: NOTE,
      ts: clock.now(),
      _hidden: true,
      _sigueTarjetas: cardIds.filter((id) => !waiting.includes(id)),
      _duenos: turnTasks.map(taskKey).filter((key) => key !== undefined),
    };
  }

  return {
    /**
     * Adds the note that has the rest go on, if there is any. It comes before the pause is stored: a restart then finds
     * the note unanswered, and goes on from there.
     */
    addNote(turn: ChatTurn): ChatMessage | undefined {
      const history = turn.host.history();
      const turnTasks = turn.host.panel._turnTaskUsers ?? [];
      const note = noteFor(turn, turnTasks);
      const hasRest = parts.tasks.taskUsersForTurn([...history, note]).some((task) => turnTasks.includes(task));
      if (!hasRest) return undefined;
      history.push(note);
      return note;
    },

    /** Starts the turn for the note. False when nothing may go on by itself now. */
    goOn({ host, owns }: ChatTurn, note: ChatMessage, isStored: boolean): boolean {
      const { runs, stops } = parts;
      if (!isStored || !stops.autoTurnAllowed(host)) {
        host.history().splice(host.history().indexOf(note), 1);
        void host.save();
        return false;
      }
      clock.after(PAUSE_MS, () => {
        if (owns() && !host.panel.busy) runs.start(host, { automatic: true });
      });
      return true;
    },
  };
}
