type Point = [node: Node, offset: number];

export function textNodesOf(element: Element): Text[] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const nodes: Text[] = [];
  while (walker.nextNode()) nodes.push(walker.currentNode as Text);
  return nodes;
}

/** Remembers a point in a text. The answer finds it again, by the characters before it in its element. */
function remember(node: Node, offset: number): () => Point {
  const live = new Range();
  live.setStart(node, offset);
  const fallback = (): Point => [live.startContainer, live.startOffset];
  const element = node instanceof Text && node.parentElement?.closest(':not(.find-hit)');
  if (!element) return fallback;

  let before = offset;
  for (const text of textNodesOf(element)) {
    if (text === node) break;
    before += text.length;
  }
  return () => {
    let left = before;
    for (const text of textNodesOf(element)) {
      // The end of one text and the start of the next can be a line apart.
      if (left < text.length || (left === text.length && offset > 0)) return [text, left];
      left -= text.length;
    }
    return fallback();
  };
}

/** Makes a change, and then puts the user's selection back: cutting and joining text nodes would lose it. */
export function keepingSelection<Result>(container: Element, change: () => Result): Result {
  const selection = getSelection();
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = selection ?? {};
  if (!anchorNode || !focusNode || !container.contains(anchorNode)) return change();
  const anchor = remember(anchorNode, anchorOffset);
  const focus = remember(focusNode, focusOffset);
  const result = change();
  selection?.setBaseAndExtent(...anchor(), ...focus());
  return result;
}
