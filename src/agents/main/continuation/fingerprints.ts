// Digests that prove that what a saved session saw is unchanged. They are stored, so their form must not drift.
import { createHash, type Hash } from 'node:crypto';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { ChatMessage } from '../../../conversations/records.ts';

/** A message as the page sent it: any field may be missing. */
export type SentMessage = Partial<Pick<ChatMessage, 'role' | 'content' | '_hidden' | '_mid'>>;

/** A history, which may have gaps. */
export type History = readonly (SentMessage | null | undefined)[];

/** Of all that Codex got on its input for one turn. */
export interface RequestFingerprint {
  /** The digest of the trimmed text; empty for an empty one. */
  ph: string;
  /** Its length. */
  pl: number;
}

const asText = (value: unknown): string => String(value ?? '');

export function sha256hex(value: unknown): string {
  return sha256Hex(asText(value));
}

/** The lengths keep the digest unambiguous, whatever the texts hold. */
export function feedMessage(digest: Hash, message: History[number]): void {
  const role = asText(message?.role);
  const content = asText(message?.content);
  digest.update(`${role.length}:${role}|${content.length}:${content}\n`);
}

/** Of the first `n` messages. */
export function histSha(messages: History, n = messages.length): string {
  const digest = createHash('sha256');
  for (let at = 0; at < Math.min(n, messages.length); at++) feedMessage(digest, messages[at]);
  return digest.digest('hex');
}

export function huellaMsg(message: History[number]): string {
  return sha256Hex(`${asText(message?.role)}|${asText(message?.content)}`);
}

/** The identity of a message from turn to turn. */
export function claveMsg(message: History[number]): string {
  return message?._mid ? `mid:${message._mid}` : `h:${huellaMsg(message)}`;
}

/** Changes only when something that the user can see changes. */
export function firmaVisible(messages: History): string {
  return histSha(messages.filter((message) => !message?._hidden));
}

export function huellaPeticion(text: string): RequestFingerprint {
  const trimmed = text.trim();
  return { ph: trimmed && sha256Hex(trimmed), pl: trimmed.length };
}
