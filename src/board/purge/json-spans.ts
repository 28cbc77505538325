// Where each value of a JSON text stands, the values of repeated keys included.

export type Entry = [key: string, span: Span];

export interface Span {
  start: number;
  end: number;
  /** What this stretch of the text parses to. */
  value: unknown;
  /** The elements of an array. */
  items?: Span[];
  /** The members of an object: every occurrence of every key, in the order of the text. */
  entries?: Entry[];
  /** Whether it is, or holds, a string or a key that `marks` accepted. */
  marked: boolean;
}

const BETWEEN_VALUES = ' \t\n\r,:';
const AFTER_SCALAR = ' \t\n\r,]}';

function scalarEnd(text: string, start: number): number {
  let at = start + 1;
  if (text[start] === '"') {
    while (at < text.length && text[at] !== '"') at += text[at] === '\\' ? 2 : 1;
    return at + 1;
  }
  while (at < text.length && !AFTER_SCALAR.includes(text.charAt(at))) at++;
  return at;
}

/** The members of an object arrive as key, value, key, value. */
function closeObject(members: Span[]): Pick<Span, 'value' | 'entries'> {
  const entries = members.flatMap((span, at): Entry[] => (at % 2 ? [[String(members[at - 1]?.value), span]] : []));
  return { entries, value: Object.fromEntries(entries.map(([key, span]) => [key, span.value])) };
}

/** Reads a text in one pass, at any depth. The text must parse; a scalar that does not throws. */
export function scanJson(text: string, marks: (quoted: string) => boolean): Span | undefined {
  const outer: { start: number; members: Span[] }[] = [];
  let open = { start: 0, members: [] as Span[] };
  for (let at = 0, end = 1; at < text.length; at = end++) {
    const sign = text.charAt(at);
    if (BETWEEN_VALUES.includes(sign)) continue;
    if (sign === '[' || sign === '{') {
      outer.push(open);
      open = { start: at, members: [] };
    } else if (sign === ']' || sign === '}') {
      const { start, members } = open;
      const content =
        sign === '}' ? closeObject(members) : { items: members, value: members.map(({ value }) => value) };
      open = outer.pop() ?? open;
      open.members.push({ start, end, marked: members.some(({ marked }) => marked), ...content });
    } else {
      end = scalarEnd(text, at);
      const source = text.slice(at, end);
      open.members.push({ start: at, end, marked: sign === '"' && marks(source), value: JSON.parse(source) });
    }
  }
  return open.members[0];
}
