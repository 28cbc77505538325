// Each rich field counts the contents that were seen in it, so that an edit made on an older one is refused.

export function createEditors() {
  const seen = new WeakMap<Element, { html: string; version: number }>();
  return {
    /** Null where nothing can be typed. */
    versionOf(element: Element): number | null {
      if (!(element instanceof HTMLElement) || !element.isContentEditable) return null;
      const html = element.innerHTML;
      const last = seen.get(element);
      if (last?.html === html) return last.version;
      const version = (last?.version ?? 0) + 1;
      seen.set(element, { html, version });
      return version;
    },
  };
}

export type Editors = ReturnType<typeof createEditors>;
