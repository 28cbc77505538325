import type { ModelId } from '../accounts/records.ts';
import type {} from '../bridge/channels.ts';
import type {
  LeftTurn,
  ProgressEvent,
  RunDecision,
  RunQuestion,
  SubtaskAnswer,
  SubtaskConfig,
  TurnAnswer,
  TurnRequest,
} from './records.ts';

declare module '../bridge/channels.ts' {
  interface Invokes {
    'chat:send'(request: TurnRequest): TurnAnswer;
    /** `sha`: the SHA-256, in lower-case hexadecimal, of the reply as the page stored it. */
    'chat:reply-stored'(receipt: { convId: string; sha: string; reqId: string }): { ok: true };
    /** The turns that this page did not begin. It asks for them once, before it opens a chat. */
    'chat:left'(): LeftTurn[];
    /** The answer of a turn that another page began, once it has one. Null when nobody knows of the turn. */
    'chat:answer'(reqId: string): TurnAnswer | null;
    /** The requests that run. Null on an error, because an empty list would tell the page that nothing runs. */
    'zuv:live-reqs'(): string[] | null;
    /** One call without tools. The time limit is held between 1.5 and 20 s. */
    'subtask:estimate'(call: { prompt: string; model: ModelId; timeoutMs?: number }): SubtaskAnswer;
  }

  interface Sends {
    'chat:abort'(reqId: string, reason?: string): void;
    /** The turn's end is on disk, or its chat is gone: nothing of it has to be kept. */
    'chat:stored'(reqId: string): void;
    'subtask:config'(config: SubtaskConfig): void;
    /** One channel for each question of `run:ask`, heard once. */
    [channel: `run:decision:${string}`]: (decision: RunDecision) => void;
  }

  interface Events {
    'chat:progress': ProgressEvent;
    'chat:compacted': { convId: string };
    'run:ask': RunQuestion;
    /** The question's turn was stopped, so no answer counts any more. */
    'run:withdrawn': { id: string };
  }
}
