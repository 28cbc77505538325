// The two repairs of a reply before the page gets it.
import { WRAPPED_LINE } from '../agents/directives.ts';

const OPEN_DIRECTIVE_LINE = new RegExp(
  String.raw`(?<![^\n])[ \t]*@@ZUV:([A-Za-z_]+)(?::[\w+/=]*(?:${WRAPPED_LINE})+|:(?!\s*\{)[^\r\n@]*)?(?=\r?(?:\n|$))`,
  'g',
);
const TRAILING_BLANKS = /(?<![ \t])[ \t]+$/;
/** The directives that never go on in another line, for they hold an id at most. */
const ONE_LINE_DIRECTIVES = ['delivery', 'end_delivery', 'kanban_done', 'kanban_play'];

function opensDirectiveLine(text: string, at: number): boolean {
  const opening = /(?<=\n[ \t]*)@@ZUV:/y;
  opening.lastIndex = at;
  return opening.test(text);
}

/** Closes the directive lines that lack their "@@", where they would swallow the text up to some later "@@". */
export function cierraOrdenes(text: string): string {
  return text.replace(OPEN_DIRECTIVE_LINE, (line, name: string, at: number) => {
    const next = text.indexOf('@@', at + line.length);
    if (next < 0) return line;
    const endsHere = ONE_LINE_DIRECTIVES.includes(name.toLowerCase()) || opensDirectiveLine(text, next);
    return endsHere ? `${line.replace(TRAILING_BLANKS, '')}@@` : line;
  });
}

const SIGNATURE_LINE =
  /^[ \t]*(?:(?:\*\*?|__?|`)[ \t]*)?I (?:do not |don['’]t )?have the context[ \t]*(?:[.!][ \t]*)?(?:(?:\*\*?|__?|`)[ \t]*)?(?:[.!][ \t]*)?\r?$/i;
const DIRECTIVE_LINE = /^[ \t]*@@ZUV:.*@@[ \t]*\r?$/s;

const isSubstantive = (line: string) => line.trim() !== '' && !DIRECTIVE_LINE.test(line) && !SIGNATURE_LINE.test(line);

/**
 * Drops a closing "I have the context", which a workspace's instructions may ask for, unless it is all that is said.
 */
export function sinFirmaContexto(text: string): string {
  const lines = text.split('\n');
  const last = lines.findLastIndex(isSubstantive);
  if (last < 0) return text;
  const kept = lines.filter((line, at) => at <= last || !SIGNATURE_LINE.test(line));
  return kept.length === lines.length ? text : kept.join('\n').trimEnd();
}
