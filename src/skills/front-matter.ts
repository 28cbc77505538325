// The head of a `SKILL.md`. It is not YAML: four keys, each on one line. The editing functions are given bytes read as
// Latin-1, so they must take no character beyond ASCII for a blank.

export interface SkillHead {
  name: string;
  description: string;
  icon: string;
  category: string;
}

interface Parts {
  lineEnd: string;
  block: string;
  rest: string;
}

const OPENING = /^---[ \t]*(\r?\n)/;
const CLOSING = '\n---';
const NAME_LINE = /(?<![^\n])name:[^\r\n]*/;
const CATEGORY_LINE = /(?<![^\n])category:[^\r\n]*/;

function partsOf(text: string): Parts | undefined {
  const [opening = '', lineEnd = ''] = OPENING.exec(text) ?? [];
  // The break that ends the first line may be the one before the last.
  const end = opening ? text.indexOf(CLOSING, opening.length - 1) : -1;
  if (end < 0) return undefined;
  const block = text.slice(opening.length, end);
  return { lineEnd, block: block.replace(/\r$/, ''), rest: text.slice(end + CLOSING.length) };
}

const joined = ({ lineEnd, rest }: Parts, block: string) => `---${lineEnd}${block}${lineEnd}---${rest}`;

function valueIn(lines: string[], key: string): string {
  const values = lines.map((line) => (line.startsWith(`${key}:`) ? line.slice(key.length + 1).trim() : ''));
  const value = values.find((text) => text !== '') ?? '';
  return value.replace(/^["']/, '').replace(/["']$/, '');
}

/** Reads the head of a text. A key that is absent is empty. */
export function headOf(text: string): SkillHead {
  const lines = partsOf(text)?.block.split('\n') ?? [];
  return {
    name: valueIn(lines, 'name'),
    description: valueIn(lines, 'description'),
    icon: valueIn(lines, 'icon'),
    category: valueIn(lines, 'category'),
  };
}

/** Writes another name into the head: two skills of one name would confuse the agents' programs. No head, no change. */
export function reescribeNombre(text: string, name: string): string {
  const parts = partsOf(text);
  if (!parts) return text;
  const { block, lineEnd } = parts;
  const line = `name: ${name}`;
  if (NAME_LINE.test(block))
    return joined(
      parts,
      block.replace(NAME_LINE, () => line),
    );
  return joined(parts, block ? line + lineEnd + block : line);
}

function withoutTrailingBlanks(text: string): string {
  let end = text.length;
  while (end > 0 && ' \t\r\n'.includes(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}

/** Writes the category into the head. An empty one takes the line away. */
export function withCategory(text: string, category: string): string {
  const line = category && `category: ${category}`;
  const parts = partsOf(text);
  if (!parts) return line ? `---\n${line}\n---\n\n${text}` : text;
  const { block, lineEnd } = parts;
  if (CATEGORY_LINE.test(block)) {
    return joined(parts, block.replace(CATEGORY_LINE, () => line).replace(/(?:\r?\n){2,}/g, lineEnd));
  }
  if (!line) return joined(parts, block);
  const kept = withoutTrailingBlanks(block);
  return joined(parts, kept ? kept + lineEnd + line : line);
}
