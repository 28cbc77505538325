import type { ChatHost } from '../conversations/live/host.ts';

/** One turn of a chat, from its start until its panel is free. Its steps hand nothing on but through it. */
export interface ChatTurn {
  readonly host: ChatHost;
  readonly reqId: string;
  /** `keys().turn` as it was at the start. */
  readonly chatKey: string | null;
  /** `_turnGen` of the panel while the turn has it. */
  readonly generation: number;
  /** `_silentRestart` of the panel as the answer found it: the stuck watch cut the turn, to run it again without a note. */
  readonly silentRestart?: boolean;
  /**
   * Whether the turn still has its panel: not once that was closed or stopped by the user, or has another chat, another
   * turn or other tasks. Asked after every wait: a turn that lost its panel writes nothing more.
   */
  owns(): boolean;
  /** What its directives did, in short texts. One that failed begins with "⚠". */
  readonly actions: string[];
  /**
   * What its directives leave for the moment when the reply is stored and its panel free, before the next message
   * begins.
   */
  readonly afterwards: (() => void)[];
}

/** What a turn's answer tells of its effects. Every answer that crosses the bridge fits. */
export interface TurnEffects {
  error?: string;
  aborted?: boolean;
  actions?: string[];
  /** What was refused to the agent, or still ran when its turn ended. */
  notDone?: string[];
  hadAction?: boolean;
  /** False when it may have acted. */
  safeToReplay?: boolean;
}
