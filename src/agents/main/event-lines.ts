// The agent CLIs print one JSON object per line, among whatever else they or their tools let through.
import { type Fields, parseJson } from '../../base/json.ts';
import { MiB } from '../../base/sizes.ts';

/** The longest line in bytes: room for an answer of tens of megabytes, and all that a line without an end can cost. */
export const EVENT_LINE_MAX = 64 * MiB;

const LINE_FEED = 0x0a;
const HEAD_BYTES = 256;
/** The length from which on the exception of a failed parse costs less than the check that would spare it. */
const CHECKED_LINE_MAX = 256;

const STRING = String.raw`"(?:[^"\\\0-\x1f]|\\["\\/bfnrt]|\\u[\da-fA-F]{4})*"`;
const token = (pattern: string) => new RegExp(`[ \t\r]*(?:${pattern})`, 'y');
const SCALAR = token(String.raw`${STRING}|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?|true|false|null`);
const COMMA = token(',');
const CONTAINERS = [
  { open: token('\\{'), lead: token(`${STRING}[ \t\r]*:`), close: token('\\}') },
  { open: token('\\['), lead: token(''), close: token('\\]') },
];

/** Whether a short line would parse, found out without an exception. */
function isJson(line: string): boolean {
  let at = 0;

  function take(next: RegExp): boolean {
    next.lastIndex = at;
    if (!next.test(line)) return false;
    at = next.lastIndex;
    return true;
  }

  function takeValue(): boolean {
    const container = CONTAINERS.find(({ open }) => take(open));
    if (!container) return take(SCALAR);
    if (take(container.close)) return true;
    do {
      if (!take(container.lead) || !takeValue()) return false;
    } while (take(COMMA));
    return take(container.close);
  }

  return takeValue() && at === line.length;
}

export interface EventReader {
  push(chunk: Buffer): void;
  /** Reads what follows the last line feed as one more line. */
  end(): void;
}

/**
 * Reads the events of a stream. Lines are cut as bytes and decoded whole, so a character may lie across two chunks. A
 * line that is not a JSON object is skipped. So is one of more than `maxLine` bytes: `onLost` hears once how it began,
 * and `onLostPiece` all of it.
 */
export function createEventReader(
  maxLine: number,
  onEvent: (event: Fields, line: string) => void,
  onLost?: (head: string) => void,
  onLostPiece?: (piece: Buffer) => void,
): EventReader {
  let pieces: Buffer[] = [];
  /** The size of the open line; it goes on counting after the line was given up. */
  let size = 0;
  /** Whether some line was no JSON. A stream without nonsense pays for no check. */
  let sawNonsense = false;

  function read(line: string): void {
    const text = line.trim();
    // A failed parse costs an exception, far too much for every line of a flood.
    if (!text.startsWith('{') || !text.endsWith('}')) return;
    if (sawNonsense && text.length < CHECKED_LINE_MAX && !isJson(text)) return;
    const event = parseJson(text);
    if (event) onEvent(event as Fields, text);
    else sawNonsense = true;
  }

  function extendLine(piece: Buffer): void {
    if (piece.length === 0) return;
    if (size > maxLine) {
      onLostPiece?.(piece);
      return;
    }
    pieces.push(piece);
    size += piece.length;
    if (size <= maxLine) return;
    const lost = pieces;
    pieces = [];
    onLost?.(Buffer.concat(lost, Math.min(size, HEAD_BYTES)).toString());
    if (onLostPiece) for (const held of lost) onLostPiece(held);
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
