import { escapeHtml } from '../../ui/escape.ts';
import { fileLinkHtml } from './link-markup.ts';
import { unescapeMarkup } from './unescape.ts';

const ROOT = '(?:~|/(?:Users|home|root|Applications|Volumes|Library|System|private|tmp|opt|etc|var))/';
/** A bare path with all that follows, up to the next one. Names may hold blanks: only the disk knows where it ends. */
const RUTA_SUELTA = new RegExp(`(?<![^\\s(])${ROOT}.*?(?=[\\s(]${ROOT}|$)`, 'gs');

/** Where a reader sees the path end: at punctuation, behind a last slash, behind the ending of a file's name. */
const SENTENCE_GOES_ON = /[,;:!?]\s|\s[—–]\s|\s\(|\s\s|(?<=\/)\s|\s(?<=\.[a-z]\w{0,9}(?::\d{1,9}){0,2}\.?\s)/i;
const PUNCTUATION = /[\s.,;:!?)\]}'"]/;
const SHORTEST_PATH = 4;

export function withoutTrailingPunctuation(text: string): string {
  let end = text.length;
  while (PUNCTUATION.test(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}

/** The path, up to a ")" whose "(" stands before it. */
function withinBrackets(path: string): string {
  const [inner = ''] = path.split(')', 1);
  return inner.includes('(') ? path : inner;
}

export function shownPath(path: string): string {
  const inner = withinBrackets(path);
  const cut = inner.search(SENTENCE_GOES_ON);
  return withoutTrailingPunctuation(cut < 0 ? inner : inner.slice(0, cut)) || path;
}

function linkCandidate(escaped: string): string {
  // As plain text, or the ";" of an escape would pass for punctuation.
  const candidate = unescapeMarkup(escaped);
  const path = withoutTrailingPunctuation(candidate);
  if (path.length < SHORTEST_PATH) return escaped;
  const shown = shownPath(path);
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
