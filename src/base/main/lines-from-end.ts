import { KiB } from '../sizes.ts';
import type { FileSystem } from './services.ts';

const PIECE = 256 * KiB;
const NEWLINE = 0x0a;

export interface LineSearch {
  /** The words of which a wanted line holds one. No other line is decoded. */
  words: string[];
  /** How many bytes from the end are read. A line that begins further back is never seen. */
  reach?: number;
  /** The most bytes of a line. A longer one is judged by its beginning, and if it is wanted the search throws. */
  longest?: number;
}

/** The wanted lines of a log of any size, the last one first, read in pieces. Throws when the file cannot be read. */
export async function* linesFromEnd(
  fs: FileSystem,
  file: string,
  { words, reach = Infinity, longest = reach }: LineSearch,
): AsyncGenerator<string> {
  const needles = words.map((word) => Buffer.from(word));
  let parts: Buffer[] = [];
  let length = 0;

  function prepend(part: Buffer): void {
    length += part.length;
    // Only its beginning will be looked at, so the rest of an overlong line is let go.
    if (length > longest) parts.splice(2);
    parts.unshift(part);
  }

  function lineIfWanted(beginning: Buffer): string | undefined {
    prepend(beginning);
    const bytes = parts.length === 1 ? beginning : Buffer.concat(parts);
    const isWanted = needles.some((needle) => bytes.includes(needle));
    if (isWanted && length > longest) throw new Error('A line is too long to be read.');
    parts = [];
    length = 0;
    return isWanted ? bytes.toString() : undefined;
  }

  // Without O_NONBLOCK, opening a FIFO waits for a writer for ever.
  const handle = await fs.promises.open(file, fs.constants.O_RDONLY | fs.constants.O_NONBLOCK);
  try {
    const status = await handle.stat();
    if (!status.isFile()) throw new Error('It is not a regular file.');
    const { size } = status;
    const start = Math.max(0, size - reach);
    for (let end = size; end > start; end -= PIECE) {
      let piece = Buffer.allocUnsafe(Math.min(end - start, PIECE));
      const { bytesRead } = await handle.read(piece, 0, piece.length, end - piece.length);
      if (bytesRead < piece.length) throw new Error('The file shrank while it was read.');
      for (let cut = piece.lastIndexOf(NEWLINE); cut >= 0; cut = piece.lastIndexOf(NEWLINE)) {
        const line = lineIfWanted(piece.subarray(cut + 1));
        if (line) yield line;
        piece = piece.subarray(0, cut);
      }
      prepend(piece);
    }
    const first = start === 0 && lineIfWanted(Buffer.alloc(0));
    if (first) yield first;
  } finally {
    await handle.close();
  }
}
