// A note's or a node's HTML as text for a model. One cursor goes forward over it, so no text takes long.
import { fileURLToPath } from 'node:url';
import { attempt } from '../../../base/answer.ts';
import { corta, foldEmptyLines } from '../../../base/prose.ts';
import { unescapeMarkup } from '../../../chat/markdown/index.ts';

export const ENTRADA_MAX = 200_000;

const TAG = /^<\s*(?:(\/)\s*)?([a-z\d]+)/i;
const ATTRIBUTE = /([^\s=<>/"']+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]*)))?/g;
const LINE_TAG = /^(?:br|div|p|h[1-6]|blockquote|pre|ul|ol)$/;
const BLANK = /[ \t\n\r]/;

const isFile = (address: string) => /^file:/i.test(address);
const isOnline = (address: string) => /^https?:/i.test(address);

function pathOf(address: string): string {
  const bare = address.replace(/^file:\/\//i, '');
  return attempt(() => fileURLToPath(address)) ?? attempt(() => decodeURI(bare)) ?? bare;
}

/** Where the tag ends that begins at `start`; -1 when it does not. A ">" in a quoted value is part of that. */
function endOfTag(html: string, start: number): number {
  let place: 'name' | 'before value' | 'value' = 'name';
  for (let at = start + 1; at < html.length; at++) {
    const sign = html.charAt(at);
    if (sign === '>') return at;
    if (BLANK.test(sign)) {
      if (place === 'value') place = 'name';
    } else if (place === 'before value') {
      place = 'value';
      if (sign !== '"' && sign !== "'") continue;
      at = html.indexOf(sign, at + 1);
      if (at < 0) return -1;
      place = 'name';
    } else if (sign === '=' && place === 'name') {
      place = 'before value';
    }
  }
  return -1;
}

/** The value of the first attribute of that name; empty for none. `written` begins behind the tag's name. */
function attr(written: string, wanted: string): string {
  for (const [, name = '', double, single, bare] of written.matchAll(ATTRIBUTE)) {
    if (name.toLowerCase() === wanted) return unescapeMarkup(double ?? single ?? bare ?? '');
  }
  return '';
}

/** A piece of the text. A literal keeps its blanks, for it holds a path or an address. */
interface Chunk {
  text: string;
  isLiteral?: true;
}

function join(chunks: Chunk[]): string {
  let joined = '';
  /** How many line feeds stand at the end, of which there are never more than two. */
  let feeds = 1;
  for (const { text, isLiteral } of chunks) {
    if (isLiteral) {
      joined += text;
      feeds = 0;
      continue;
    }
    const tidy = foldEmptyLines(text.replace(/[ \t\u00a0]+/g, ' ').replace(/ ?\n ?/g, '\n'));
    const words = tidy.replace(/^\n+/, '');
    const leading = Math.max(0, Math.min(tidy.length - words.length, 2 - feeds));
    if (leading === 0 && !words) continue;
    joined += '\n'.repeat(leading) + words;
    feeds = words ? words.length - words.replace(/\n+$/, '').length : Math.min(2, feeds + leading);
  }
  return joined.trim();
}

function imageOf(src: string): string {
  if (isFile(src)) return ` [imagen: ${pathOf(src)}] `;
  return isOnline(src) ? ` [imagen: ${src}] ` : ' [imagen] ';
}

function linkOf(href: string): string {
  if (isOnline(href)) return ` (${href})`;
  return isFile(href) ? ` (${pathOf(href)})` : '';
}

export function aTexto(html: string): string {
  const source = corta(html, ENTRADA_MAX);
  const chunks: Chunk[] = [];
  let href = '';
  /** The attachment that is being read. What the page shows inside is dropped when it ends: its path says all. */
  let attachment: { from: number; depth: number } | undefined;

  const add = (text: string) => void chunks.push({ text });
  const addLiteral = (text: string) => void (text && chunks.push({ text, isLiteral: true }));

  function insideAttachment(inner: { from: number; depth: number }, name: string, closes: boolean): void {
    if (name !== 'span') return;
    inner.depth += closes ? -1 : 1;
    if (inner.depth > 0) return;
    chunks.length = inner.from;
    attachment = undefined;
  }

  function opened(name: string, attributes: string): void {
    if (name === 'a') href = attr(attributes, 'href');
    else if (name === 'li') add('\n- ');
    else if (name === 'span' && attr(attributes, 'class').split(/\s+/).includes('kb-file')) {
      const path = attr(attributes, 'data-path');
      addLiteral(` [archivo: ${isFile(path) ? pathOf(path) : path}] `);
      attachment = { from: chunks.length, depth: 1 };
    }
  }

  function readTag(name: string, closes: boolean, attributes: string): void {
    if (name === 'img') addLiteral(imageOf(attr(attributes, 'src')));
    else if (attachment) insideAttachment(attachment, name, closes);
    else if (name === 'b' || name === 'strong') add('**');
    else if (LINE_TAG.test(name)) add('\n');
    else if (!closes) opened(name, attributes);
    else if (name === 'a') {
      addLiteral(linkOf(href));
      href = '';
    }
  }

  for (let at = 0; at < source.length; ) {
    const start = source.indexOf('<', at);
    const end = start < 0 ? -1 : endOfTag(source, start);
    add(unescapeMarkup(source.slice(at, end < 0 ? undefined : start)));
    if (end < 0) break;
    const tag = source.slice(start, end + 1);
    const [beginning = '', slash, name] = TAG.exec(tag) ?? [];
    if (name) readTag(name.toLowerCase(), slash !== undefined, tag.slice(beginning.length, -1));
    else add(tag);
    at = end + 1;
  }
  return join(chunks);
}
