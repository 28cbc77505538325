// The field of the card's content, filled from its stored HTML.
import { clearFindHighlights } from '../../../chat/page/find/index.ts';
import { kbHydrateImages } from '../content/pictures.ts';
import { cutIntoPortions } from '../content/portions.ts';
import { withoutScripts } from '../content/stored.ts';

/** The length from which on only what is in view is laid out. */
const HUGE = 60_000;

export function kbHugeCheck(field: HTMLElement, length: number): void {
  field.classList.toggle('kb-huge', length > HUGE);
}

/**
 * Marks the field when it is empty. The browser leaves a line break, or a line with one, where everything was deleted.
 */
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

/**
 * Remembers the caret. The answer puts it into the block that takes the place of its own, by the characters before it.
 */
function rememberCaret(blocks: Node[]): ((fresh: Node[]) => void) | undefined {
  const selection = getSelection();
  const { anchorNode = null, anchorOffset = 0 } = selection ?? {};
  const at = blocks.findIndex((block) => block.contains(anchorNode));
  const own = blocks[at];
  if (!own || !anchorNode) return undefined;
  const range = document.createRange();
  range.selectNodeContents(own);
  range.setEnd(anchorNode, anchorOffset);
  let left = range.toString().length;

  return (fresh) => {
    const block = fresh[at] ?? fresh.at(-1);
    if (!block) return;
    range.selectNodeContents(block);
    range.collapse(left === 0);
    const texts = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
    for (let text: Node | null = texts.currentNode; text; text = texts.nextNode()) {
      if (!(text instanceof Text)) continue;
      // At the start of a line, it is not at the end of the one before.
      if (left < text.length || (left === text.length && anchorOffset > 0)) {
        range.setStart(text, left);
        range.collapse(true);
        break;
      }
      left -= text.length;
    }
    selection?.removeAllRanges();
    selection?.addRange(range);
  };
}

/** Fills the field. Only the blocks that differ are replaced: the caret and the view stay. */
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
  const restoreCaret = rememberCaret(replaced);
  const place = old[old.length - tail] ?? null;
  for (const node of replaced) node.remove();
  const changed = next.slice(head, next.length - tail);
  const holder = new DocumentFragment();
  holder.append(...changed);
  field.insertBefore(holder, place);
  restoreCaret?.(changed);
  kbHydrateImages(field);
  showIfEmpty(field);
  kbHugeCheck(field, html.length);
}
