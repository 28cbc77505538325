/** The first `count` words with single blanks between them, and "…" when there were more. */
export function _trimWords(text: string, count: number): string {
  const words = text.trim().split(/\s+/, count + 1);
  return words.length > count ? `${words.slice(0, count).join(' ')}…` : words.join(' ');
}
