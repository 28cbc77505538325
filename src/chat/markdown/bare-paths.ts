import { escapeHtml } from '../../ui/escape.ts';
import { fileLinkHtml } from './link-markup.ts';
import { unescapeMarkup } from './unescape.ts';

/** A name may hold blanks, so a candidate takes all that follows: only the disk knows where the path ends. */
const RUTA_SUELTA = /(?<![^\s(])(?:~|\/(?:Users|Applications|Volumes|Library|System|private|tmp|opt|etc|var))\/.*/s;

const SENTENCE_GOES_ON = /[,;:!?]\s|\s[—–]\s|\s\(/;
const PUNCTUATION = /[\s.,;:!?)\]}'"]/;
const SHORTEST_PATH = 4;

export function withoutTrailingPunctuation(text: string): string {
  let end = text.length;
  while (PUNCTUATION.test(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}

function linkCandidate(escaped: string): string {
  // As plain text, or the ";" of an escape would pass for punctuation.
  const candidate = unescapeMarkup(escaped);
  const path = withoutTrailingPunctuation(candidate);
  if (path.length < SHORTEST_PATH) return escaped;
  const cut = path.search(SENTENCE_GOES_ON);
  const shown = cut < 0 ? path : withoutTrailingPunctuation(path.slice(0, cut));
  return fileLinkHtml(escapeHtml(shown), { path }) + escapeHtml(candidate.slice(shown.length));
}

/** Links the absolute paths of a line's markup, except those in a link or a code span. */
export function linkifyBarePaths(markup: string): string {
  if (!markup.includes('/')) return markup;
  let shelters = 0;
  return markup.replace(/<[^>]*>?|[^<]+/g, (piece) => {
    if (!piece.startsWith('<')) return shelters > 0 ? piece : piece.replace(RUTA_SUELTA, linkCandidate);
    if (/^<\/?(?:a|code)[\s>]/i.test(piece)) shelters += piece[1] === '/' ? -1 : 1;
    return piece;
  });
}
