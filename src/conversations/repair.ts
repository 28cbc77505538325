import { messageOf } from '../base/answer.ts';
import { parseJson } from '../base/json.ts';

export interface ParsedStore {
  list: unknown[];
  /** Only after a repair: the text behind the list. */
  dropped?: string;
}

const LIST_END = '}]';

function repair(text: string, rejectedAt: number): ParsedStore | undefined {
  const lastEnd = text.lastIndexOf(LIST_END);
  for (const kept of [rejectedAt, lastEnd > 0 ? lastEnd + LIST_END.length : 0]) {
    const list = parseJson(text.slice(0, kept));
    if (list) return Array.isArray(list) && list.length > 0 ? { list, dropped: text.slice(kept) } : undefined;
  }
  return undefined;
}

/** The list in the store's text, also when stray bytes follow it. Undefined when no list can be had. */
export function parseStore(text: string): ParsedStore | undefined {
  try {
    const list: unknown = JSON.parse(text);
    return Array.isArray(list) ? { list } : undefined;
  } catch (failure) {
    return repair(text, Number(/JSON at position (\d+)/.exec(messageOf(failure))?.[1] ?? 0));
  }
}
