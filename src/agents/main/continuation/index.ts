// What lets a turn continue an earlier session of its CLI instead of sending everything again. A saved session serves
// once and only after a clean end; any doubt means the whole prompt.
import type { ModelId } from '../../../accounts/records.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { type ClaudeSessions, createClaudeSessions } from './claude-sessions.ts';
import { latestCodexMtime } from './codex-activity.ts';
import { createCodexThreads, type HilosCodex } from './codex-threads.ts';
import { confirmReply, type StoredReply } from './delta.ts';
import { createRestartMemory, type RestartMemory } from './restart.ts';
import { createTranscriptSearch } from './transcripts.ts';

export type { Cruce } from './claude-sessions.ts';
export type { CleanCodexRun, CodexThreadEntry, HilosCodex } from './codex-threads.ts';
export { deltaTolerante, type StoredReply } from './delta.ts';
export { digestAhead, histSha } from './history-digests.ts';
export { type ClaudeResumeEntry, type CutThread, conLoHechoT1, withEarlierWork } from './restart.ts';

export interface ContinuationPorts {
  /** The model's compatible house; nothing for any other model. */
  casaCompat(model: ModelId): unknown;
  /** The chat was deleted in this process. */
  isDead(convId: string): boolean;
}

export interface Continuation extends ClaudeSessions, RestartMemory {
  /** The Codex threads of the chats; also the conversation store's `ChatThreads`. */
  codexThreads: HilosCodex;
  /** Takes the page's report: the next turn knows a session's own reply by the form in which the page stored it. */
  replyStored(report: StoredReply): void;
  /** When Codex last wrote to a session file, in the application's home or also in the user's; 0 for never. */
  latestCodexMtime(ownOnly: boolean): Promise<number>;
}

export function createContinuation(context: MainContext, ports: ContinuationPorts): Continuation {
  const sesionClaudeEnDisco = createTranscriptSearch(context.services);
  const claude = createClaudeSessions(context.services.clock, sesionClaudeEnDisco);
  const codexThreads = createCodexThreads(context, ports);
  return {
    ...claude,
    ...createRestartMemory(context, { sesionClaudeEnDisco, casaCompat: (model) => ports.casaCompat(model) }),
    codexThreads,
    replyStored(report) {
      if (confirmReply(codexThreads.get(report.convId), report)) codexThreads.guarda();
      claude.replyStored(report);
    },
    latestCodexMtime: (ownOnly) => latestCodexMtime(context, ownOnly),
  };
}
