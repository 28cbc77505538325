// Keeps a rolling summary of each long conversation, made in the background by a cheap model.
import { credencialDeProveedor, sesionSuscripcion } from '../../../accounts/main/turn-scope.ts';
import type { ClaudeDriver } from '../../../agents/main/claude/index.ts';
import type { Slots } from '../../../agents/main/slots/index.ts';
import { attemptAsync } from '../../../base/answer.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ChatThreads } from '../../../conversations/main/ports.ts';
import type { Spoken } from '../../transcript.ts';
import type { Subtasks } from '../subtasks.ts';
import { emptyPrefix, extendPrefix, type Prefix, prefixSig } from './signature.ts';
import { nextSlice } from './slice.ts';
import { type CompactionRecord, createCompactionStore, type Summary } from './store.ts';
import { type SummarizerPorts, summarize } from './summarizer.ts';

export type { CompactionRecord, Summary };

/** `take` and `put` are for the conversation store: the summary of a deleted chat goes with it. */
export interface Compaction extends ChatThreads<CompactionRecord> {
  /**
   * The stored summary, only when the messages that it covers are unchanged and at least one follows them. These are
   * read once, and in a later list only when others stand there, so none may change in place. Never rejects.
   */
  summaryOf(convId: string | undefined, messages: readonly Spoken[]): Promise<Summary | undefined>;
  /**
   * Folds more of the history into its summary, if a slot is to spare. Call it in the turn's credential scope: the
   * summarizer starts with the Claude credential that a child of that turn gets, or not at all. In a turn of another
   * house that is seldom a leased one, and so the user's own sign-in. Returns at once and never throws.
   */
  scheduleCompaction(convId: string | undefined, messages: readonly Spoken[], folder: string): void;
}

export interface CompactionPorts extends SummarizerPorts, Pick<ClaudeDriver, 'claudeReady'> {
  slots: Pick<Slots, 'sobraHuecoCli' | 'countChild' | 'whenCliIsQuiet'>;
  subtasks: Pick<Subtasks, 'subtaskOn' | 'subtaskModel'>;
  /** Whether the chat was deleted while this process ran. */
  isDead(convId: string): boolean;
}

/** What is summarized of a history. */
interface Covered {
  summary: string;
  prefix: Prefix;
}

/** How a record was last found, and the messages that it was compared with. */
interface Check {
  start: readonly Spoken[];
  covered: Covered | Promise<Covered>;
}

const nothingCovered = (): Covered => ({ summary: '', prefix: emptyPrefix() });

export function createCompaction(context: MainContext, ports: CompactionPorts): Compaction {
  const { clock } = context.services;
  const store = createCompactionStore(context);
  const _compactionLocks = new Set<string>();
  /** The chats that hold a lock and whose summary was taken meanwhile: their run must not bring it back. */
  const taken = new Set<string>();
  const checks = new WeakMap<CompactionRecord, Check>();

  /** What a record still covers. A history that was since edited, cut or merged has lost its summary. */
  async function check({ summary, summarizedCount, sig }: CompactionRecord, start: readonly Spoken[]) {
    if (summarizedCount > start.length) return nothingCovered();
    const prefix = await extendPrefix(clock, emptyPrefix(), start);
    return prefixSig(prefix) === sig ? { summary, prefix } : nothingCovered();
  }

  function coveredOf(convId: string, messages: readonly Spoken[]): Covered | Promise<Covered> {
    const record = store.get(convId);
    if (!record) return nothingCovered();
    const known = checks.get(record);
    const isWhole = known?.start.length === record.summarizedCount;
    if (isWhole && known.start.every((message, at) => message === messages[at])) return known.covered;
    const start = messages.slice(0, record.summarizedCount);
    const covered = check(record, start);
    checks.set(record, { start, covered });
    return covered;
  }

  const isWanted = (convId: string) =>
    ports.subtasks.subtaskOn('compact') && !ports.isDead(convId) && ports.slots.sobraHuecoCli();

  async function compact(convId: string, messages: readonly Spoken[], folder: string): Promise<void> {
    const credential = credencialDeProveedor('claude');
    const covered = await coveredOf(convId, messages);
    const slice = nextSlice(messages, covered.prefix.count);
    if (slice.length === 0) return;
    await ports.claudeReady();
    const summary = await ports.slots.whenCliIsQuiet('claude', () => {
      // Without the turn's credential the child would run on the user's own sign-in.
      const sameTurn = !sesionSuscripcion()?.ended && credencialDeProveedor('claude') === credential;
      if (!sameTurn || !isWanted(convId)) return '';
      return summarize(context, ports, {
        summary: covered.summary,
        slice,
        model: ports.subtasks.subtaskModel(),
        folder,
      });
    });
    if (!summary) return;
    const prefix = await extendPrefix(clock, covered.prefix, slice);
    if (taken.has(convId) || ports.isDead(convId)) return;
    const { count } = prefix;
    const record: CompactionRecord = {
      version: 1,
      summary,
      summarizedCount: count,
      sig: prefixSig(prefix),
      updatedAt: clock.now(),
    };
    store.put(convId, record);
    checks.set(record, { start: messages.slice(0, count), covered: { summary, prefix } });
    context.sendToPage('chat:compacted', { convId });
  }

  return {
    take(convId) {
      if (_compactionLocks.has(convId)) taken.add(convId);
      return store.take(convId);
    },
    put: store.put,
    async summaryOf(convId, messages) {
      const covered = convId ? await attemptAsync(() => coveredOf(convId, messages)) : undefined;
      if (!covered?.summary || covered.prefix.count === messages.length) return undefined;
      return { summary: covered.summary, summarizedCount: covered.prefix.count };
    },
    scheduleCompaction(convId, messages, folder) {
      if (!convId || _compactionLocks.has(convId) || !isWanted(convId)) return;
      _compactionLocks.add(convId);
      void attemptAsync(() => compact(convId, messages, folder)).then(() => {
        _compactionLocks.delete(convId);
        taken.delete(convId);
      });
    },
  };
}
