import type { Attachment } from '../../chat/records.ts';

export interface Draft {
  text: string;
  attachments: Attachment[];
}

/**
 * Divides what a composer holds when its panel changes over to another chat. `atStart`: what it held when the user
 * asked for that chat. So much was written for the one that leaves; words that came since are meant for the next.
 */
export function splitDraft(atStart: string, now: string): { left: string; next: string } {
  if (!now.startsWith(atStart)) return { left: now, next: '' };
  return { left: atStart, next: now.slice(atStart.length) };
}
