// The text of HTML as the card editor writes it, without a parser: a board draws thousands of cards at once.

const ATTRIBUTES = String.raw`(?:\s+[\w-]+(?:="[^"<>]*")?)*\s*\/?`;
const tags = (names: string) => new RegExp(String.raw`<\/?(?:${names})${ATTRIBUTES}>`, 'gi');

const BREAKS = tags('br|div|p|li|ul|ol|tr|td|th|table|h[1-4]|blockquote|pre');
const INLINE = tags('b|i|u|em|strong|span|a|img|code|mark');

const ENTITIES = new Map([
  ['&nbsp;', ' '],
  ['&amp;', '&'],
  ['&lt;', '<'],
  ['&gt;', '>'],
  ['&quot;', '"'],
]);

/**
 * The text of such HTML. Null for anything else, which needs the parser. A tag or a sign that is cut off at the end is
 * dropped.
 */
export function plainText(html: string): string | null {
  const whole = html.replace(/(?:<[^>]*|&\w*)$/, '');
  const text = whole.replace(BREAKS, ' ').replace(INLINE, '');
  if (text.includes('<')) return null;
  const unknown = text.match(/&[\w#]+;?/g)?.some((entity) => !ENTITIES.has(entity));
  if (unknown) return null;
  return text
    .replace(/&\w+;/g, (entity) => ENTITIES.get(entity) ?? entity)
    .replace(/\s+/g, ' ')
    .trim();
}
