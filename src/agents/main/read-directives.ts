// Directives that an agent has only read, in whatever its tools told it. A reply that repeats one does not act by it.
// Each is told by the hash of its identity, and never by what it carries.
import { decodeBase64Text } from '../../base/base64.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { sha256Hex } from '../../base/main/hash.ts';
import { MiB } from '../../base/sizes.ts';
import {
  _dirSig,
  ANY_DIRECTIVE,
  type ANY_GATE,
  BEFORE_SIGN,
  directivesIn,
  GIVEN,
  LONGEST_DIRECTIVE,
  OWN,
  SIGN,
  unescaped,
  type WrittenDirective,
} from '../directives.ts';

/** Far above what honest texts hold. With more, no directive counts. */
const TOLD_MAX = 2000;
const OWN_WORDS_MAX = MiB;

export interface ReadDirectives {
  /** Takes the agent's own words, those of its calls included: text, or the JSON that a program tells them in. */
  said(words: string): void;
  /** Takes what the agent was told. */
  read(text: string): void;
  /** Takes the next piece of a text that is too long to be held. */
  readOn(piece: string): void;
  /**
   * Takes what the agent is given with every turn, such as its project's instructions. A directive without any text of
   * its own is not noted there: nobody could ever order it again. `cameFirst`: the agent had it before it wrote anything,
   * so what it has written since is a copy, too.
   */
  given(text: string, cameFirst?: boolean): void;
  /** The agent was told something that cannot be searched: after that, no directive of this kind counts. */
  unsearched(kind: typeof ANY_DIRECTIVE | typeof ANY_GATE): void;
}

const bare = (text: string) => unescaped(text).replace(/[\s'"`]+/g, '');

/** The texts in a payload. Whoever writes it has to write these, in whatever form. */
function textsOf(payload: string): string[] {
  const text = decodeBase64Text(payload) ?? payload;
  return isRecord(parseJson(text)) ? (text.match(/"(?:[^"\\]|\\.)*"/g) ?? []) : [text];
}

const WORD = /[\p{L}\p{N}]+/gu;
/** Finds what encodes, in a command without its blanks. No search needs such a thing. */
const ENCODER = /base64|b64|btoa|opensslenc/i;

/** Makes the reader of one run. `tell` hears of each directive once. */
export function createReadDirectives(tell: (hashes: string[]) => void): ReadDirectives {
  const known = new Set<string>();
  let ownWords = '';
  let encodes = false;
  /** The words of calls and messages that hold a directive, or a script for some. */
  const directiveWords = new Set<string>();
  let rest = '';

  /** Whether such words make up the text, as in a loop that makes a directive for each word, or for each number. */
  function isPutTogether(text: string): boolean {
    const words = text.match(WORD) ?? [];
    const isKnown = (word: string) => word === '' || directiveWords.has(word);
    return words.length > 1 && words.every((word) => isKnown(word) || isKnown(word.replace(/\p{N}+/gu, '')));
  }

  /** Whether the agent made the directive: agents have a command encode theirs, and some have it print them whole. */
  const isMade = ({ name, payload }: WrittenDirective) =>
    payload !== '' &&
    encodes &&
    [SIGN, name].every((word) => ownWords.includes(word)) &&
    textsOf(payload).every((text) => ownWords.includes(bare(text)) || isPutTogether(unescaped(text)));

  function note(directives: WrittenDirective[], isOwn: (directive: WrittenDirective) => boolean, mark = ''): void {
    const fresh: string[] = [];
    for (const directive of directives) {
      const hash = mark + sha256Hex(_dirSig(directive.name, directive.payload));
      if (known.has(hash) || known.size > TOLD_MAX) continue;
      known.add(hash);
      if (known.size > TOLD_MAX) fresh.push(ANY_DIRECTIVE);
      else fresh.push(isOwn(directive) ? OWN + hash : hash);
    }
    if (fresh.length > 0) tell(fresh);
  }

  const read = (text: string) => note(directivesIn(text), isMade);

  return {
    read,
    given(text, cameFirst) {
      const withText = directivesIn(text).filter(({ payload }) => /\D/.test(payload));
      note(withText, () => false, cameFirst ? GIVEN : '');
    },
    unsearched(kind) {
      if (!known.has(kind)) tell([kind]);
      known.add(kind);
    },
    said(words) {
      const written = bare(words);
      ownWords += written;
      if (ownWords.length > 2 * OWN_WORDS_MAX) ownWords = ownWords.slice(-OWN_WORDS_MAX);
      encodes ||= ENCODER.test(written);
      if (written.includes(SIGN)) for (const word of unescaped(words).match(WORD) ?? []) directiveWords.add(word);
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
