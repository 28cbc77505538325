// A hook of the user's may refuse a prompt, and say why. Some hooks quote what they refuse. But a prompt can hold the
// vault, and the reason is shown and stored: nothing that only the prompt could have told it stays there.
import { literally } from '../../../base/prose.ts';

const READ_MAX = 2000;
const SHOWN_MAX = 300;
/** How many words in a row are no coincidence. */
const QUOTED_WORDS = 4;
/** How many of the prompt's words, for each of its own, show that the hook has only repeated it. */
const ECHO = 2;
const SHORTEST_CODE = 3;
const SHORTEST_VALUE = 4;

const WORD = /[\p{L}\p{N}]+/gu;
const HAS_DIGIT = /\p{N}/u;
const VAULT_BEGINS = /^Project "[^\n]*":\n {2}- /m;
const NAME = /^(?:Project ".*":| {2}- [^\n:]*:)/gm;
const GONE = '•';
const ALL_GONE = /•(?:[^\p{L}\p{N}•]*•)*/gu;

/** The text's words, in lower case: some hooks read their prompt so. */
const wordsOf = (text: string): string[] => (text.match(WORD) ?? []).map((word) => word.toLowerCase());

/** The text without the escapes of JSON, in which hooks get their prompt. */
function withoutEscapes(text: string): string {
  return text
    .replace(/\\u([\da-f]{4})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/\\[nrt]/g, ' ')
    .replace(/\\(["\\/])/g, '$1');
}

/** All that the vault holds, up to the last line that may end it: a value may hold such lines, and empty ones. */
function vaultIn(prompt: string): string {
  const start = prompt.search(VAULT_BEGINS);
  return start < 0 ? '' : prompt.slice(start, prompt.lastIndexOf('\n]')).replace(NAME, '');
}

/** Where the text holds a value of the vault, one of its lines or a part that stands alone. */
function valuesIn(text: string, vault: string): { start: number; end: number }[] {
  const said = text.toLowerCase();
  const parts = [/.+/g, /\S+/g].flatMap((part) => vault.match(part) ?? []).map((part) => part.trim());
  const found = [...new Set(parts)].filter(
    (part) => part.length >= SHORTEST_VALUE && said.includes(part.toLowerCase()),
  );
  if (found.length === 0) return [];
  const pattern = new RegExp(
    found
      .sort((a, b) => b.length - a.length)
      .map(literally)
      .join('|'),
    'giu',
  );
  return Array.from(text.matchAll(pattern), ({ 0: { length }, index }) => ({ start: index, end: index + length }));
}

/** The hook's reason, on one line; empty when it gave none of its own. */
export function hookReason(said: string, prompt: string): string {
  // A secret that the cut goes through could no longer be known.
  const text = withoutEscapes(said.length > READ_MAX ? said.slice(0, READ_MAX).replace(/\S*$/, '') : said);
  const words = wordsOf(text);
  const known = prompt.toLowerCase();
  const asked = ` ${wordsOf(prompt).join(' ')} `;
  const vault = vaultIn(prompt);
  const values = valuesIn(text, vault);
  const secrets = wordsOf(vault).join(' ');
  const isCode = (word: string) => HAS_DIGIT.test(word) && word.length >= SHORTEST_CODE && known.includes(word);
  /** Whether the vault holds the word, or a longer one: hooks show where they found something, and cut it anywhere. */
  const isSecret = (word: string) => word.length >= SHORTEST_VALUE && secrets.includes(word);
  const quoted = Array.from(text.matchAll(WORD), ({ 0: { length }, index }, at) => {
    const word = words[at] ?? '';
    return isCode(word) || isSecret(word) || values.some(({ start, end }) => start <= index && index + length <= end);
  });
  for (let at = 0; at + QUOTED_WORDS <= words.length; at++) {
    if (asked.includes(` ${words.slice(at, at + QUOTED_WORDS).join(' ')} `)) quoted.fill(true, at, at + QUOTED_WORDS);
  }
  const count = quoted.filter(Boolean).length;
  if (count > ECHO * (words.length - count)) return '';
  let at = 0;
  const own = text.replace(WORD, (word) => (quoted[at++] ? GONE : word)).replace(ALL_GONE, '…');
  const shown = own.replace(/\s+/g, ' ').trim();
  return shown.length > SHOWN_MAX ? `${shown.slice(0, SHOWN_MAX)}…` : shown;
}
