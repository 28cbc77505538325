/** Where a line ends, for a reader. Closing a list or a table ends its last item, whose own end the markup may leave out. */
const LINE_ENDS = /<(?:br|\/?(?:div|p|li|ul|ol|tr|td|th|table|h[1-4]|blockquote|pre))\b/gi;

/** Stored HTML as elements that load nothing and run nothing. */
export function inert(html: string): DocumentFragment {
  const template = document.createElement('template');
  template.innerHTML = html;
  return template.content;
}

/** A card's content as plain text on one line. `cap`: how many characters of the HTML to look at. */
export function kbText(html: string, cap?: number): string {
  const seen = html.slice(0, cap);
  // The board asks this for each card that it draws.
  const text = /[<&]/.test(seen) ? (inert(seen.replace(LINE_ENDS, ' $&')).textContent ?? '') : seen;
  return text.replace(/\s+/g, ' ').trim();
}
