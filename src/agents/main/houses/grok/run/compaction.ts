// The CLI prints far more than is ever read: its thoughts, and all that its tools answer.
import { attempt } from '../../../../../base/answer.ts';
import { type Fields, isRecord, parseJson } from '../../../../../base/json.ts';
import { shownCommand } from '../../../../masking.ts';
import { totalOf } from './usage.ts';

export interface CompactLine {
  text: string;
  /** The event's usage total. */
  total?: number;
  /** The type of an event that was made smaller. */
  type?: string;
}

const READ_MEMBERS: Record<string, string[]> = {
  tool_call: ['kind', 'toolName', 'title'],
  thought: [],
  available_commands: [],
};
const TEXT_MAX = 200;
const VALUE_MAX = 1_000;

/** The value as text: nothing promises that a tool's name is one. */
export const asText = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value));

function shortened(name: string, value: unknown): unknown {
  const text = asText(value);
  if (typeof value !== 'string' && text.length <= VALUE_MAX) return value;
  // A title can be a command: where a quote is cut off, nobody can tell any more how far a secret goes.
  return name === 'title' ? shownCommand(text, TEXT_MAX) : text.slice(0, TEXT_MAX);
}

function compactEvent(event: Fields, members: string[], highest: number): CompactLine {
  const type = String(event.type);
  const total = totalOf(event);
  const read = members.filter((name) => event[name] !== undefined).map((name) => [name, shortened(name, event[name])]);
  const usage = total !== undefined && total > highest && { usage: { total_tokens: total } };
  return { text: JSON.stringify({ type, ...Object.fromEntries(read), ...usage }), total, type };
}

/** What is read later of one line. Of the totals, only one above the highest so far is. */
export function compactStreamLine(line: string, highest = -1): CompactLine {
  const event = parseJson(line);
  if (!isRecord(event)) return { text: line };
  const members = typeof event.type === 'string' && Object.hasOwn(READ_MEMBERS, event.type) && READ_MEMBERS[event.type];
  if (!members) return { text: line, total: totalOf(event) };
  // A value that is nested too deeply cannot be written again.
  return attempt(() => compactEvent(event, members, highest)) ?? { text: line };
}
