// Where the user writes in a rich text, while its nodes are exchanged.

type Place = readonly number[];

/** Whether a text goes on with the one before it: the browser types in pieces, which come back as one text. */
const isPiece = (node: Node) => node instanceof Text && node.previousSibling instanceof Text;
const wholeNodes = (nodes: Iterable<Node>) => [...nodes].filter((node) => !isPiece(node));

/** How many whole nodes there are up to this one. Each new state asks, so a long text is not copied into a list. */
function countUpTo(last: Node | null | undefined): number {
  let count = 0;
  for (let node = last; node; node = node.previousSibling) if (!isPiece(node)) count++;
  return count;
}

/** The place of an offset: the way from the field down to the node, and then within it. */
function placeIn(field: Element, node: Node, offset: number): Place {
  if (isPiece(node)) {
    const before = node.previousSibling as Text;
    return placeIn(field, before, before.length + offset);
  }
  const place = [node instanceof Text ? offset : countUpTo(node.childNodes[offset - 1])];
  for (let inner = node; inner !== field && inner.parentNode; inner = inner.parentNode) {
    place.unshift(countUpTo(inner.previousSibling));
  }
  return place;
}

/** Where a place is now, or as near as there is one. */
function pointAt(field: Element, place: Place): [Node, number] {
  let node: Node = field;
  let offset = place.at(-1) ?? 0;
  for (const at of place.slice(0, -1)) {
    const inner = wholeNodes(node.childNodes)[at];
    // The line of that place is gone, and none of the others is meant.
    if (!inner && !(node instanceof Text)) return [node, node.childNodes.length];
    node = inner ?? node;
  }
  if (!(node instanceof Text)) {
    const next = wholeNodes(node.childNodes)[offset] as ChildNode | undefined;
    return [node, next ? [...node.childNodes].indexOf(next) : node.childNodes.length];
  }
  let text: Text = node;
  for (; offset > text.length && text.nextSibling instanceof Text; text = text.nextSibling) offset -= text.length;
  return [text, Math.min(offset, text.length)];
}

function selectionIn(field: Element): [anchor: Place, focus: Place] | undefined {
  const { anchorNode = null, anchorOffset = 0, focusNode = null, focusOffset = 0 } = getSelection() ?? {};
  if (!anchorNode || !focusNode || !field.contains(anchorNode) || !field.contains(focusNode)) return undefined;
  return [placeIn(field, anchorNode, anchorOffset), placeIn(field, focusNode, focusOffset)];
}

/** What the caret stands at: a letter of a text, or behind another node. The browser moves it along with them. */
function surroundings(): unknown[] {
  const { anchorNode = null, anchorOffset = 0, focusNode = null, focusOffset = 0 } = getSelection() ?? {};
  const before = (node: Node | null, offset: number) => (node instanceof Text ? offset : node?.childNodes[offset - 1]);
  return [anchorNode, before(anchorNode, anchorOffset), focusNode, before(focusNode, focusOffset)];
}

/** Answers what brings the caret back to where it stands now, also when the field has got other nodes meanwhile. */
export function rememberCaret(field: Element): () => void {
  const before = selectionIn(field);
  const around = surroundings();
  return () => {
    if (!before || surroundings().every((part, at) => part === around[at])) return;
    const [anchor, focus] = before;
    getSelection()?.setBaseAndExtent(...pointAt(field, anchor), ...pointAt(field, focus));
  };
}

/**
 * Makes a change that may give the field new nodes, and keeps its caret, also while its writer looks at another window.
 */
export function keepCaret(field: Element, change: () => void): void {
  const putBack = document.activeElement === field ? rememberCaret(field) : undefined;
  change();
  putBack?.();
}
