// What a chat's saved Codex thread has not seen yet: messages, and notes whose content changed.
import { anotaDiagSesion } from '../../../accounts/main/session-log.ts';
import { sha256hex } from '../../../agents/main/continuation/fingerprints.ts';
import { type CodexThreadEntry, deltaTolerante, histSha } from '../../../agents/main/continuation/index.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { traceResume } from '../resume-trace.ts';
import type { Turn, TurnPrompt } from '../turn.ts';

/** After how many resumed turns a thread gets all notes anew, so that it keeps its attention on them. */
const ALL_NOTES_EVERY = 10;

type NoteDigests = NonNullable<CodexThreadEntry['dh']>;

/** What binds a thread, beside its history. */
export interface ThreadOwner {
  fp: string;
  cuenta: number;
}

export function noteDigests({ noteA, noteB, noteC }: TurnPrompt): NoteDigests {
  return { a: sha256hex(noteA), b: sha256hex(noteB), c: sha256hex(noteC) };
}

/** The messages that the thread lacks. Null when it cannot be continued; the diagnosis log then tells why. */
export function unseenMessages(
  context: MainContext,
  { convId, messages }: Turn,
  entry: CodexThreadEntry | undefined,
  { fp, cuenta }: ThreadOwner,
): ChatMessage[] | null {
  const guard = { ev: 'guard', convId, hasEntry: !!entry, length: messages.length };
  if (!entry) {
    traceResume(context, guard);
    return null;
  }

  const { prevLen, awaitingReply } = entry;
  const reply = messages[prevLen];
  const holds = {
    huella: entry.fp === fp,
    largo: messages.length === prevLen + 2,
    cuenta: (Number(entry.cuenta) || 0) === cuenta,
    rol: reply?.role === 'assistant' && messages[prevLen + 1]?.role === 'user',
    respuesta: !!reply && sha256hex(reply.content) === entry.replyHash,
    historia: histSha(messages, prevLen) === entry.sig,
  };
  traceResume(context, {
    ...guard,
    prevLen,
    fpMatches: holds.huella,
    role: reply?.role,
    replyMatches: holds.respuesta,
    awaitingReply,
  });
  if (Object.values(holds).every(Boolean)) return messages.slice(prevLen + 1);

  const delta = holds.huella && holds.cuenta ? deltaTolerante(entry, messages) : null;
  anotaDiagSesion(context, { casa: 'codex', ...(delta ? { reanudaTolerante: delta.length } : { guardaNo: holds }) });
  return delta;
}

/** The end of a resumed prompt, and the count to save with the thread. */
export function unseenNotes(
  entry: CodexThreadEntry,
  prompt: TurnPrompt,
  dh: NoteDigests,
): { notes: string; sinceFull: number } {
  const resumed = (entry.sinceFull ?? 0) + 1;
  const seen = resumed < ALL_NOTES_EVERY ? entry.dh : undefined;
  const unlessSeen = (digest: keyof NoteDigests, note: string) => (seen?.[digest] === dh[digest] ? '' : note);
  const notes = [
    prompt.lang ? prompt.langNote : unlessSeen('a', prompt.langNote),
    unlessSeen('a', prompt.noteA),
    unlessSeen('b', prompt.noteB),
    unlessSeen('c', prompt.noteC),
    prompt.tailT,
  ];
  return { notes: notes.join(''), sinceFull: seen ? resumed : 0 };
}
