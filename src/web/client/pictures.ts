// Pictures in a rich text: a click selects one, which can then be copied, cut and deleted.
import { deleteNode, richTextOf, select } from './rich-text.ts';

const SELECTED = 'kb-img-sel';

const NOT_COPIED = 'No se pudo copiar la imagen';

type Save = (text: HTMLElement) => Promise<unknown>;

/** Not while words or others are selected, too. */
export function selectedPicture(text: HTMLElement): HTMLImageElement | undefined {
  const selection = getSelection();
  const image = text.querySelector<HTMLImageElement>(`img.${SELECTED}`);
  if (!image || String(selection ?? '').trim() !== '') return undefined;
  const isWithOthers = [...text.querySelectorAll('img')].some((one) => one !== image && selection?.containsNode(one));
  return isWithOthers ? undefined : image;
}

/** Whether the click was for a picture. Any other ends the selection of one. */
export function selectPicture({ target }: Event): boolean {
  const text = richTextOf(target);
  for (const image of text?.querySelectorAll(`.${SELECTED}`) ?? []) image.classList.remove(SELECTED);
  if (!text || !(target instanceof HTMLImageElement)) return false;
  text.focus({ preventScroll: true });
  target.classList.add(SELECTED);
  const range = document.createRange();
  range.selectNode(target);
  select(range);
  return true;
}

/** Whether the key has taken the selected picture away. Any other that types goes on behind it. */
export function followPictureKey({ key, ctrlKey, metaKey, altKey }: KeyboardEvent, text: HTMLElement): boolean {
  const image = selectedPicture(text);
  if (!image) return false;
  if (key === 'Backspace' || key === 'Delete') {
    image.classList.remove(SELECTED);
    deleteNode(text, image);
    return true;
  }
  // With one of these, the picture may be about to be copied.
  if (ctrlKey || metaKey || altKey) return false;
  image.classList.remove(SELECTED);
  const behind = document.createRange();
  behind.setStartAfter(image);
  select(behind);
  return false;
}

export async function pngOf(image: HTMLImageElement): Promise<Blob> {
  if (!image.complete) await image.decode();
  const { naturalWidth: width, naturalHeight: height } = image;
  if (width === 0 || height === 0) throw new Error('Imagen no disponible');
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  canvas.getContext('2d')?.drawImage(image, 0, 0);
  const png = await new Promise<Blob | null>((encoded) => canvas.toBlob(encoded, 'image/png'));
  if (!png) throw new Error(NOT_COPIED);
  return png;
}

/** `save` answers once the server has the text without the picture. */
async function removeEditorImage(image: Element, save: Save): Promise<void> {
  const text = richTextOf(image);
  if (!text?.isConnected) throw new Error('Imagen fuera del editor');
  deleteNode(text, image);
  await save(text);
}

/** `current` throws when the picture may no longer be cut. */
export async function copySelectedImage(
  image: HTMLImageElement,
  cut: boolean,
  save: Save,
  current: () => void = () => {},
): Promise<void> {
  // The browser lets it begin only within the press of the key, so the picture may come later.
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': pngOf(image) })]);
  if (!cut) return;
  current();
  if (image.isConnected) await removeEditorImage(image, save);
}
