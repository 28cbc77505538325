// What the parts of loops call of each other. Looked into only when something happens.
import type { Answer } from '../base/answer.ts';
import type { TurnAnswer, TurnRequest } from '../turns/records.ts';
import type { Memories } from './live/memory.ts';
import type { Loop, LoopRun, LoopSettings } from './records.ts';

export interface LoopWish extends Partial<LoopSettings> {
  /** The workspace whose file is to hold it. */
  folder?: string | null;
}

export interface LoopList {
  /** The loops of every scope: the only live copy, changed in place. */
  readonly LOOPS: Loop[];
  /**
   * Reads the files of all scopes, also again, and brings in what the list lacks. Never rejects. Until it has succeeded,
   * nothing is written over them. A workspace that joins is read by itself.
   */
  load(): Promise<void>;
  /** Tries again what could not be read or saved, and reads what has joined. Does nothing most of the time. */
  keepUp(): void;
  /** Sends what no save has taken yet. The page is ending. */
  flush(): void;
  saveLoops(): Promise<Answer>;
  createLoop(wish: LoopWish): Loop;
  /** Whether the loop is on, and was not deleted: what its pass learns may be written to it. */
  isAlive(loop: Loop): boolean;
  /** Whether the loop has its workspace. One whose workspace was deleted rests until its folder has one again. */
  hasWorkspace(loop: Loop): boolean;
  /** Whether the loop came with a workspace, or has reached it later, and the user has yet to let it in. */
  mustWait(loop: Loop): boolean;
  /**
   * Whether a pass may begin. False also while the user is still to be asked about the loop's workspace. Their own
   * click on the loop is a yes for it.
   */
  mayBegin(loop: Loop, byUser: boolean): boolean;
  /** Only the user's own hand lets a loop run that waits for his yes. */
  switchLoop(loop: Loop, isOn: boolean, byUser?: boolean): void;
  /** Changes settings. While a pass runs the edit waits, so that no pass mixes two tasks. */
  editLoop(loop: Loop, edit: Partial<LoopSettings>): 'done' | 'waits';
  applyPendingLoopEdit(loop: Loop): void;
  /** Deletes loops, and ends their passes. The answer brings them back to their places. */
  deleteLoops(loops: readonly Loop[]): () => void;
}

export interface LoopPasses {
  /** Runs a pass. Resolves when it is over, and never rejects. `manual` skips the gate. */
  runLoop(loop: Loop, manual?: boolean): Promise<void>;
  /** Ends the gate or the agents of the loop's pass. */
  abortLoopReqs(loop: Loop): void;
  /** What a pass sends: in short, and word by word. */
  loopBackstage(loop: Loop): string;
  loopBackstageFull(loop: Loop): Promise<string>;
}

export interface LoopAgents {
  /** Sends one message to an agent of its own. Rejects when the call itself fails. */
  ask(request: TurnRequest): Promise<TurnAnswer>;
  /** Looks after those at work. Once a minute, or their silence counts as the computer's sleep. */
  look(): void;
  /** Why nobody has begun to work for the loop's pass. */
  reasonToWait(loop: Loop): string | undefined;
}

export interface LoopParts {
  agents: LoopAgents;
  list: LoopList;
  memories: Memories;
  passes: LoopPasses;
  /** Starts what is due. */
  loopTick(): void;
  /**
   * Tells the loop agent's chat how a pass ended. `saysAll`: the note needs no further words. Never throws.
   */
  loopReport(loop: Loop, state: LoopRun['state'], note: string, saysAll?: boolean): void;
}
