// The field of the card's content, filled from its stored HTML.
import { clearFindHighlights } from '../../../chat/page/index.ts';
import { cutIntoPortions, kbHydrateImages, withoutScripts } from '../content/index.ts';

/** From here on, only what is in view is laid out. */
const HUGE = 60_000;

export function kbHugeCheck(field: HTMLElement, length: number): void {
  field.classList.toggle('kb-huge', length > HUGE);
}

/** The browser leaves a line break, or a line with one, where everything was deleted. */
export function showIfEmpty(field: HTMLElement): void {
  const [first, second] = field.childNodes;
  const isBlank =
    !first || first.nodeName === 'BR' || (first.nodeName === 'DIV' && first.firstChild?.nodeName === 'BR');
  field.classList.toggle('kb-empty', isBlank && !second);
}

/** The new pictures take over what the old ones are shown from, so that none flickers, and equal blocks compare equal. */
function shareShownPictures(from: HTMLElement, to: DocumentFragment): void {
  const shown = new Map([...from.querySelectorAll('img')].map((image) => [image.dataset.zuvSrc, image.src]));
  for (const image of to.querySelectorAll('img')) {
    const source = image.getAttribute('src') ?? '';
    const url = shown.get(source);
    if (!url) continue;
    image.dataset.zuvSrc = source;
    image.src = url;
  }
}

/** The answer puts the caret back, by the characters before it. */
function rememberCaret(field: HTMLElement): () => void {
  const selection = getSelection();
  if (!selection?.anchorNode || !field.contains(selection.anchorNode)) return () => {};
  const before = document.createRange();
  before.setStart(field, 0);
  before.setEnd(selection.anchorNode, selection.anchorOffset);
  let left = before.toString().length;
  return () => {
    const texts = document.createTreeWalker(field, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode as Text;
      if (left <= text.length) return selection.collapse(text, left);
      left -= text.length;
    }
    selection.selectAllChildren(field);
    selection.collapseToEnd();
  };
}

/** Only the blocks that differ are replaced: the caret and the view stay. */
export function fillContent(field: HTMLElement, html: string): void {
  const fresh = withoutScripts(html);
  clearFindHighlights(field);
  shareShownPictures(field, fresh);
  if (html.length > HUGE) cutIntoPortions(fresh);
  const old = [...field.childNodes];
  const next = [...fresh.childNodes];
  const most = Math.min(old.length, next.length);
  let head = 0;
  while (head < most && old[head]?.isEqualNode(next[head] ?? null)) head += 1;
  let tail = 0;
  while (tail < most - head && old.at(-1 - tail)?.isEqualNode(next.at(-1 - tail) ?? null)) tail += 1;

  const replaced = old.slice(head, old.length - tail);
  const selection = getSelection();
  const restoreCaret = replaced.some((node) => node.contains(selection?.anchorNode ?? null))
    ? rememberCaret(field)
    : undefined;
  const place = old[old.length - tail] ?? null;
  for (const node of replaced) node.remove();
  const changed = new DocumentFragment();
  changed.append(...next.slice(head, next.length - tail));
  field.insertBefore(changed, place);
  restoreCaret?.();
  kbHydrateImages(field);
  showIfEmpty(field);
  kbHugeCheck(field, html.length);
}
