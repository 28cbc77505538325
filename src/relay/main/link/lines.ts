/**
 * Cuts what arrives into lines. Each piece is searched once, and a long line joined once. Undefined when a line, or what
 * there is of it, is longer than it may be.
 */
export function createLines(): (piece: string, longest: number) => string[] | undefined {
  let parts: string[] = [];
  let length = 0;

  return (piece, longest) => {
    const lines: string[] = [];
    let start = 0;
    for (;;) {
      const end = piece.indexOf('\n', start);
      const part = piece.slice(start, end < 0 ? undefined : end);
      length += part.length;
      if (length > longest) return undefined;
      parts.push(part);
      if (end < 0) return lines;
      lines.push(parts.join(''));
      [parts, length, start] = [[], 0, end + 1];
    }
  };
}
