// The picture that a click selects in the card's content.
import { pictureAfter } from '../../picture-keys.ts';
import { deleteNode, select } from '../content/caret.ts';
import { selectedImage } from '../content/pictures.ts';

const SELECTED = 'kb-img-sel';

function clearMark(field: HTMLElement): void {
  for (const image of field.querySelectorAll(`.${SELECTED}`)) image.classList.remove(SELECTED);
}

export function selectImage(field: HTMLElement, { target }: Event): void {
  clearMark(field);
  if (!(target instanceof HTMLImageElement)) return;
  target.classList.add(SELECTED);
  const range = document.createRange();
  range.selectNode(target);
  select(range);
}

/** Whether the key took the picture away. Any other key that types goes on behind it. */
export function followImageKey(field: HTMLElement, event: KeyboardEvent): boolean {
  const after = pictureAfter(event);
  if (after === 'selected') return false;
  const image = selectedImage(field);
  clearMark(field);
  if (!image) return false;
  if (after === 'gone') {
    event.preventDefault();
    deleteNode(field, image);
    return true;
  }
  const behind = document.createRange();
  behind.setStartAfter(image);
  select(behind);
  return false;
}
