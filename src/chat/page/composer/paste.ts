import { type Answer, attemptAsync } from '../../../base/answer.ts';
import { allLivePanels, type ChatPanel, keepDraftFor } from '../../../conversations/page/panels/index.ts';
import { showSentence, t } from '../../../ui/page/index.ts';
import { isImageName } from '../../image-names.ts';
import type { Attachment } from '../../records.ts';
import { outside } from '../outside.ts';
import { renderAttachs } from './chips.ts';

const IS_FOLDER = 'Una carpeta no se puede adjuntar. Adjunta sus archivos o escribe su ruta.';
/** What the browser calls every picture that has no name. */
const NAMELESS = 'image.png';

export const pasteState = {
  /** When a handler, here or elsewhere, last took a paste: whoever comes later must not attach it again. */
  lastPasteHandled: 0,
};

/** The chat that a paste is for. Its panel may show another one by the time that the files are copied. */
type Paste = Pick<ChatPanel, 'convId'> & { panel: ChatPanel };

const pastesUnderWay = new Set<Paste>();

/** Whether a paste is still being attached. A message that left now would go without it. */
export const isPasting = (panel: ChatPanel) => [...pastesUnderWay].some((paste) => paste.panel === panel);

export function whyNotAttached(copy: Answer<Attachment> | undefined): string {
  const error = copy?.ok === false ? copy.error : '';
  if (error === 'IS_FOLDER') return IS_FOLDER;
  // A file that is copied by its path fails with the system's own words.
  return t(/no.space/i.test(error) ? 'attachNoSpace' : 'attachFail');
}

async function attach({ panel, convId }: Paste, makeCopy: () => Promise<Answer<Attachment>>): Promise<void> {
  if (panel._disposed) return;
  const copy = await attemptAsync(makeCopy);
  if (panel._disposed) return;
  if (!copy?.ok) {
    showSentence(whyNotAttached(copy));
    return;
  }
  const attachment = { name: copy.name, path: copy.path };
  const isElsewhere = convId && convId !== panel.convId;
  const holder = isElsewhere ? allLivePanels().find((other) => other.convId === convId) : panel;
  if (holder) {
    holder.attachments.push(attachment);
    renderAttachs(holder);
  } else if (convId) {
    keepDraftFor(convId, { text: '', attachments: [attachment] });
  }
}

export function addAttachment(panel: ChatPanel, name: string, data: Uint8Array): Promise<void> {
  return attach({ panel, convId: panel.convId }, () => outside.api.saveAttachment(name, data));
}

function pastedName(mediaType: string): string {
  const extension = mediaType.split('/')[1]?.replace(/[^a-z0-9]/gi, '');
  return `pasted-${outside.clock.now()}.${extension || 'bin'}`;
}

async function copyOfPath(path: string): Promise<Answer<Attachment>> {
  const { api } = outside;
  const name = path.slice(path.lastIndexOf('/') + 1);
  const data = isImageName(name) && (await attemptAsync(() => api.readFileBuffer(path)));
  return data ? api.saveAttachment(name, data) : api.attachFromPath(path);
}

async function copyOfFile(file: File): Promise<Answer<Attachment>> {
  const name = file.name && file.name !== NAMELESS ? file.name : pastedName(file.type);
  return outside.api.saveAttachment(name, new Uint8Array(await file.arrayBuffer()));
}

/** Attaches from one source alone: the copied files themselves, else the event's data, else a bare picture. */
async function attachPasted(paste: Paste, files: File[]): Promise<void> {
  const { api } = outside;
  const paths = (await attemptAsync(() => api.clipFiles())) ?? [];
  if (paths.length > 0) {
    for (const path of paths) await attach(paste, () => copyOfPath(path));
  } else if (files.length > 0) {
    for (const file of files) await attach(paste, () => copyOfFile(file));
  } else {
    const image = await attemptAsync(() => api.readClipboardImage());
    if (image?.ok) await attach(paste, () => api.saveAttachment(pastedName('image/png'), image.data));
  }
}

async function take(panel: ChatPanel, files: File[]): Promise<void> {
  const paste = { panel, convId: panel.convId };
  pastesUnderWay.add(paste);
  await attachPasted(paste, files).finally(() => pastesUnderWay.delete(paste));
}

/** Attaches what the clipboard holds, after a press of the paste key that no event followed. */
export async function pasteWithoutEvent(panel: ChatPanel): Promise<void> {
  // Whoever pastes text where none can go means no picture that came along with it.
  if (await attemptAsync(() => outside.api.clipRead())) return;
  pasteState.lastPasteHandled = outside.clock.now();
  await take(panel, []);
}

export async function handlePaste(panel: ChatPanel, event: ClipboardEvent): Promise<void> {
  pasteState.lastPasteHandled = outside.clock.now();
  // The event gives up its data, and its default, at the first wait.
  const items = [...(event.clipboardData?.items ?? [])].filter(({ kind }) => kind === 'file');
  const files = items.flatMap((item) => item.getAsFile() ?? []);
  if (items.length > 0) event.preventDefault();
  // The middle button pastes the selection: whatever the clipboard holds then has nothing to do with it.
  else if (event.clipboardData?.getData('text/plain')) return;
  await take(panel, files);
}
