// Code spans, bold and italic. In an escaped line every "<" begins a tag of the renderer's own.

const MARKS: Record<string, string> = { code: '`', strong: '**', em: '*' };
const TAG = /<(\/?)(code|strong|em)>/g;

export function emphasize(escapedLine: string): string {
  return escapedLine
    .replace(/`([^`]+)`/g, '<code>$1</code>')
    .replace(/\*\*([^*]+)\*\*/g, '<strong>$1</strong>')
    .replace(/(?<!\*)\*(?!\s)([^*]+)\*/g, '<em>$1</em>');
}

/** Turns the tags back into the marks that were written, all of them or those at the chosen places. */
export function restoreMarks(markup: string, chosen?: ReadonlySet<number>): string {
  return markup.replace(TAG, (tag, _slash, name: string, at: number) =>
    !chosen || chosen.has(at) ? (MARKS[name] ?? '') : tag,
  );
}

/** For tags whose other half went into a link's target. Left open, one would style the whole rest of the reply. */
export function restoreLoneMarks(markup: string): string {
  const lone = new Set<number>();
  const opened = new Map<string, number>();
  for (const { 1: slash, 2: name = '', index } of markup.matchAll(TAG)) {
    const opening = opened.get(name);
    if (slash && opening !== undefined) lone.delete(opening);
    else lone.add(index);
    if (slash) opened.delete(name);
    else opened.set(name, index);
  }
  return lone.size > 0 ? restoreMarks(markup, lone) : markup;
}
