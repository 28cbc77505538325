// Code spans, bold and italic. In an escaped line every "<" begins a tag of the renderer's own.

const MARKS: Record<string, string> = { code: '`', strong: '**', em: '*' };
const TAG = /<(\/?)(code|strong|em)>/g;

// What agents write is full of asterisks that mean neither: "5*3*2", "2*x + 3*y", "*.ts and *.js", "count(*)",
// "src/**/*.ts", "**/dist/**". Taken for marks, they would vanish. So a pair clings to its text, and within a word only
// bold letters count.
const BOLD = /\*\*(?<![\p{L}\p{N}/\\]\*\*)(?![\s*)]|\/[^*]*\/\*\*)([^*]*[^*\s(])\*\*|\*\*(?<=\p{L}\*\*)(\p{L}+)\*\*/gu;
const ITALIC = /\*(?<![\p{L}\p{N}/*\\_-]\*)(?![\s*.,;:)])([^*]*[^*\s(/])\*(?!\*(?!\*))/gu;

const LINK_TARGET = /(\]\()([^()\s]+)(?=\))/g;

/** Hides the marks in a piece of code: no step finds them, and a browser shows them as written. */
const sheltered = (code: string) => code.replace(/[*[\]]/g, (mark) => `&#${mark.charCodeAt(0)};`);

/** A run of backticks ends at the next run of the same length. */
function markCode(line: string): string {
  const runs = Array.from(line.matchAll(/`+/g), ({ 0: { length }, index }) => ({ length, index }));
  const last = new Map(runs.map(({ length }, at) => [length, at]));
  let markup = '';
  let done = 0;
  for (let at = 0; at < runs.length; at++) {
    const { length = 0, index = 0 } = runs[at] ?? {};
    if (last.get(length) === at) continue;
    do at++;
    while (runs[at]?.length !== length);
    const end = runs[at]?.index ?? 0;
    const code = line.slice(index + length, end);
    // Around code that holds backticks itself, one blank keeps the marks apart.
    const shown = length > 1 ? code.replace(/^ (.*) $/, '$1') : code;
    markup += `${line.slice(done, index)}<code>${sheltered(shown)}</code>`;
    done = end + length;
  }
  return markup + line.slice(done);
}

export function emphasize(escapedLine: string): string {
  const line = escapedLine.includes('`') ? markCode(escapedLine) : escapedLine;
  if (!line.includes('*')) return line;
  // Italic within bold, then around it.
  return line
    .replace(LINK_TARGET, (_, start, target) => start + sheltered(target))
    .replace(ITALIC, '<em>$1</em>')
    .replace(BOLD, '<strong>$1$2</strong>')
    .replace(ITALIC, '<em>$1</em>');
}

/** Turns the tags back into the marks that were written, all of them or those at the chosen places. */
export function restoreMarks(markup: string, chosen?: ReadonlySet<number>): string {
  return markup.replace(TAG, (tag, _slash, name: string, at: number) =>
    !chosen || chosen.has(at) ? (MARKS[name] ?? '') : tag,
  );
}

/**
 * Turns tags back into their marks when the other half lies beyond a link's label, or in its target. Left open, one
 * would style the whole rest of the reply.
 */
export function restoreLoneMarks(markup: string): string {
  const lone = new Set<number>();
  const opened: Record<string, number[]> = { code: [], strong: [], em: [] };
  for (const { 1: slash, 2: name = '', index } of markup.matchAll(TAG)) {
    const opening = slash ? opened[name]?.pop() : undefined;
    if (opening !== undefined) lone.delete(opening);
    else lone.add(index);
    if (!slash) opened[name]?.push(index);
  }
  return lone.size > 0 ? restoreMarks(markup, lone) : markup;
}
