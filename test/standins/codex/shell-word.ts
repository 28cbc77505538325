const NEEDS_NO_QUOTES = /^[\w./:@%+=,-]+$/;
const MEANS_MORE_IN_DOUBLE_QUOTES = /[$`!]/;

/** The text as one word of a shell command, quoted in the way of the real program. */
export function shellWord(text: string): string {
  if (NEEDS_NO_QUOTES.test(text)) return text;
  if (!text.includes("'")) return `'${text}'`;
  if (!MEANS_MORE_IN_DOUBLE_QUOTES.test(text)) return `"${text.replace(/["\\]/g, '\\$&')}"`;
  return text
    .split(/('+)/)
    .filter(Boolean)
    .map((piece) => (piece.startsWith("'") ? `"${piece}"` : `'${piece}'`))
    .join('');
}
