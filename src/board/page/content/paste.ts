import { type Answer, attemptAsync } from '../../../base/answer.ts';
import { fileUrl } from '../../../base/paths.ts';
import { isImageName } from '../../../chat/image-names.ts';
import { pasteState, whyNotAttached } from '../../../chat/page/index.ts';
import type { Attachment } from '../../../chat/records.ts';
import { create, showSentence } from '../../../ui/page/index.ts';
import { hasWideBlanks, htmlOfTyped } from '../../live/html.ts';
import { outside } from '../outside.ts';
import { _kbCaretApply, _kbCaretSnap, _kbSettleScroll, changeAt, insertLines, scrollPlaceOf } from './caret.ts';
import { decodedPath, isFileUrl, storedSource } from './files.ts';
import { _kbRichFragment, chipOf, isOwnHtml } from './own-html.ts';
import { kbHydrateImages } from './pictures.ts';
import { inert } from './text.ts';

const FEW_LINES = 50;
const MANY_LINES = 3000;

export interface PasteTarget {
  host: HTMLElement;
  /** Saves the field, whose content was changed. */
  save(): void;
  /** Whether the field still shows what it did. Without it, that it is on the page is enough. */
  stands?(): boolean;
}

interface Paste extends Required<PasteTarget> {
  /** Where the selection was when the paste began. */
  caret: Range | undefined;
  /** The files that were made for this paste, and are nobody's if it is given up. */
  copies: string[];
}

async function copied(paste: Paste, make: () => Promise<Answer<Attachment>>): Promise<Attachment | undefined> {
  const copy = await attemptAsync(make);
  if (copy?.ok) paste.copies.push(copy.path);
  else showSentence(whyNotAttached(copy));
  return copy?.ok ? copy : undefined;
}

/** What a card shows for a file. Typing goes on behind a chip, not in it. */
function nodesOf({ name, path }: Attachment, isImage: boolean): Node[] {
  return isImage ? [create('img', { src: fileUrl(path) })] : [chipOf(path, name), new Text('\u00a0')];
}

function insert({ host, stands, save, caret, copies }: Paste, nodes: Node[]): void {
  if (!stands()) {
    for (const path of copies) void attemptAsync(() => outside.api.attachDelete(path));
    return;
  }
  if (nodes.length === 0) return;
  const place = scrollPlaceOf(host);
  const before = new Set(host.querySelectorAll('img'));
  const holder = create('div', {}, ...nodes);
  changeAt(host, caret, () => document.execCommand('insertHTML', false, holder.innerHTML));
  const images = [...host.querySelectorAll('img')].filter((image) => !before.has(image));
  kbHydrateImages(host);
  save();
  void _kbSettleScroll(host, place, images, stands);
}

async function insertOwn(paste: Paste, html: string): Promise<void> {
  const content = _kbRichFragment(html);
  for (const image of content.querySelectorAll('img')) {
    const source = storedSource(image);
    if (!isFileUrl(source)) continue;
    const path = decodedPath(source);
    // Two cards never share a file: either may delete its own.
    const copy = path && (await copied(paste, () => outside.api.attachFromPath(path)));
    if (copy) image.setAttribute('src', fileUrl(copy.path));
    else image.remove();
  }
  insert(paste, [...content.childNodes]);
}

async function insertCopiedFiles(paste: Paste, paths: string[]): Promise<void> {
  const nodes: Node[] = [];
  for (const path of paths) {
    const copy = await copied(paste, () => outside.api.attachFromPath(path));
    if (copy) nodes.push(...nodesOf(copy, isImageName(copy.name)));
  }
  insert(paste, nodes);
}

function nameOf({ name, type }: File): string {
  const extension = (type || 'application/octet-stream').split('/')[1]?.replace(/[^a-z0-9]/gi, '');
  return name || `kanban-${outside.clock.now()}.${extension || 'bin'}`;
}

async function insertFiles(paste: Paste, files: File[]): Promise<void> {
  const nodes: Node[] = [];
  for (const file of files) {
    const copy = await copied(paste, async () =>
      outside.api.saveAttachment(nameOf(file), new Uint8Array(await file.arrayBuffer())),
    );
    if (copy) nodes.push(...nodesOf(copy, file.type.startsWith('image/')));
  }
  insert(paste, nodes);
}

/**
 * Types a text at the caret, by commands that the browser can take back. They take seconds for very many lines, which
 * therefore go in without one.
 */
function typeText(host: HTMLElement, text: string): void {
  const lines = text.split(/\r\n?|\n/);
  if (lines.length <= FEW_LINES && !hasWideBlanks(text)) {
    document.execCommand('insertText', false, text);
    return;
  }
  const html = htmlOfTyped(lines);
  if (lines.length <= MANY_LINES) document.execCommand('insertHTML', false, html);
  else insertLines(host, inert(html), _kbCaretSnap(host));
}

function insertText({ host, save, stands, caret }: Paste, text: string): void {
  const place = scrollPlaceOf(host);
  _kbCaretApply(host, caret);
  typeText(host, text);
  save();
  void _kbSettleScroll(host, place, [], stands);
}

const pasteAt = (caret: Range | undefined, { host, save, stands = () => true }: PasteTarget): Paste => ({
  host,
  save,
  stands: () => host.isConnected && stands(),
  caret,
  copies: [],
});

/** Whether words are meant, and not the files beside them: an office program adds a picture of what it gives. */
const isOfWords = (text: string, html: string, hasFiles: boolean) =>
  text !== '' && (!hasFiles || Boolean(inert(html).textContent?.trim()));

/** The files that are let go. A folder is none, which the user is told. */
function filesIn(transfer: DataTransfer | null): File[] {
  const items = [...(transfer?.items ?? [])].filter(({ kind }) => kind === 'file');
  const files = items.filter((item) => !item.webkitGetAsEntry()?.isDirectory);
  if (files.length < items.length) showSentence(whyNotAttached({ ok: false, error: 'IS_FOLDER' }));
  return files.flatMap((item) => item.getAsFile() ?? []);
}

/**
 * Takes what is dragged in from elsewhere: files as their copies, all else as plain text, whatever pictures and local
 * files its HTML names.
 */
export async function kbEditorDrop(event: DragEvent, target: PasteTarget): Promise<void> {
  event.preventDefault();
  const { dataTransfer } = event;
  const [text = '', html = ''] = ['text/plain', 'text/html'].map((type) => dataTransfer?.getData(type));
  const hasFiles = Boolean(dataTransfer?.types.includes('Files'));
  const place = document.caretPositionFromPoint(event.clientX, event.clientY);
  const caret = document.createRange();
  if (place) caret.setStart(place.offsetNode, place.offset);
  const drop = pasteAt(caret, target);
  if (isOfWords(text, html, hasFiles)) insertText(drop, text);
  else await insertFiles(drop, filesIn(dataTransfer));
}

/**
 * Pastes into a rich field: what was copied in one as it is, files as pictures and chips, all else as plain text. It ends
 * when everything is in the field, or nothing is and no file is left over.
 */
export async function kbEditorPaste(event: ClipboardEvent, target: PasteTarget): Promise<void> {
  event.stopPropagation();
  event.preventDefault();
  const paste = pasteAt(_kbCaretSnap(target.host), target);
  // The event gives up its data at the first wait.
  const text = event.clipboardData?.getData('text/plain') ?? '';
  const html = event.clipboardData?.getData('text/html') ?? '';
  const items = [...(event.clipboardData?.items ?? [])].filter(({ kind }) => kind === 'file');
  const files = items.flatMap((item) => item.getAsFile() ?? []);

  pasteState.lastPasteHandled = outside.clock.now();
  if (isOwnHtml(html)) return insertOwn(paste, html);
  // The middle button pastes the selection: the files that the clipboard holds then have nothing to do with it.
  if (isOfWords(text, html, items.length > 0)) return insertText(paste, text);
  const paths = (await attemptAsync(() => outside.api.clipFiles())) ?? [];
  return paths.length > 0 ? insertCopiedFiles(paste, paths) : insertFiles(paste, files);
}
