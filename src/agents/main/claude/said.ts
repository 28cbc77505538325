// What the main agent has said since its last tool result. The CLI's own result repeats only the last message: what an
// output limit had cut, or what stood before a hook sent the agent back, is missing there.
import { changeOutsideCode, stretchesOutsideCode } from '../../../base/fences.ts';
import { type Fields, recordOf, recordsOf, textOf } from '../../../base/json.ts';
import { withoutQuotedDirectives } from '../../quotations.ts';

export interface SaidText {
  /** Takes every event of a message, those of sub-agents too. */
  note(event: Fields): void;
  /** All that was said for this result, whose own text is `last`. */
  answer(last: string): string;
}

interface Piece {
  /** The ids of its message, and of the event that told it. */
  id: unknown;
  uuid: unknown;
  text: string;
  /** What sets it apart from the one before. */
  gap: string;
}

const EMPTY_LINE = '\n\n';

/**
 * Whether an output limit sends the agent on: whoever else does so marks its message. The agent then writes on in the
 * middle of a word.
 */
const isOutputLimit = (event: Fields): boolean =>
  event.isSynthetic === true && !event.hook_feedback && !event.refusal_retry;

/** Finds directives, of which two may share the "@@". The marks of a deliverable are none, and only hold in pairs. */
const DIRECTIVE = /@@ZUV:(?!(?:end_)?delivery\b)[\s\S]*?(?:(?=@@ZUV:)|@@)/g;

const contentOf = (directive: string): string => directive.replace(/@@$|\s/g, '');

function directiveTexts(text: string): string[] {
  const said = withoutQuotedDirectives(text);
  return stretchesOutsideCode(said).flatMap(({ start, end }) => said.slice(start, end).match(DIRECTIVE) ?? []);
}

/**
 * The earlier text without the directives that the later one repeats. An agent that was sent back often does so, and
 * each would be carried out twice.
 */
function withoutRepeated(earlier: string, later: string): string {
  const again = new Set(directiveTexts(later).map(contentOf));
  if (again.size === 0) return earlier;
  return changeOutsideCode(earlier, (stretch) =>
    stretch.replace(DIRECTIVE, (directive) => (again.has(contentOf(directive)) ? '' : directive)),
  );
}

const joined = (pieces: readonly Piece[]): string =>
  pieces.reduce((whole, { text, gap }) => (whole ? withoutRepeated(whole, text) + gap : '') + text, '');

const withoutSpace = (text: string): string => text.replace(/\s+/g, '');

/** The place behind the last piece of which the result tells. */
function endOf(pieces: readonly Piece[], result: string): number {
  const ending = withoutSpace(result);
  let said = withoutSpace(pieces.map(({ text }) => text).join(''));
  let end = pieces.length;
  while (end > 0 && !said.endsWith(ending)) {
    end--;
    said = said.slice(0, said.length - withoutSpace(pieces[end]?.text ?? '').length);
  }
  return end;
}

export function createSaidText(): SaidText {
  let pieces: Piece[] = [];
  let gap: string | undefined;

  /** Drops what the CLI takes back: a message whose tool call was broken, and which the agent says anew. */
  function withdraw(uuids: unknown): void {
    const start = Array.isArray(uuids) ? pieces.findIndex(({ uuid }) => uuids.includes(uuid)) : -1;
    if (start < 0) return;
    gap = pieces[start]?.gap;
    pieces = pieces.slice(0, start);
  }

  function add({ uuid, message }: Fields): void {
    const { id, content } = recordOf(message);
    for (const { type, text } of recordsOf(content)) {
      if (type === 'text' && textOf(text)) {
        // Two texts of one message are one, unless it has thought between them.
        const isNext = id !== undefined && pieces.at(-1)?.id === id;
        pieces.push({ id, uuid, text: textOf(text), gap: gap ?? (isNext ? '' : EMPTY_LINE) });
        gap = undefined;
      } else {
        gap ??= EMPTY_LINE;
      }
    }
  }

  return {
    note(event) {
      if (event.parent_tool_use_id) return;
      if (event.type === 'assistant') {
        withdraw(event.supersedes);
        add(event);
      } else if (recordsOf(recordOf(event.message).content).some(({ type }) => type === 'tool_result')) {
        pieces = [];
        gap = undefined;
      } else if (event.retracted_message_uuids) {
        withdraw(event.retracted_message_uuids);
      } else {
        gap = isOutputLimit(event) ? (gap ?? '') : EMPTY_LINE;
      }
    },
    answer(last) {
      // While sub-agents work, the CLI holds a result back, and what the agent says to their news comes before it.
      const end = endOf(pieces, last);
      if (end === 0) return last;
      const whole = joined(pieces.slice(0, end));
      pieces = pieces.slice(end);
      return whole;
    },
  };
}
