/*
 * Turns a card's pictures into attachments for a message. An embedded one is decoded and saved
 * under a name made of the card's id and its place, and one with a path is copied by the api; both
 * end as a name and a path.
 */
import { attemptAsync } from '../../../base/answer.ts';
import type { Attachment } from '../../../chat/records.ts';
import type { KanbanCard } from '../../records.ts';
import { outside } from '../outside.ts';
import { kbImagesOf } from './files.ts';

const EMBEDDED = /^data:image\/([^;,]*);base64,/i;

async function fileOf(path: string, cardId: string, place: number): Promise<Attachment | undefined> {
  const { api } = outside;
  const embedded = EMBEDDED.exec(path);
  if (embedded) {
    // `image/JPEG` gives `jpg`, and a type that is left empty falls back to `png` in the name.
    const type = embedded[1]
      ?.toLowerCase()
      .replace('jpeg', 'jpg')
      .replace(/[^a-z0-9]/g, '');
    const data = Uint8Array.fromBase64(path.slice(embedded[0].length));
    const saved = await api.saveAttachment(`kanban-${cardId || 'card'}-${place}.${type || 'png'}`, data);
    return saved.ok ? { name: saved.name, path: saved.path } : undefined;
  }
  if (/^data:/i.test(path)) return undefined;
  const copy = await api.attachFromPath(path);
  if (!copy.ok || !copy.path) return undefined;
  return { name: copy.name || path.slice(path.lastIndexOf('/') + 1) || `kanban-img-${place}`, path: copy.path };
}

/**
 * The card's pictures, each as a file of the message's own: whoever deletes the message's files leaves the card's alone.
 * One that cannot be had is left out.
 */
export async function kbCardAttachments(card: KanbanCard | null | undefined): Promise<Attachment[]> {
  const attachments: Attachment[] = [];
  for (const { path } of card ? kbImagesOf(card.content) : []) {
    // One at a time, since the place counts the pictures had so far: after a failure the next one
    // takes the same number.
    const attachment = await attemptAsync(() => fileOf(path, card?.id ?? '', attachments.length + 1));
    if (attachment) attachments.push(attachment);
  }
  return attachments;
}
