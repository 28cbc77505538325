// How a directive is written, and when two are the same action.

import { decodeBase64Text } from '../base/base64.ts';
import { isRecord, parseJson } from '../base/json.ts';
import { KiB } from '../base/sizes.ts';

/** What is still to be written: punctuation as it stands, or a value. */
type Unwritten = string | { value: unknown };

function piecesOf(value: unknown): Unwritten[] {
  if (Array.isArray(value)) return ['[', ...value.flatMap((item, at) => [at > 0 ? ',' : '', { value: item }]), ']'];
  if (!isRecord(value)) return [JSON.stringify(value) ?? 'null'];
  const fields = Object.keys(value)
    .sort()
    .flatMap((key, at) => [`${at > 0 ? ',' : ''}${JSON.stringify(key)}:`, { value: value[key] }]);
  return ['{', ...fields, '}'];
}

/** JSON with sorted keys. Without recursion: an identity must not depend on how much stack its caller had left. */
export function _stableJson(value: unknown): string {
  let json = '';
  const stack: Unwritten[] = [{ value }];
  for (let next = stack.pop(); next !== undefined; next = stack.pop()) {
    if (typeof next === 'string') json += next;
    else for (const piece of piecesOf(next.value).reverse()) stack.push(piece);
  }
  return json;
}

/** What makes two directives the same. It may hold a credential in the clear: never store or log it, only its hash. */
export function _dirSig(name: string, payload = ''): string {
  const kind = name.toLowerCase();
  if (kind === 'open_panels') return `${kind}|${Number.parseInt(payload, 10) || 0}`;
  if (kind === 'close_panel') return kind;
  const value = parseJson(decodeBase64Text(payload));
  return value === undefined ? `${name}|raw:${payload.replace(/\s+/g, '')}` : `${name}|${_stableJson(value)}`;
}

export interface WrittenDirective {
  name: string;
  /** Base64 or a number; empty for none. */
  payload: string;
}

/** The sign of every directive: nothing is one without it, and few texts hold it. */
export const SIGN = 'ZUV:';
/** Room for the two signs in front of that, escaped several times over. */
export const BEFORE_SIGN = 40;
/** Far more than anybody writes. */
export const LONGEST_DIRECTIVE = 256 * KiB;

/**
 * A line on which base64 goes on holds nothing else. It follows one of a length at which programs wrap, or is itself
 * longer than words are or has signs that they lack. Nothing goes on behind a "=".
 */
export const WRAPPED_LINE = [
  String.raw`(?<!=)[ \t\r]*\n[ \t]*(?=[\w+/=])(?:(?<=(?<![\w+/=])[\w+/=]{40,76}\s+)|(?=[\w+/=]{40}|\w*(?:[\d+/=]|[a-z][A-Z])))`,
  String.raw`[\w+/=]+(?=@?[ \t\r]*(?:\n|$))`,
].join('');

/** Finds directives that lack their end. A credential may stand in any of their lines. */
export const UNCLOSED = new RegExp(
  [
    // JSON that was not encoded, up to an empty line, or to one that is none behind a closing brace.
    String.raw`@@ZUV:\w+:\s*\{[^\n@]*(?:(?:@(?!@)|\n(?!\s*\n)(?:(?<!\}\s+)|(?=\s*["{}[\],@])))[^\n@]*)*(?:@@(?!ZUV:))?`,
    // Base64, whose last line may end the mark after all.
    String.raw`@@ZUV:\w+:[\w+/=]*(?=[ \t\r]*\n)(?:${WRAPPED_LINE})*(?:@(?!@)|[ \t\r]*\n[ \t]*[\w+/=]*@@(?!ZUV:))?`,
  ].join('|'),
  'g',
);

/**
 * Finds directives that have their end. None holds an "@". Only base64 goes on behind an empty line: what else stands
 * there is text that names a directive.
 */
export const CLOSED = /@@ZUV:(?:\w+:[\w+/=\s]*|[^\n@]*(?:\n(?!\s*\n)[^\n@]*)*)@@(?!ZUV:)/g;

/** Finds a directive where it begins, with all that may belong to it, whole or not. */
export const MARK = new RegExp([CLOSED, UNCLOSED, /@@ZUV:[^\n]*/].map(({ source }) => source).join('|'), 'y');

const NAMED = /@@ZUV:(\w+)/;
const WRITTEN = [
  /@@ZUV:\w+(?::([^@]*))?@@/,
  // The application closes one in a reply that lacks its end. At the end of a text it may go on in the next piece.
  new RegExp(String.raw`@@ZUV:\w+:([\w+/=]+(?:${WRAPPED_LINE})*)(?=[^\w+/=])`),
  /@@ZUV:\w+:([\w+/= \t]+)(?=[^\w+/= \t])/,
];
const PAYLOAD = /^[\w+/=]*$/;
/** What may stand before a line on which a payload goes on: nothing, a number, the sign of a comment, that of a diff. */
const LINE_BEGINNINGS = [/^/, /^.*[^\w+/=]/, /^.*[^\w+/=\s]/, /^\s*\d+\s/, /^\++/];

/** The text without its escapes. What a program tells comes as JSON, and may hold JSON itself. */
export function unescaped(text: string): string {
  if (!text.includes('\\')) return text;
  return text
    .replace(/(?<!\\)\\+u([\da-f]{4})/gi, (_escape, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/(?<!\\)\\+[nr]/g, '\n')
    .replace(/(?<!\\)\\+[tf]/g, '\t')
    .replaceAll('\\', '');
}

/**
 * The payloads that may be meant. One may hold blanks anywhere, and nobody can tell for certain which signs of its
 * lines are its own.
 */
function readingsOf(written: string): string[] {
  const [first = '', ...others] = written.split('\n');
  const readings = LINE_BEGINNINGS.map((beginning) =>
    [first, ...others.map((line) => line.trimEnd().replace(beginning, ''))].join('').replace(/\s+/g, ''),
  );
  return [...new Set(readings)].filter((payload) => PAYLOAD.test(payload));
}

/** Stands in a list of hashes of directives that an agent has read: too many to be listed. */
export const ANY_DIRECTIVE = '*';
/** The directives that can give a loop a command of its own, its gate. */
export const GATED = ['loop_create', 'loop_update'];
/**
 * Stands there when the agent has looked at a picture or a PDF. Nobody can search those, so a loop that brings a command
 * of its own may come from there.
 */
export const ANY_GATE = 'gate';
/** Stands there before the hash of a directive that the agent had written itself before. */
export const OWN = 'own:';
/** Stands there before the hash of one that the agent had been given before it wrote anything. */
export const GIVEN = 'given:';

/** All that the first directive of the text may be. */
function directiveIn(text: string): WrittenDirective[] {
  const name = NAMED.exec(text)?.[1]?.toLowerCase();
  if (!name) return [];
  const readings = WRITTEN.flatMap((pattern) => {
    const found = pattern.exec(text);
    return found ? readingsOf(found[1] ?? '') : [];
  });
  const payloads = [...new Set(readings)];
  const sound = payloads.length > 1 ? payloads.filter((payload) => decodeBase64Text(payload) !== undefined) : [];
  return (sound.length > 0 ? sound : payloads.slice(0, 1)).map((payload) => ({ name, payload }));
}

/** Characters that nobody sees, and that an agent leaves out when it repeats a text. */
const UNSEEN = /\p{Default_Ignorable_Code_Point}+/gu;

/** Every directive of the text with all that it carries, however the text escapes it, and each once. */
export function directivesIn(written: string): WrittenDirective[] {
  const text = written.replace(UNSEEN, '');
  const found = new Map<string, WrittenDirective>();
  let before = 0;
  for (let at = text.indexOf(SIGN); at >= 0; at = text.indexOf(SIGN, before)) {
    const start = Math.max(before, at - BEFORE_SIGN);
    before = at + SIGN.length;
    const next = text.indexOf(SIGN, before);
    const end = Math.min(next < 0 ? text.length : next, at + LONGEST_DIRECTIVE);
    for (const directive of directiveIn(unescaped(text.slice(start, end)))) {
      found.set(`${directive.name}:${directive.payload}`, directive);
    }
  }
  return [...found.values()];
}
