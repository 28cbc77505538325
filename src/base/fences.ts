// Fenced code as agents write it. Unlike Markdown's rule, a fence may be indented at will and followed by anything.

export interface Span {
  start: number;
  end: number;
}

/** A block from the start of its opening line to behind its closing line, or to the end of the text. */
export interface FencedBlock extends Span {
  closed: boolean;
}

const FENCE_LINE = /(?<![^\n])[^\S\n]*(`{3,}|~{3,})([^\n]*\n?)/g;

/** Finds the blocks. A closing line holds nothing but its fence, unless `looseEnds` allows text behind it. */
export function fencedBlocks(text: string, { looseEnds = false } = {}): FencedBlock[] {
  const blocks: FencedBlock[] = [];
  let open: { start: number; fence: string } | undefined;
  for (const { 0: line, 1: run = '', 2: rest = '', index } of text.matchAll(FENCE_LINE)) {
    if (!open) {
      open = { start: index, fence: run };
    } else if (run.startsWith(open.fence) && (looseEnds || !rest.trim())) {
      blocks.push({ start: open.start, end: index + line.length, closed: true });
      open = undefined;
    }
  }
  if (open) blocks.push({ start: open.start, end: text.length, closed: false });
  return blocks;
}

/** What stands before, between and behind the blocks: always one stretch more than there are blocks. */
export function stretchesOutsideCode(text: string): Span[] {
  const stretches: Span[] = [];
  let start = 0;
  for (const block of fencedBlocks(text)) {
    stretches.push({ start, end: block.start });
    start = block.end;
  }
  stretches.push({ start, end: text.length });
  return stretches;
}

export function changeOutsideCode(text: string, change: (stretch: string) => string): string {
  let result = '';
  let blockStart = 0;
  for (const { start, end } of stretchesOutsideCode(text)) {
    result += text.slice(blockStart, start) + change(text.slice(start, end));
    blockStart = end;
  }
  return result;
}
