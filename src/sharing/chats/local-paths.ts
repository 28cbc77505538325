// What a person shares tells nobody how his computer is laid out.
import { withoutTrailingSlashes } from '../../base/paths.ts';
import { literally } from '../../base/prose.ts';

const HIDDEN = '<ruta local oculta>';

const FOLDERS = 'Users|Volumes|private|tmp|var|home|opt|etc|usr|bin|sbin|dev|nix|Applications|Library|System';

/**
 * Where a path may begin. After a word, a slash is no path: "fijo/variable". Nor does one begin within a web address.
 */
const START = '(?<![^\\s"\'`´‘’“”«»()[\\]{}<>])';
const NAME_END = '(?![\\p{L}\\p{M}\\p{N}_-])';
/** The rest of a path. That may hold blanks, so nothing tells where it ends within its line. */
const REST = '(?:/[^\\n\\r"\'`\\]<>]*)?';

const OF_EVERY_COMPUTER = new RegExp(`${START}(?:file://)?/(?:${FOLDERS})${NAME_END}${REST}`, 'giu');
const OF_SOME_HOME = new RegExp(`${START}~/[^\\n\\r"'\`\\]<>)]*`, 'gu');

export type HidePaths = (text: string) => string;

/**
 * Makes the function that hides paths. `own`: this user's home and data root, which are hidden by their names wherever
 * they stand.
 */
export function hidingPaths(own: readonly string[]): HidePaths {
  const names = own
    .map(withoutTrailingSlashes)
    .filter(Boolean)
    .sort((one, other) => other.length - one.length);
  const ofThisUser = new RegExp(
    `(?:file://)?(?<![\\p{L}\\p{N}.])(?:${names.map(literally).join('|')})${NAME_END}${REST}`,
    'giu',
  );
  return function _noLocalPaths(text) {
    if (!text.includes('/')) return text;
    const withoutOwn = names.length > 0 ? text.replace(ofThisUser, HIDDEN) : text;
    return withoutOwn.replace(OF_EVERY_COMPUTER, HIDDEN).replace(OF_SOME_HOME, HIDDEN);
  };
}
