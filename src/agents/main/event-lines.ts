// The agent CLIs print one JSON object per line, among whatever else they or their tools let through.
import { type Fields, parseJson } from '../../base/json.ts';
import { MiB } from '../../base/sizes.ts';

/** Bytes. Room for an answer of tens of megabytes, and all that a line without an end can cost. */
export const EVENT_LINE_MAX = 64 * MiB;

const LINE_FEED = 0x0a;
const HEAD_BYTES = 256;

export interface EventReader {
  push(chunk: Buffer): void;
  /** Reads what follows the last line feed as one more line. */
  end(): void;
}

/**
 * Lines are cut as bytes and decoded whole, so a character may lie across two chunks. A line that is not a JSON object
 * is skipped. So is one of more than `maxLine` bytes: `onLost` hears once how it began.
 */
export function createEventReader(
  maxLine: number,
  onEvent: (event: Fields) => void,
  onLost?: (head: string) => void,
): EventReader {
  let pieces: Buffer[] = [];
  /** Of the open line; it goes on counting after the line was given up. */
  let size = 0;

  function read(line: string): void {
    const text = line.trim();
    // A failed parse costs an exception, far too much for every line of a flood.
    if (!text.startsWith('{') || !text.endsWith('}')) return;
    const event = parseJson(text);
    if (event) onEvent(event as Fields);
  }

  function extendLine(piece: Buffer): void {
    if (size > maxLine || piece.length === 0) return;
    pieces.push(piece);
    size += piece.length;
    if (size <= maxLine) return;
    const head = Buffer.concat(pieces, Math.min(size, HEAD_BYTES)).toString();
    pieces = [];
    onLost?.(head);
  }

  function endLine(): void {
    const line = Buffer.concat(pieces).toString();
    pieces = [];
    size = 0;
    read(line);
  }

  function push(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, start)) {
      if (size === 0 && end - start <= maxLine) {
        // Whole lines are decoded together, as many as cannot pass the limit.
        end = chunk.lastIndexOf(LINE_FEED, start + maxLine);
        for (const line of chunk.toString('utf8', start, end).split('\n')) read(line);
      } else {
        extendLine(chunk.subarray(start, end));
        endLine();
      }
      start = end + 1;
    }
    extendLine(chunk.subarray(start));
  }

  return { push, end: endLine };
}
