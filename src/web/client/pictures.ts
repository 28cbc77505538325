// Pictures in a rich text: a click selects one, which can then be copied, cut and deleted.
import { pictureAfter } from '../../board/picture-keys.ts';
import { deleteNode, richTextOf, select, selectedIn } from './rich-text.ts';

const SELECTED = 'kb-img-sel';

const NOT_COPIED = 'No se pudo copiar la imagen';

type Save = (text: HTMLElement) => Promise<unknown>;

/**
 * The picture that is selected by itself. There is none while words or others are selected, too, nor once a key has
 * taken the caret elsewhere.
 */
export function selectedPicture(text: HTMLElement): HTMLImageElement | undefined {
  const selection = getSelection();
  const image = text.querySelector<HTMLImageElement>(`img.${SELECTED}`);
  if (!image || !selection?.containsNode(image) || String(selection).trim() !== '') return undefined;
  const isWithOthers = [...text.querySelectorAll('img')].some((one) => one !== image && selection.containsNode(one));
  return isWithOthers ? undefined : image;
}

function selectAsPicture(image: Element): void {
  image.classList.add(SELECTED);
  const range = document.createRange();
  range.selectNode(image);
  select(range);
}

function deselect(text: HTMLElement | undefined): void {
  for (const image of text?.querySelectorAll(`.${SELECTED}`) ?? []) image.classList.remove(SELECTED);
}

/** Whether the click was for a picture. Any other ends the selection of one. */
export function selectPicture({ target }: Event): boolean {
  const text = richTextOf(target);
  deselect(text);
  if (!text || !(target instanceof HTMLImageElement)) return false;
  text.focus({ preventScroll: true });
  selectAsPicture(target);
  return true;
}

/** Whether the key has taken the selected picture away. Any other that types goes on behind it. */
export function followPictureKey(event: KeyboardEvent, text: HTMLElement): boolean {
  const after = pictureAfter(event);
  if (after === 'selected') return false;
  const image = selectedPicture(text);
  deselect(text);
  if (!image) return false;
  if (after === 'gone') {
    deleteNode(text, image);
    return true;
  }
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

const isSame = (one: Range, other: Range) =>
  [Range.START_TO_START, Range.END_TO_END].every((ends) => one.compareBoundaryPoints(ends, other) === 0);

/**
 * Puts a picture back where it was. `left` is what was selected once it was gone; what the user has selected since
 * stays so.
 */
function putBack(image: Element, text: HTMLElement, place: Range, left: Range | undefined): void {
  const now = selectedIn(text)?.cloneRange();
  const isUntouched = document.activeElement === text && now && left && isSame(now, left);
  const isSelected = isUntouched && image.classList.contains(SELECTED);
  const isBehind = now?.compareBoundaryPoints(Range.START_TO_START, place) === 0;
  place.insertNode(image);
  image.classList.remove(SELECTED);
  if (isSelected) {
    selectAsPicture(image);
  } else if (isBehind) {
    now.setStartAfter(image);
    select(now);
  }
}

/** Takes a picture out of its text. `save` answers once the server has the text without it. */
async function removeEditorImage(image: Element, save: Save): Promise<void> {
  const text = richTextOf(image);
  if (!text?.isConnected) throw new Error('Imagen fuera del editor');
  const place = document.createRange();
  place.setStartBefore(image);
  place.collapse(true);
  deleteNode(text, image);
  const left = selectedIn(text)?.cloneRange();
  try {
    await save(text);
  } catch (error) {
    if (!image.isConnected) putBack(image, text, place, left);
    throw error;
  }
}

/** Copies a picture, and cuts it if asked to. `current` throws when it may no longer be cut. */
export async function copySelectedImage(
  image: HTMLImageElement,
  cut: boolean,
  save: Save,
  current: () => void = () => {},
): Promise<void> {
  // The browser lets this begin only within the press of the key, so the picture may come later.
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': pngOf(image) })]);
  if (!cut) return;
  current();
  // Meanwhile the picture's text may have been closed: no caret goes there, and the one elsewhere would be lost.
  const isClosed = richTextOf(image)?.getClientRects().length === 0;
  if (image.isConnected && !isClosed) await removeEditorImage(image, save);
}
