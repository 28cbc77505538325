// Cuts a reply into prose and code blocks. They never meet again, so there is no stand-in for a block that a reply could
// forge or carry into a link.
import { indentOf } from './lists.ts';

export interface CodeBlock {
  code: string;
  /** Infinite for a block within a line of text, which stays where that line is. */
  indent: number;
}

interface Fence {
  start: number;
  end: number;
  size: number;
  /** The blanks before it, a list's marker included; nothing when text stands before it. */
  margin?: string;
  closes: boolean;
}

const FENCE = /(?:(^[ \t]*(?:(?:[-*+]|\d{1,9}\.)[ \t]+)?)|)(`{3,})([ \t]*)/gm;

/** A name such as "c++" counts whole only where it ends the line. */
const LANGUAGE = /^[ \t]*(?:\w[\w+#.-]*(?=\r?\n)|\w*)(?:\r?\n)?/;
/** The code's last breaks and the closing fence's indentation. Copied into a terminal, a last break runs the code. */
const TRAILING_BREAKS = /(?<![\r\n])[\r\n]+[ \t]*$/;

function fencesIn(text: string): Fence[] {
  return Array.from(text.matchAll(FENCE), ({ 0: all, 1: margin, 2: marks = '', 3: blanks, index }) => {
    const end = index + all.length;
    const endsLine = end === text.length || /[\r\n]/.test(text.charAt(end));
    // Inside a block, "```js" is an example's own fence.
    const closes = endsLine || (margin !== undefined && Boolean(blanks));
    return { start: index + (margin ?? '').length, end, size: marks.length, margin, closes };
  });
}

/** The code as it is to be copied: without its language, and without the indentation of the list that holds it. */
function codeOf(fenced: string, margin = ''): string {
  // A block within one line names no language: its first word is code.
  if (!fenced.includes('\n')) return fenced.trimEnd();
  const code = fenced.replace(LANGUAGE, '').replace(TRAILING_BREAKS, '');
  return margin ? code.replace(new RegExp(`^[ \\t]{1,${margin.length}}`, 'gm'), '') : code;
}

/** Finds for each fence, taken in their order, the one that closes it. */
function closingFinder(text: string, fences: Fence[]): (at: number) => number {
  // The smallest sizes without an answer. Many open fences would else take quadratic time.
  const hopeless = { any: Number.POSITIVE_INFINITY, proper: Number.POSITIVE_INFINITY };
  function next(kind: keyof typeof hopeless, after: number, size: number): number {
    if (size >= hopeless[kind]) return -1;
    for (let at = after + 1; at < fences.length; at++) {
      const fence = fences[at];
      if (fence && fence.size >= size && (fence.closes || kind === 'any')) return at;
    }
    hopeless[kind] = size;
    return -1;
  }
  return (at) => {
    const { end = 0, size = 0 } = fences[at] ?? {};
    const nearest = next('any', at, size);
    if (nearest < 0 || !text.slice(end, fences[nearest]?.start).includes('\n')) return nearest;
    const proper = next('proper', at, size);
    return proper < 0 ? nearest : proper;
  };
}

/** Cuts a text into prose and code. A fence that nothing closes stays prose. */
export function cutFences(text: string): (string | CodeBlock)[] {
  if (!text.includes('```')) return [text];
  const fences = fencesIn(text);
  const closingOf = closingFinder(text, fences);
  const pieces: (string | CodeBlock)[] = [];
  let done = 0;
  for (let at = 0; at < fences.length; at++) {
    const open = fences[at];
    const closing = closingOf(at);
    const close = fences[closing];
    if (!open || !close) continue;
    const code = codeOf(text.slice(open.end, close.start), open.margin);
    pieces.push(text.slice(done, open.start), {
      code,
      indent: open.margin === undefined ? Number.POSITIVE_INFINITY : indentOf(open.margin),
    });
    done = close.end;
    at = closing;
  }
  pieces.push(text.slice(done));
  return pieces;
}
