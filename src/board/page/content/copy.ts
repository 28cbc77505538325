/*
 * Puts what is selected in a rich field on the clipboard: a chosen picture as an image, anything
 * else as plain text and html. A picture has to wait for the clipboard, so a cut removes it only
 * after the copy succeeded and if it still stands in a visible field. Text is written into the
 * event itself and can be deleted at once.
 */
import { attemptAsync } from '../../../base/answer.ts';
import { showToast } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';
import { _kbCaretSnap, deleteNode } from './caret.ts';
import { decodedPath, isFileUrl, storedSource } from './files.ts';
import { ownHtml } from './own-html.ts';
import { selectedImage } from './pictures.ts';

const COPIED = 'Imagen copiada';
const NOT_COPIED = 'No he podido copiar la imagen';

async function drawn(image: HTMLImageElement): Promise<Blob> {
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
  canvas.getContext('2d')?.drawImage(image, 0, 0);
  return canvas.convertToBlob({ type: 'image/png' });
}

async function copyPicture(image: HTMLImageElement): Promise<boolean> {
  const source = storedSource(image);
  const copied = await attemptAsync(async () => {
    if (isFileUrl(source)) return (await outside.api.clipWriteImage(decodedPath(source) ?? source)).ok;
    // The item takes the promise of the blob, so `write` is called without waiting for the
    // drawing.
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': drawn(image) })]);
    return true;
  });
  showToast(copied ? COPIED : NOT_COPIED);
  return copied === true;
}

/** Copies or cuts in a rich field. `save` is absent where nothing may be cut. */
export async function kbEditorCopy(event: ClipboardEvent, host: HTMLElement, save?: () => void): Promise<void> {
  const isCut = event.type === 'cut';
  if (isCut && !save) return event.preventDefault();
  const image = selectedImage(host);
  if (image) {
    // This must come before the first wait: once the event is over, the browser's own copy can no
    // longer be stopped.
    event.preventDefault();
    // Meanwhile the field may have been closed.
    if (!(await copyPicture(image)) || !isCut || !image.isConnected || !host.checkVisibility()) return;
    deleteNode(host, image);
    save?.();
    return;
  }
  const range = _kbCaretSnap(host);
  if (!range || range.collapsed || !event.clipboardData) return;
  event.preventDefault();
  const copied = range.cloneContents();
  // The selection's string has line breaks between blocks, which `textContent` would run together.
  event.clipboardData.setData('text/plain', String(getSelection()) || (copied.textContent ?? ''));
  event.clipboardData.setData('text/html', ownHtml(copied));
  if (!isCut) return;
  // The browser can take back what its own command deletes.
  document.execCommand('delete');
  save?.();
}
