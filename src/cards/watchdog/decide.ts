// What becomes of a card that was started. The first rule that holds decides.
import { KB_CIERRE_CAP, KB_VERIFY_CAP } from '../../board/lifecycle/budgets.ts';
import { LEFT_UNFINISHED } from '../../board/lifecycle/reasons.ts';
import type { KanbanCard } from '../../board/records.ts';
import { KB_ESPERA_WS_MAX, KB_NUDGE_CAP, LOAD_TICKS } from './limits.ts';
import { REASONS } from './texts.ts';

type Known = 'runState' | 'noAutoRecover' | 'revisarMotivo' | 'nudgeCount' | 'cierreCount' | 'verifyCount';

/** What the rules ask of a card. Each field is looked at only when a rule asks for it. */
export interface CardView {
  readonly card: Readonly<Pick<KanbanCard, Known>>;
  /** It stands in the done column. */
  readonly isDone: boolean;
  /** Play is still on its way with it. */
  readonly isDelivering: boolean;
  /** Its task waits for the user's answer. */
  readonly isAsking: boolean;
  /** Its agent left it unfinished more than once. The page ended before the board had that. */
  readonly isStalled: boolean;
  /** The user has stopped its agent, or closed its chat at work. */
  readonly isStopped: boolean;
  /** A turn works on it, or its agent is about to go on with it. */
  readonly isAtWork: boolean;
  /** It has no agent, or none that is left. */
  readonly isManagers: boolean;
  /** It names a workspace. */
  readonly isPlaced: boolean;
  /** The chat of its agent was deleted. */
  readonly isAgentGone: boolean;
  /** It stands in "En proceso", but was not started. */
  readonly isLeftAlone: boolean;
  /** Whether the chat that is to work it has its task. "elsewhere": another agent's chat has it. */
  readonly task: 'taken' | 'queued' | 'elsewhere' | 'unsent';

  /** The panel of its agent. */
  readonly panel: 'open' | 'loading' | 'none';
  /** The index has its agent's chat. Until it has loaded whole, a chat that it lacks may still exist. */
  readonly isInIndex: boolean;
  /** Ticks that it has waited for its agent's chat. */
  readonly loadTicks: number;
  /** A workspace has its agent. */
  readonly hasHome: boolean;
  /** It is in view and has its panels, so time brings no more. */
  readonly isHomeMounted: boolean;
  readonly isRebuilding: boolean;
  readonly mayBuildHome: boolean;
  /** For how long it has waited for that workspace. */
  readonly waited: number;

  /** "working": something goes on there, or will by itself. "held": by the user's draft, or by a missing folder. */
  readonly chat: 'free' | 'working' | 'held';
  /** All that its agent has to do waits for the user's answer, so the application may start no turn there. */
  readonly isWaiting: boolean;
  /** Neither grace, cooldown nor rest is left. */
  readonly isDue: boolean;
  /** The chat ends on a task that nobody has answered, and not on other cards' alone. */
  readonly isUnanswered: boolean;
  /** The turn that worked it last has failed. */
  readonly isInterrupted: boolean;
  /** The agent's last word says that it has finished. */
  readonly saysDone: boolean;
}

/** What the agent is told, in a turn that the application starts. */
export type Push = 'close' | 'verify' | 'nudge';

export type Action =
  | Push
  | 'forget'
  | 'leave'
  | 'end'
  | 'ask'
  | 'joinGroup'
  | 'deliver'
  | 'adopt'
  | 'drain'
  | 'stall'
  | 'hold'
  | 'awaitLoad'
  | 'buildHome'
  | 'awaitHome'
  | 'giveUpHome'
  | 'letWork'
  | 'pause'
  | 'rest'
  | 'finish'
  | 'resume';

/** The card goes to "Para revisar". */
export interface Park {
  reason: string;
  /** Its chat is to say so. */
  withLine: boolean;
}

const park = (reason: string): Park => ({ reason, withLine: true });

/** The board may have come from another computer before the chats. */
const withoutAgent = ({ loadTicks }: CardView) => (loadTicks < LOAD_TICKS ? 'awaitLoad' : park(REASONS.noAgent));

function withoutPanel(view: CardView): Action | Park {
  if (!view.isInIndex) return 'stall';
  if (view.panel === 'loading' && view.loadTicks < LOAD_TICKS) return 'awaitLoad';
  if (!view.hasHome) return park(REASONS.closed);
  if (view.isRebuilding) return 'leave';
  if (view.isHomeMounted) return park(REASONS.notOpened);
  if (view.mayBuildHome) return 'buildHome';
  return view.waited > KB_ESPERA_WS_MAX ? 'giveUpHome' : 'awaitHome';
}

/** What is done until the chat has taken the task. A nudge to one that has never seen it would make no sense. */
function untilTaken(view: CardView): Action | undefined {
  const { task } = view;
  if (task === 'unsent') return view.isDue ? 'deliver' : 'leave';
  if (task === 'elsewhere') return 'adopt';
  if (task === 'queued') return view.chat === 'working' ? 'letWork' : 'drain';
  return undefined;
}

function nextStep(view: CardView): Push | 'resume' | 'rest' | 'finish' {
  const { nudgeCount = 0, cierreCount = 0, verifyCount = 0 } = view.card;
  const mayNudge = nudgeCount < KB_NUDGE_CAP;
  if (view.isUnanswered) return mayNudge ? 'resume' : 'rest';
  if (view.isInterrupted) return mayNudge ? 'nudge' : 'rest';
  if (view.saysDone && cierreCount < KB_CIERRE_CAP) return 'close';
  return verifyCount < KB_VERIFY_CAP ? 'verify' : 'finish';
}

function besideAgent(view: CardView): Action {
  if (view.chat !== 'free') return view.chat === 'working' ? 'letWork' : 'hold';
  if (view.isWaiting && !['rest', 'finish'].includes(nextStep(view))) return 'hold';
  return view.isDue ? nextStep(view) : 'pause';
}

/** The manager works in no project, so it is given no card of one. */
function withManager(view: CardView): Action | Park {
  if (!view.isPlaced) return 'joinGroup';
  return view.isAtWork || !view.isDue ? 'leave' : park(LEFT_UNFINISHED);
}

export function decide(view: CardView): Action | Park {
  const { noAutoRecover, revisarMotivo, runState } = view.card;
  if (runState !== 'running') {
    // Whoever has put it back there knows.
    const isNews = view.isAgentGone && revisarMotivo !== REASONS.noAgent;
    return isNews && view.isLeftAlone ? withoutAgent(view) : 'forget';
  }
  if (view.isDone) return 'end';
  if (view.isDelivering) return 'leave';
  if (view.isAsking) return 'ask';
  if (view.isStalled) return park(LEFT_UNFINISHED);
  if (view.isStopped) return park(REASONS.stopped);
  // Its chat has told the user already.
  if (noAutoRecover) return view.isAtWork ? 'leave' : { reason: revisarMotivo || REASONS.failed, withLine: false };
  if (view.isAgentGone) return view.isAtWork ? 'leave' : withoutAgent(view);
  if (!view.isManagers && view.panel !== 'open') return withoutPanel(view);
  return untilTaken(view) ?? (view.isManagers ? withManager(view) : besideAgent(view));
}
