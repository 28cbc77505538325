import type { Attachment } from '../../../chat/records.ts';
import type { KanbanCard } from '../../records.ts';

/** A card's content as plain text on one line. `cap`: how many characters of the HTML to look at. */
export function kbText(html: string, cap?: number): string {
  const template = document.createElement('template');
  template.innerHTML = cap === undefined ? html : html.slice(0, cap);
  return (template.content.textContent ?? '').replace(/\s+/g, ' ').trim();
}

/** The files that the content names: its pictures, then its chips. */
export const kbFilePaths = (_html: string): string[] => [];

/** The card's pictures, each as a file of the message's own. */
export const kbCardAttachments = async (_card: KanbanCard): Promise<Attachment[]> => [];

/** Keeps the caret in view after a change. */
export function kbSeguirCaret(_host: HTMLElement): void {}
