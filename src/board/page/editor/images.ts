// The picture that a click selects in the card's content.
import { deleteNode } from '../content/index.ts';

const SELECTED = 'kb-img-sel';

const selectedImage = (field: HTMLElement) => field.querySelector(`img.${SELECTED}`);

export function selectImage(field: HTMLElement, { target }: Event): void {
  for (const image of field.querySelectorAll(`.${SELECTED}`)) image.classList.remove(SELECTED);
  if (!(target instanceof HTMLImageElement)) return;
  target.classList.add(SELECTED);
  const range = document.createRange();
  range.selectNode(target);
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(range);
}

/** Whether the key took the picture away. Any other key that types goes on behind it. */
export function followImageKey(field: HTMLElement, event: KeyboardEvent): boolean {
  const image = selectedImage(field);
  if (!image) return false;
  if (event.key === 'Backspace' || event.key === 'Delete') {
    event.preventDefault();
    image.classList.remove(SELECTED);
    deleteNode(field, image);
    return true;
  }
  // With one of these, the picture may be about to be copied.
  if (event.metaKey || event.ctrlKey || event.altKey) return false;
  image.classList.remove(SELECTED);
  const behind = document.createRange();
  behind.setStartAfter(image);
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(behind);
  return false;
}
