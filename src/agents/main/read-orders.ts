// Orders to the application that an agent has only read, in whatever its tools told it. A reply that repeats one does not
// act by it. Each is told by the hash of its identity, and never by what it carries.
import { decodeBase64Text } from '../../base/base64.ts';
import { isRecord, parseJson, textEntries } from '../../base/json.ts';
import { sha256Hex } from '../../base/main/hash.ts';
import { MiB } from '../../base/sizes.ts';
import {
  _dirSig,
  ANY_ORDER,
  BEFORE_SIGN,
  directivesIn,
  LONGEST_DIRECTIVE,
  OWN,
  SIGN,
  unescaped,
  type WrittenDirective,
} from '../directives.ts';

/** Far above what honest texts hold. With more, no order counts. */
const TOLD_MAX = 2000;
const OWN_WORDS_MAX = MiB;

export interface ReadOrders {
  /** The agent's own words, those of its calls included: text, or the JSON that a program tells them in. */
  said(words: string): void;
  /** What it was told. */
  read(text: string): void;
  /** The next piece of a text that is too long to be held. */
  readOn(piece: string): void;
}

const bare = (text: string) => unescaped(text).replace(/[\s'"`]+/g, '');

/** Whoever writes it has to write these, in whatever form. */
function textsOf(payload: string): string[] {
  const text = decodeBase64Text(payload) ?? payload;
  const fields = parseJson(text);
  return isRecord(fields) ? textEntries(fields).flat() : [text];
}

const latest = (words: string) => (words.length > 2 * OWN_WORDS_MAX ? words.slice(-OWN_WORDS_MAX) : words);

/** `tell` hears of each order once. */
export function createReadOrders(tell: (hashes: string[]) => void): ReadOrders {
  const known = new Set<string>();
  let ownWords = '';
  /** Of them, those of calls and messages that hold a directive, or a script for some. */
  let ordering = '';
  let rest = '';

  /** As by a loop, which makes an order for each of its words. */
  function isPutTogether(text: string): boolean {
    const words = text.match(/\p{L}+/gu) ?? [];
    return words.length > 1 && words.every((word) => ordering.includes(word));
  }

  /** Agents have a command encode their orders, and some have it print them whole. */
  const isMade = ({ name, payload }: WrittenDirective) =>
    payload !== '' &&
    [SIGN, name].every((word) => ownWords.includes(word)) &&
    textsOf(payload).every((text) => ownWords.includes(bare(text)) || isPutTogether(text));

  function note(directives: WrittenDirective[], isOwn: (directive: WrittenDirective) => boolean): void {
    const fresh: string[] = [];
    for (const directive of directives) {
      const hash = sha256Hex(_dirSig(directive.name, directive.payload));
      if (known.has(hash) || known.size > TOLD_MAX) continue;
      known.add(hash);
      if (known.size > TOLD_MAX) fresh.push(ANY_ORDER);
      else fresh.push(isOwn(directive) ? OWN + hash : hash);
    }
    if (fresh.length > 0) tell(fresh);
  }

  const read = (text: string) => note(directivesIn(text), isMade);

  return {
    read,
    said(words) {
      const written = bare(words);
      ownWords = latest(ownWords + written);
      if (written.includes(SIGN)) ordering = latest(ordering + written);
      note(directivesIn(words), () => true);
    },
    readOn(piece) {
      const text = rest + piece;
      read(text);
      const open = text.lastIndexOf(SIGN);
      const isOpen = open >= 0 && text.length - open < LONGEST_DIRECTIVE;
      rest = text.slice(isOpen ? Math.max(0, open - BEFORE_SIGN) : -BEFORE_SIGN);
    },
  };
}
