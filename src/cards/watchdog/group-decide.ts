// What becomes of the cards that the manager works. They share what may be spent on them.
import { KB_DESCANSO_MAX } from '../../board/lifecycle/budgets.ts';
import { KB_NUDGE_CAP } from './limits.ts';
import type { Standing } from './standing.ts';

export interface GroupView {
  /** The watchdog has seen it before. */
  readonly isKnown: boolean;
  /** Neither grace, cooldown nor rest is left. */
  readonly isDue: boolean;
  readonly chat: Standing;
  /** All that the manager has to do waits for the user's answer, so the application may start no turn there. */
  readonly isWaiting: boolean;
  /** The turn that the group's last push began has failed. */
  readonly isInterrupted: boolean;
  /** Pushes since the last rest. */
  readonly pushes: number;
  readonly rests: number;
  /** A card has yet to be verified. */
  readonly hasUnverified: boolean;
}

export type GroupAction = 'meet' | 'leave' | 'letWork' | 'hold' | 'rest' | 'giveUp' | 'nudge' | 'verify' | 'finish';

export function decideGroup(view: GroupView): GroupAction {
  if (!view.isKnown) return 'meet';
  if (!view.isDue) return 'leave';
  if (view.chat !== 'free') return view.chat === 'working' ? 'letWork' : 'hold';
  const push = view.isWaiting ? 'hold' : view.isInterrupted ? 'nudge' : 'verify';
  if (!view.isInterrupted) return view.hasUnverified ? push : 'finish';
  if (view.pushes < KB_NUDGE_CAP) return push;
  return view.rests < KB_DESCANSO_MAX ? 'rest' : 'giveUp';
}
