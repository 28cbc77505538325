import type { TextParts } from '../base/text-changes.ts';
import type { BoardSaveRequest } from './channels.ts';

/** The answer to changes since a text that the store does not know. Nothing has happened then. */
export const UNKNOWN_TEXT = 'unknown_text';

/**
 * A save that carries the whole text in `value`, or what has changed in it. Later changes call this text by its
 * `textName`.
 */
export interface NamedSave extends BoardSaveRequest {
  changes?: { since: string; parts: TextParts };
  textName?: string;
}
