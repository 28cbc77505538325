// Markdown within a line: emphasis, links, and paths that stand there bare.
import { escapeHtml } from '../../ui/escape.ts';
import { isWebAddress, localPathOf } from './addresses.ts';
import { linkifyBarePaths } from './bare-paths.ts';
import { emphasize, restoreLoneMarks, restoreMarks } from './emphasis.ts';
import { fileLinkHtml, type LocalTarget, webLinkHtml } from './link-markup.ts';
import { unescapeMarkup } from './unescape.ts';

const ANGLE_START = '&lt;';
const ANGLE_END = '&gt;)';

const unlessZero = (digits?: string) => digits?.replace(/^0+/, '') || undefined;

/** Splits a trailing ":line" or ":line:column" off a path. */
export function localTargetInfo(text: string): LocalTarget {
  const [, path = text, line, column] = /^(.+):(\d+):(\d+)$/s.exec(text) ?? /^(.+):(\d+)$/s.exec(text) ?? [];
  return { path, line: unlessZero(line), column: unlessZero(column) };
}

/** The markup of a link. Label and target are cut from the line's own markup. */
export function markdownLinkHtml(labelHtml: string, rawTarget: string): string {
  const target = unescapeMarkup(restoreMarks(rawTarget))
    .trim()
    .replace(/\\([\\() ])/g, '$1');
  if (isWebAddress(target)) return webLinkHtml(labelHtml, target);
  return fileLinkHtml(labelHtml, localTargetInfo(localPathOf(target)));
}

/** Finds the ")" of each "(". Once for the line: a search from each of many unclosed links takes quadratic time. */
function closingParentheses(line: string): Map<number, number> {
  const closing = new Map<number, number>();
  const open: number[] = [];
  for (let at = 0; at < line.length; at++) {
    if (line[at] === '\\') at++;
    else if (line[at] === '(') open.push(at);
    else if (line[at] === ')') closing.set(open.pop() ?? -1, at);
  }
  return closing;
}

/** Each "](" with the "[" that belongs to it: a label may hold brackets, as in "[items[0]](a.ts)". */
function* labelsOf(line: string): Generator<{ start: number; end: number }> {
  const open: number[] = [];
  for (const { 0: bracket, index } of line.matchAll(/\[|\]/g)) {
    if (bracket === '[') open.push(index);
    else {
      const start = open.pop();
      if (start !== undefined && line[index + 1] === '(') yield { start, end: index };
    }
  }
}

/** Reads the target that begins at `start`, behind its "(". `end` lies behind its ")". */
function targetReader(line: string): (start: number) => { text: string; end: number } | undefined {
  const closing = closingParentheses(line);
  const lastAngleEnd = line.lastIndexOf(ANGLE_END);
  return (start) => {
    if (line.startsWith(ANGLE_START, start)) {
      if (lastAngleEnd < start) return undefined;
      const stop = line.indexOf(ANGLE_END, start);
      return { text: line.slice(start + ANGLE_START.length, stop), end: stop + ANGLE_END.length };
    }
    const stop = closing.get(start - 1);
    return stop === undefined ? undefined : { text: line.slice(start, stop), end: stop + 1 };
  };
}

function replaceMarkdownLinks(line: string): string {
  if (!line.includes('](')) return line;
  const targetAt = targetReader(line);
  let markup = '';
  let done = 0;
  for (const { start, end } of labelsOf(line)) {
    const target = start < done ? undefined : targetAt(end + 2);
    if (!target?.text.trim()) continue;
    markup += line.slice(done, start) + markdownLinkHtml(restoreLoneMarks(line.slice(start + 1, end)), target.text);
    done = target.end;
  }
  return restoreLoneMarks(markup + line.slice(done));
}

export function mdInline(escapedLine: string): string {
  return linkifyBarePaths(replaceMarkdownLinks(emphasize(escapedLine)));
}

export const inlineHtml = (line: string) => mdInline(escapeHtml(line));
