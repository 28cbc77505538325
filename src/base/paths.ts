export function withoutTrailingSlashes(path: string): string {
  let end = path.length;
  while (path[end - 1] === '/') end--;
  return path.slice(0, end);
}

/** The address of a file as cards have always stored it: "#" and "?" stand for themselves. */
export const fileUrl = (path: string) => `file://${encodeURI(path)}`;

/** Makes one word of a POSIX shell, whatever the text holds. */
export const shellWord = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;

function segmentsOf(path: string): string[] {
  const segments: string[] = [];
  for (const name of path.split('/')) {
    if (name === '..') segments.pop();
    else if (name && name !== '.') segments.push(name);
  }
  return segments;
}

/** Whether one absolute path lies strictly below another, by their texts: dot segments count, links do not. */
export function isBelow(path: string, folder: string): boolean {
  if (!path.startsWith('/') || !folder.startsWith('/')) return false;
  const inner = segmentsOf(path);
  const outer = segmentsOf(folder);
  return inner.length > outer.length && outer.every((name, index) => name === inner[index]);
}

export function isAtOrBelow(path: string, folder: string): boolean {
  return path === folder || isBelow(path, folder);
}

/** Whether a folder is a photo library. Looking into one opens a system permission prompt. */
export function esFototeca(name: string): boolean {
  return /\.(photoslibrary|photolibrary|aplibrary|migratedphotolibrary)$/i.test(name);
}
