// Tells a chat why its turn has not begun. Several agents may run for one turn: while one of them works, so does the turn.
import { houseName, houseOf } from '../../../accounts/houses.ts';
import type { Provider } from '../../../accounts/records.ts';
import { attempt } from '../../../base/answer.ts';
import type { Cancel, Clock } from '../../../base/clock.ts';
import type { RunProgress } from '../../records.ts';
import { waits } from '../../waits.ts';
import { raizDe } from '../running-turns.ts';

/** Why a run waits while its program is installed or updated. */
export const preparing = (house: Provider) => `Se está preparando ${houseName(houseOf(house))}`;

/** A run as far as its chat hears of its wait. */
export interface WaitingRun {
  reqId?: string;
  onProgress?(progress: RunProgress): void;
}

export interface ToldWait {
  /** The run waits for this reason, as the user reads it. */
  waitsFor(reason: string): void;
  goesOn(): void;
  /** Forgets the run. The chat of a turn that was stopped hears nothing more. */
  end(isStopped: boolean): void;
}

interface WaitingTurn {
  /** Why each of its runs waits, the newest reason last; empty for one at work. */
  reasons: Map<WaitingRun, string>;
  /** All of them lead to its chat, but one may keep what a run tells of itself. */
  listeners: Set<WaitingRun['onProgress']>;
  told: string;
  cancel?: Cancel;
}

/** What the whole turn waits for; empty when it does not. */
function reasonOf({ reasons }: WaitingTurn): string {
  const each = [...reasons.values()];
  return each.includes('') ? '' : (each.at(-1) ?? '');
}

function tell(turn: WaitingTurn): void {
  turn.cancel?.();
  turn.cancel = undefined;
  const reason = reasonOf(turn);
  if (reason === turn.told) return;
  turn.told = reason;
  for (const listener of turn.listeners) attempt(() => listener?.({ tokens: 0, waits: reason }));
}

export function createToldWaits(clock: Clock): (run: WaitingRun) => ToldWait {
  const turns = new Map<string, WaitingTurn>();

  /** Tells the chat, but nothing of a wait that is over at once. */
  function look(turn: WaitingTurn): void {
    if (turn.told || !reasonOf(turn)) tell(turn);
    else turn.cancel ??= clock.after(waits.untoldWait, () => tell(turn));
  }

  return (run) => {
    const root = raizDe(run.reqId ?? '');

    function note(reason: string): void {
      const turn: WaitingTurn = turns.get(root) ?? { reasons: new Map(), listeners: new Set(), told: '' };
      if (!root || turn.reasons.get(run) === reason) return;
      turns.set(root, turn);
      turn.listeners.add(run.onProgress);
      turn.reasons.delete(run);
      turn.reasons.set(run, reason);
      look(turn);
    }

    return {
      waitsFor: note,
      goesOn: () => note(''),
      end(isStopped) {
        const turn = turns.get(root);
        if (!turn?.reasons.delete(run)) return;
        if (turn.reasons.size === 0) turns.delete(root);
        if (isStopped) turn.cancel?.();
        else look(turn);
      },
    };
  };
}
