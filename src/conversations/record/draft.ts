import type { Attachment } from '../../chat/records.ts';

export interface Draft {
  text: string;
  attachments: Attachment[];
}

export const isFilled = ({ text, attachments }: Draft) => text !== '' || attachments.length > 0;

export const joinDrafts = (first: Draft, second: Draft | undefined): Draft => ({
  text: [first.text, second?.text].filter(Boolean).join('\n'),
  attachments: [...first.attachments, ...(second?.attachments ?? [])],
});

/**
 * Divides what a composer holds when its panel changes over to another chat. `atStart`: what it held when the user
 * asked for that chat. So much was written for the one that leaves; words that came since are meant for the next.
 */
export function splitDraft(atStart: string, now: string): { left: string; next: string } {
  if (!now.startsWith(atStart)) return { left: now, next: '' };
  return { left: atStart, next: now.slice(atStart.length) };
}
