// The Claude session of each chat's last clean turn, which its next turn continues while it is recent and small.
import type { ModelId } from '../../../accounts/records.ts';
import type { Clock } from '../../../base/clock.ts';
import type { RunResult } from '../../records.ts';
import { confirmReply, deltaTolerante, type SeenHistory, type StoredReply, seenHistory } from './delta.ts';
import type { History, SentMessage } from './fingerprints.ts';
import { digestAhead, histSha } from './history-digests.ts';
import { CRUCE_MAX_CTX, CRUCE_MAX_MS } from './notes.ts';

const MOST_CHATS = 500;

interface ClaudeSessionEntry extends SeenHistory {
  sid: string;
  at: number;
  model: ModelId;
  fp: string;
  /** The account that really ran it. */
  cuenta: number;
  /** The context size of its last call, in tokens. */
  ctx: number;
  /** How many messages it saw. */
  n: number;
  /** The CLI has exited cleanly, so its transcript is whole. */
  listo: boolean;
}

/** A session to continue. The driver looks at `cuenta` and `at` once more when it launches. */
export interface Cruce<Message = SentMessage> extends Pick<ClaudeSessionEntry, 'sid' | 'cuenta' | 'at'> {
  /** The messages that the session has not seen. */
  delta: Message[];
}

export interface ClaudeSessions {
  /**
   * Takes the chat's session, at once and whatever the answer: it serves one turn. Null means the whole prompt.
   * `fp` is the fingerprint of the turn's setting: mode, folder, language mandate, project instructions.
   */
  cruceClaude<Message extends SentMessage>(
    convId: string | undefined,
    model: ModelId,
    messages: readonly Message[],
    fp: string,
    cuenta?: number | string,
  ): Promise<Cruce<Message> | null>;
  /** Remembers the session of a run that answered `messages`, for the chat's next turn. Await `digestAhead` first. */
  apuntaCruce(
    convId: string | undefined,
    run: RunResult,
    model: ModelId,
    messages: History,
    fp: string,
    cuenta?: number | string,
    reqId?: string,
  ): void;
  replyStored(report: StoredReply): void;
}

export function createClaudeSessions(
  clock: Clock,
  sesionClaudeEnDisco: (sid: string) => Promise<boolean>,
): ClaudeSessions {
  const _sesionChat = new Map<string, ClaudeSessionEntry>();

  function isWorthContinuing({ listo, at, ctx }: ClaudeSessionEntry): boolean {
    return listo && clock.now() - at < CRUCE_MAX_MS && ctx > 0 && ctx < CRUCE_MAX_CTX;
  }

  return {
    async cruceClaude(convId, model, messages, fp, cuenta) {
      if (!convId) return null;
      const entry = _sesionChat.get(convId);
      _sesionChat.delete(convId);
      if (!entry || !isWorthContinuing(entry)) return null;
      if (entry.model !== model || entry.fp !== fp || entry.cuenta !== (Number(cuenta) || 0)) return null;
      await digestAhead(clock, messages);
      if (messages.length <= entry.n || histSha(messages, entry.n) !== entry.sig) return null;
      const delta = deltaTolerante(entry, messages);
      if (!delta || !(await sesionClaudeEnDisco(entry.sid))) return null;
      return { sid: entry.sid, delta, cuenta: entry.cuenta, at: entry.at };
    },

    apuntaCruce(convId, run, model, messages, fp, cuenta, reqId) {
      if (!convId || run.aborted || !run.sesion || !run.text?.trim() || messages.length === 0) return;
      const entry: ClaudeSessionEntry = {
        sid: run.sesion,
        at: clock.now(),
        model,
        fp,
        cuenta: Number(run.cuentaClaude ?? cuenta) || 0,
        ctx: run.ctxFinal ?? 0,
        n: messages.length,
        ...seenHistory(messages, run.text, reqId),
        listo: false,
      };
      _sesionChat.delete(convId);
      _sesionChat.set(convId, entry);
      const [oldest = ''] = _sesionChat.keys();
      if (_sesionChat.size > MOST_CHATS) _sesionChat.delete(oldest);
      run.cerrado?.then(
        (clean) => {
          entry.listo = clean;
        },
        () => {},
      );
    },

    replyStored(report) {
      confirmReply(_sesionChat.get(report.convId), report);
    },
  };
}
