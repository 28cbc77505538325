// What the main agent has said since its last tool result. The CLI's own result repeats only the last message: what an
// output limit had cut, or what stood before a hook sent the agent back, is missing there.
import { type Fields, recordOf, recordsOf, textOf } from '../../../base/json.ts';

export interface SaidText {
  /** Every event of a message, those of sub-agents too. */
  note(event: Fields): void;
  /** All that was said for this result, whose own text is `last`. */
  answer(last: string): string;
}

interface Message {
  id: string;
  text: string;
  /** What sets it apart from the one before. */
  gap: string;
}

const EMPTY_LINE = '\n\n';

/** Whoever else sends the agent on marks its message. After an output limit it writes on in the middle of a word. */
const isOutputLimit = (event: Fields): boolean =>
  event.isSynthetic === true && !event.hook_feedback && !event.refusal_retry;

/** Two may share the "@@" between them. The marks around a deliverable order nothing, and only hold in pairs. */
const ORDER = /@@ZUV:(?!(?:end_)?delivery\b)[\s\S]*?(?:(?=@@ZUV:)|@@)/g;

const contentOf = (order: string): string => order.replace(/@@$|\s/g, '');

/** An agent that was sent back often gives its orders again, and each would be carried out twice. */
function withoutRepeated(earlier: string, later: string): string {
  const again = new Set(Array.from(later.matchAll(ORDER), ([order]) => contentOf(order)));
  return again.size === 0 ? earlier : earlier.replace(ORDER, (order) => (again.has(contentOf(order)) ? '' : order));
}

const joined = (messages: readonly Message[]): string =>
  messages.reduce((whole, { text, gap }) => (whole ? withoutRepeated(whole, text) + gap : '') + text, '');

export function createSaidText(): SaidText {
  let messages: Message[] = [];
  let gap: string | undefined;

  function add(id: string, text: string): void {
    const last = messages.at(-1);
    if (last?.id === id && gap === undefined) last.text += EMPTY_LINE + text;
    else messages.push({ id, text, gap: gap ?? EMPTY_LINE });
    gap = undefined;
  }

  return {
    note(event) {
      if (event.parent_tool_use_id) return;
      const { id, content } = recordOf(event.message);
      const blocks = recordsOf(content);
      if (event.type === 'assistant') {
        for (const { type, text } of blocks) if (type === 'text' && textOf(text)) add(textOf(id), textOf(text));
      } else if (blocks.some(({ type }) => type === 'tool_result')) {
        messages = [];
        gap = undefined;
      } else {
        gap = isOutputLimit(event) ? (gap ?? '') : EMPTY_LINE;
      }
    },
    answer(last) {
      // While sub-agents work, the CLI holds a result back, and what the agent says to their news comes before it.
      const end = messages.findLastIndex(({ text }) => text.trim().endsWith(last.trim()));
      if (end < 0) return last;
      const whole = joined(messages.slice(0, end + 1));
      messages = messages.slice(end + 1);
      return whole;
    },
  };
}
