// A long content stands in the editor in portions of many lines each: the browser lays out only those in view, and a save
// reads only what has changed since the last. They are no part of the content.
const PORTION = 'kb-portion';
const LINES = 100;

const BLOCKS = new Set('ADDRESS BLOCKQUOTE BR DIV DL H1 H2 H3 H4 H5 H6 HR OL P PRE SECTION TABLE UL'.split(' '));

/** Whether what follows the node begins a new line in any case. */
const endsLine = (node: Node | null) => node !== null && BLOCKS.has(node.nodeName);

export const isPortion = (node: Node): node is HTMLElement =>
  node instanceof HTMLElement && node.classList.contains(PORTION);

export function cutIntoPortions(content: DocumentFragment): void {
  let portion: HTMLElement | undefined;
  let lines = 0;
  for (const node of [...content.childNodes]) {
    if (!portion) {
      portion = document.createElement('div');
      portion.className = PORTION;
      node.before(portion);
    }
    portion.append(node);
    if (endsLine(node)) lines += 1;
    if (lines < LINES || !endsLine(node)) continue;
    portion = undefined;
    lines = 0;
  }
}

/**
 * The HTML of a portion. What the user has typed may end it within a line: it then stays, as the paragraph that it
 * looks like.
 */
export function htmlOfPortion(portion: HTMLElement, html: string): string {
  return !html || endsLine(portion.lastChild) || !portion.nextSibling ? html : `<div>${html}</div>`;
}

/**
 * Lays out the portions around the caret before an edit. The browser puts the caret elsewhere when it has not laid out
 * what is around it.
 */
export function layOutAtCaret(): void {
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = getSelection() ?? {};
  // In a card that was just opened, the caret stands before the first portion, and not yet in it.
  for (const node of [
    anchorNode?.childNodes[anchorOffset] ?? anchorNode,
    focusNode?.childNodes[focusOffset] ?? focusNode,
  ]) {
    const portion = (node instanceof Element ? node : node?.parentElement)?.closest(`.${PORTION}`);
    for (const near of [portion?.previousElementSibling, portion, portion?.nextElementSibling]) {
      if (near && isPortion(near)) near.classList.add('kb-near');
    }
  }
}
