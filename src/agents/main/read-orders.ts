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
function wordsOf({ name, payload }: WrittenDirective): string[] {
  const text = decodeBase64Text(payload) ?? payload;
  const fields = parseJson(text);
  return [name, ...(isRecord(fields) ? textEntries(fields).flat() : [text])].map(bare);
}

/** `tell` hears of each order once. */
export function createReadOrders(tell: (hashes: string[]) => void): ReadOrders {
  const known = new Set<string>();
  let told = 0;
  let ownWords = '';
  let rest = '';

  /** Agents have a command encode their orders, and some have it print them whole. */
  const isMade = (directive: WrittenDirective) =>
    directive.payload !== '' && ownWords.includes(SIGN) && wordsOf(directive).every((word) => ownWords.includes(word));

  function note(directives: WrittenDirective[], isOwn: (directive: WrittenDirective) => boolean): void {
    const fresh: string[] = [];
    for (const directive of directives) {
      const hash = sha256Hex(_dirSig(directive.name, directive.payload));
      if (known.has(hash) || told > TOLD_MAX) continue;
      known.add(hash);
      if (isOwn(directive)) fresh.push(OWN + hash);
      else fresh.push(++told > TOLD_MAX ? ANY_ORDER : hash);
    }
    if (fresh.length > 0) tell(fresh);
  }

  const read = (text: string) => note(directivesIn(text), isMade);

  return {
    read,
    said(words) {
      ownWords += bare(words);
      if (ownWords.length > 2 * OWN_WORDS_MAX) ownWords = ownWords.slice(-OWN_WORDS_MAX);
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
