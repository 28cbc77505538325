// A table stays text. Agents rarely align theirs, so each cell is filled up with blanks to the width of its column.
import { inlineHtml } from './inline.ts';

const DELIMITER = /^[\s|:-]+$/;

/** How many times longer a table may get. A long cell above many short rows would fill the memory with blanks. */
const GROWTH_MAX = 40;

/** The least width of a column, that of its "---". */
const NARROWEST = 3;

const NARROW = /^[ -\u02ff\u2010-\u2027]*$/;
const WIDE =
  /[\p{Emoji_Presentation}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\uff01-\uff60]/u;
const NO_WIDTH = /[\p{M}\u200d]/u;
const AS_EMOJI = '\ufe0f';

const isRow = (line: string | undefined) => line?.includes('|') === true;

const isDelimiter = (line = '') => isRow(line) && line.includes('-') && DELIMITER.test(line);

/** How many lines of a table begin here. */
export function tableLength(lines: string[], start: number): number {
  if (!isRow(lines[start]) || !isDelimiter(lines[start + 1])) return 0;
  let end = start + 2;
  while (isRow(lines[end])) end++;
  return end - start;
}

/** The width in characters of the chat's typeface. */
function widthOf(markup: string): number {
  const text = markup.replace(/<[^>]*>/g, '').replace(/&[^;]+;/g, '-');
  if (NARROW.test(text)) return text.length;
  let width = 0;
  for (const char of text) {
    if (char === AS_EMOJI) width++;
    else if (!NO_WIDTH.test(char)) width += WIDE.test(char) ? 2 : 1;
  }
  return width;
}

function cellsOf(line: string): string[] {
  // Most tables escape a "|" in code. The code itself has no such backslash.
  const row = line.trim().replace(/`[^`]*`/g, (code) => code.replace(/\\?\|/g, '\0'));
  const cells = row.split(/(?<!\\)\|/).map((cell) => cell.replaceAll('\0', '|').trim());
  if (row.startsWith('|')) cells.shift();
  if (cells.at(-1) === '') cells.pop();
  return cells;
}

function filled(markup: string, width: number, rule = ''): string {
  const missing = width - widthOf(markup);
  const before = !rule.endsWith(':') ? 0 : rule.startsWith(':') ? missing >> 1 : missing;
  return ' '.repeat(before) + markup + ' '.repeat(missing - before);
}

const ruled = (rule: string, width: number) =>
  rule.replace(/-+/, (marks) => '-'.repeat(Math.max(marks.length + width - rule.length, 1)));

/** The markup of each line. */
export function tableHtml(lines: string[]): string[] {
  const rules = cellsOf(lines[1] ?? '');
  const rows = lines.map((row, at) => cellsOf(row).map((cell) => (at === 1 ? cell : inlineHtml(cell))));
  const widths: number[] = [];
  for (const cells of rows.toSpliced(1, 1)) {
    for (const [column, cell] of cells.entries()) widths[column] = Math.max(widths[column] ?? NARROWEST, widthOf(cell));
  }
  const size = widths.reduce((sum, width) => sum + width, 0) * rows.length;
  if (size > GROWTH_MAX * lines.join('').length) return lines.map(inlineHtml);
  const edge = lines[0]?.trim().startsWith('|') ? '|' : '';
  return rows.map((cells, at) => {
    const texts = cells.map((cell, column) => {
      const width = widths[column] ?? NARROWEST;
      return at === 1 ? ruled(cell, width) : filled(cell, width, rules[column]);
    });
    return edge ? `| ${texts.join(' | ')} |` : texts.join(' | ');
  });
}
