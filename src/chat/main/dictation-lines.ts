// What the dictation program prints: one result per line.
import { MiB } from '../../base/sizes.ts';
import type { DictationEvent } from '../channels.ts';

/** The most characters of a line: hours of speech, and all that a line without an end can cost. */
export const LINE_MAX = MiB;

function eventOf(line: string): DictationEvent | undefined {
  if (line === 'READY') return { type: 'ready' };
  if (line.startsWith('P ')) return { type: 'partial', text: line.slice(2) };
  if (line.startsWith('F ')) return { type: 'final', text: line.slice(2) };
  if (line.startsWith('ERR ')) return { type: 'error', error: line.slice(4) };
  return undefined;
}

/** Takes the output in pieces of any size. A line that is too long is skipped whole. */
export function readDictationLines(onEvent: (event: DictationEvent) => void): (piece: string) => void {
  /** Null while the rest of a line is being skipped. */
  let open: string | null = '';
  return (piece) => {
    for (const [index, part] of piece.split('\n').entries()) {
      if (index > 0) {
        const event = open === null ? undefined : eventOf(open.trim());
        open = '';
        if (event) onEvent(event);
      }
      if (open !== null) open = open.length + part.length > LINE_MAX ? null : open + part;
    }
  };
}
