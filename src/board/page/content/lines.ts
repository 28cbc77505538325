// A card's content as an agent reads it: steps in their order, and code that can be copied and run.
import { inert } from './text.ts';

const names = (list: string) => new Set(list.split(' '));

/** Elements that stand on lines of their own. */
const BLOCKS = names(
  'ADDRESS ARTICLE BLOCKQUOTE CAPTION DD DIV DL DT FIGURE FOOTER H1 H2 H3 H4 H5 H6 HEADER HR LI OL P PRE SECTION TABLE TD TH TR UL',
);
/** Those that the editor sets apart from what stands around them. */
const APART = names('BLOCKQUOTE DL FIGURE H1 H2 H3 H4 H5 H6 HR OL P PRE UL');
const LISTS = names('OL UL');
const IN_LIST = names('LI OL UL');
const UNSEEN = names('SCRIPT STYLE TEMPLATE');

/** Whether blanks, tabs and line breaks of its text are there for the reader, too. */
export const keepsBlanks = (element: Element) =>
  element.nodeName === 'PRE' || /white-space:\s*pre/.test(element.getAttribute('style') ?? '');

/** A line break of the markup alone, which the editor shows as a blank. A non-breaking blank is no part of it. */
const SOURCE_BREAK = /(?<![ \t])[ \t]*[\r\n][ \t\r\n]*/g;

function indented(lines: string[], by: number): string[] {
  const blanks = ' '.repeat(by);
  return lines.map((line) => line && blanks + line);
}

/** A row on one line. One that holds code, or a single cell, keeps its lines. */
function rowLines(row: Element, isPre: boolean): string[] {
  const cells = [...row.children];
  if (cells.length < 2 || row.querySelector('pre')) return linesIn(row, isPre);
  const wordsIn = (cell: Element) => linesIn(cell, isPre).map((line) => line.trim());
  const words = cells.map((cell) => wordsIn(cell).filter(Boolean).join(' '));
  return [words.join(' | ').trimEnd()];
}

function linesIn(root: Node, isPre: boolean): string[] {
  const lines: string[] = [];
  let line = '';
  let isApart = false;
  let number = root instanceof HTMLOListElement ? root.start : 0;

  function add(seen: string): void {
    // Between two paragraphs, an empty line that was typed is the gap.
    if (isApart && seen && lines.at(-1)) lines.push('');
    isApart = false;
    lines.push(seen);
  }

  function breakLine(): void {
    add(line.replaceAll('\u00a0', ' ').trimEnd());
    line = '';
  }

  /** Ends a line that an element ends. One of mere markup between two elements is none. */
  function endLine(): void {
    if (/[^ \t\r\n]/.test(line)) breakLine();
    line = '';
  }

  function addText(text: string, isPre: boolean): void {
    if (!isPre) {
      const shown = text.replace(SOURCE_BREAK, ' ');
      line += line || !/^[ \t]*[\r\n]/.test(text) ? shown : shown.slice(1);
      return;
    }
    text.split(/\r\n?|\n/).forEach((part, at) => {
      if (at > 0) breakLine();
      line += part;
    });
  }

  function itemLines(item: HTMLLIElement, isPre: boolean): string[] {
    const [first, ...rest] = linesIn(item, isPre);
    if (item.value) number = item.value;
    const mark = root.nodeName === 'OL' ? `${number++}.` : '-';
    return [first ? `${mark} ${first}` : mark, ...indented(rest, mark.length + 1)];
  }

  function addBlock(block: Element, isPre: boolean): void {
    endLine();
    const isInnerList = LISTS.has(block.nodeName) && IN_LIST.has(root.nodeName);
    const stands = APART.has(block.nodeName) && !isInnerList;
    isApart ||= stands;
    let inner: string[];
    if (block instanceof HTMLLIElement) inner = itemLines(block, isPre);
    else if (block.nodeName === 'TR') inner = rowLines(block, isPre);
    else inner = linesIn(block, isPre);
    // The browser may put an inner list beside its item.
    for (const text of isInnerList && root.nodeName !== 'LI' ? indented(inner, 3) : inner) add(text);
    isApart ||= stands;
  }

  function read(parent: Node, isPre: boolean): void {
    for (const node of parent.childNodes) {
      if (node instanceof Text) addText(node.data, isPre);
      if (!(node instanceof Element) || UNSEEN.has(node.nodeName)) continue;
      const isInPre = isPre || keepsBlanks(node);
      if (node.nodeName === 'BR') breakLine();
      else if (BLOCKS.has(node.nodeName)) addBlock(node, isInPre);
      else read(node, isInPre);
    }
  }

  read(root, isPre);
  endLine();
  return lines;
}

/** A card's content with its lines, their indentation and the numbers of its lists. */
export const kbLines = (html: string): string => linesIn(inert(html), false).join('\n').replace(/^\n+/, '').trimEnd();
