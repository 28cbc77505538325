// Each rich field counts the contents that were seen in it, so that an edit made on an older one is refused.

/** A picture as a browser writes it. Within quotes, a sign ends nothing. */
const PICTURE = /<img(?:"[^"]*"|[^">])*>/g;

/**
 * A rich field's content, with pictures by their addresses alone. The page reads a picture's file only after it has put
 * the picture there, and marks the selected one: that is no new content.
 */
function contentOf(editor: HTMLElement): string {
  const pictures = editor.querySelectorAll('img');
  let at = 0;
  return editor.innerHTML.replace(PICTURE, () => {
    const picture = pictures[at++];
    return `<img ${picture?.dataset.zuvSrc ?? picture?.getAttribute('src')}>`;
  });
}

export function createEditors() {
  const seen = new WeakMap<Element, { content: string; version: number }>();
  return {
    /** The version of a rich field's content; null where nothing can be typed. */
    versionOf(element: Element): number | null {
      if (!(element instanceof HTMLElement) || !element.isContentEditable) return null;
      const content = contentOf(element);
      const last = seen.get(element);
      if (last?.content === content) return last.version;
      const version = (last?.version ?? 0) + 1;
      seen.set(element, { content, version });
      return version;
    },
  };
}

export type Editors = ReturnType<typeof createEditors>;
