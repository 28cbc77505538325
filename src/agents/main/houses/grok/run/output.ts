// What is kept of a child's output, at most so many bytes of both streams together.
import { parseJson } from '../../../../../base/json.ts';
import { MiB } from '../../../../../base/sizes.ts';
import { compactStreamLine } from './compaction.ts';

const MAX_OUTPUT = 8 * MiB;
/** The longest line, in characters. */
const MAX_STREAM_LINE = 128 * MiB;

const BARE_THOUGHT = '{"type":"thought"}';
/** Stands for a line that could not be kept: whoever reads it knows that something is missing. */
const OVERSIZED = '{"type":"oversized"}';

export type StreamName = 'stdout' | 'stderr';

export interface KeptOutput {
  readonly stdout: string;
  readonly stderr: string;
  /** Throws once there is too much. */
  add(stream: StreamName, text: string): void;
  /** Takes in what follows the last line feed. Throws when that is too much. */
  end(wasCut: boolean): void;
}

function createLimit(max: number, remark = () => '') {
  let sum = 0;
  return (bytes: number) => {
    sum += bytes;
    if (sum > max) throw new Error(`Grok output exceeded the safe limit${remark()}`);
  };
}

export function keepOutput(max = MAX_OUTPUT): KeptOutput {
  const count = createLimit(max);
  const kept = {
    stdout: '',
    stderr: '',
    add(stream: StreamName, text: string) {
      count(Buffer.byteLength(text));
      kept[stream] += text;
    },
    end() {},
  };
  return kept;
}

/** Keeps what is read later of a turn's events, so the limit measures only that. `hear` gets each as it came. */
export function keepStream(max = MAX_OUTPUT, maxLine = MAX_STREAM_LINE, hear?: (line: string) => void): KeptOutput {
  /** The bytes that were left out, by the type of their event. */
  const dropped = new Map<string, number>();
  let oversized = 0;
  let held = '';
  let isSkipping = false;
  let highest = -1;
  let last = '';

  const count = createLimit(max, () => {
    const tallies = [...dropped].map(([type, bytes]) => `${type} ${(bytes / MiB).toFixed(1)} MB`);
    if (oversized > 0) tallies.push(`oversized ${oversized} events`);
    return tallies.length > 0 ? ` (dropped: ${tallies.join(', ')})` : '';
  });

  function keepLine(line: string): void {
    hear?.(line);
    const { text, total = -1, type } = compactStreamLine(line, highest);
    highest = Math.max(highest, total);
    const saved = type ? Buffer.byteLength(line) - Buffer.byteLength(text) : 0;
    if (type && saved > 0) dropped.set(type, (dropped.get(type) ?? 0) + saved);
    if (text === BARE_THOUGHT && last === BARE_THOUGHT) return;
    last = text;
    // Copied: as a part of its chunk it would hold all of that in memory.
    const bytes = Buffer.from(`${text}\n`);
    kept.stdout += bytes.toString();
    count(bytes.length);
  }

  function hold(piece: string): void {
    if (isSkipping) return;
    isSkipping = held.length + piece.length > maxLine;
    held = isSkipping ? '' : held + piece;
  }

  function endLine(): void {
    const line = isSkipping ? OVERSIZED : held;
    if (isSkipping) oversized += 1;
    isSkipping = false;
    held = '';
    keepLine(line);
  }

  function addEvents(text: string): void {
    const lines = text.split('\n');
    const rest = lines.pop() ?? '';
    for (const piece of lines) {
      hold(piece);
      endLine();
    }
    hold(rest);
  }

  const kept = {
    stdout: '',
    stderr: '',
    add(stream: StreamName, text: string) {
      // Throws again after there was too much: nothing more is read then.
      count(stream === 'stderr' ? Buffer.byteLength(text) : 0);
      if (stream === 'stdout') addEvents(text);
      else kept.stderr += text;
    },
    end(wasCut: boolean) {
      if (wasCut && held && parseJson(held) === undefined) held = OVERSIZED;
      if (held || isSkipping) endLine();
    },
  };
  return kept;
}
