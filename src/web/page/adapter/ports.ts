import type { Answer } from '../../../base/answer.ts';
import type { Clock } from '../../../base/clock.ts';
import type { Api } from '../../../bridge/api.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';

/** The page, as far as a browser that works in it from afar has to know it. */
export interface PagePorts {
  api: Pick<Api, 'webExecutionBlocked' | 'webSettleEffects'>;
  clock: Clock;
  /** Every chat that lives: those of all workspaces, the manager's and the loop agent's. */
  panels(): ChatPanel[];
  hostOf(panel: ChatPanel): ChatHost;
  /** Whether the chat has no place in the grid, and lives in page storage. */
  isOwn(panel: ChatPanel): boolean;
  /** Saves the chat as it stands, and counts as no activity. */
  checkpoint(panel: ChatPanel): Promise<Answer | undefined>;
  /** Saves what stands unsent in the composers. */
  saveDrafts(): boolean;
  stop(panel: ChatPanel): Promise<void>;
  /** Saves the board. True when the disk has it as it stands. */
  saveBoard(): boolean;
  /** Saves the messages that wait for agents. False when page storage refused. */
  saveQueues(): boolean;
  saveLayout(): void;
  /** Turns all loops off and ends their passes. Answers how many there are. */
  stopLoops(): number;
  isLoopRunning(): boolean;
  /** Fields that stay in the page while what they name changes, such as a board's name: each with what it names now. */
  sharedFields(): [field: HTMLElement, what: unknown][];
  /** What is open and could take an input that was meant for something else. Equal states give equal texts. */
  place(): unknown;
}
