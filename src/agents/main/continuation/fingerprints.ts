// Digests that prove that what a saved session saw is unchanged. They are stored, so their form must not drift.
import { sha256Hex } from '../../../base/main/hash.ts';
import type { ChatMessage } from '../../../conversations/records.ts';

/** A message as the page sent it: any field may be missing. */
export type SentMessage = Partial<Pick<ChatMessage, 'role' | 'content' | '_hidden' | '_mid'>>;

/** A history, which may have gaps. */
export type History = readonly (SentMessage | null | undefined)[];

/** The fingerprint of all that Codex got on its input for one turn. */
export interface RequestFingerprint {
  /** The digest of the trimmed text; empty for an empty one. */
  ph: string;
  /** Its length. */
  pl: number;
}

export const asText = (value: unknown): string => String(value ?? '');

export function sha256hex(value: unknown): string {
  return sha256Hex(asText(value));
}

export function huellaMsg(message: History[number]): string {
  return sha256Hex(`${asText(message?.role)}|${asText(message?.content)}`);
}

/** The identity of a message from turn to turn. */
export function claveMsg(message: History[number]): string {
  return message?._mid ? `mid:${message._mid}` : `h:${huellaMsg(message)}`;
}

export function huellaPeticion(text: string): RequestFingerprint {
  const trimmed = text.trim();
  return { ph: trimmed && sha256Hex(trimmed), pl: trimmed.length };
}
