// What is drawn of a long text. The history keeps all of it.

import { _trimWords } from '../base/prose.ts';
import { cutFences, inlineHtml, unescapeMarkup } from './markdown/index.ts';

export const RENDER_MSG_CAP = 120_000;

export function capForRender(text: string): string {
  if (text.length <= RENDER_MSG_CAP) return text;
  const leftOut = (text.length - RENDER_MSG_CAP).toLocaleString();
  return `${text.slice(0, RENDER_MSG_CAP)}\n\n… [${leftOut} more characters not shown — kept in memory]`;
}

const REVIEW_SPLIT = /\n\n---\n\n\*\*(codex-review|claude-review) \(NN-enforced\)\*\*\n\n/;
const VERDICT = /veredicto|verdict|approved|aprobado|rechaz|reject|blocker/i;
const VERDICT_WORDS = 30;

const withoutMarkup = (line: string) =>
  line
    .replace(/^[>*#\s-]+/, '')
    .replaceAll('**', '')
    .trim();

/** An enforced cross-review behind a reply shrinks to one quoted line with its verdict. */
export function collapseReviewBlock(text: string): string {
  const split = REVIEW_SPLIT.exec(text);
  if (!split) return text;
  const head = text.slice(0, split.index).trim();
  const review = text.slice(split.index + split[0].length).trim();
  if (!head || !review) return text;
  const lines = review.split('\n').map(withoutMarkup).filter(Boolean);
  const verdict = lines.find((line) => VERDICT.test(line)) ?? lines.at(-1) ?? '';
  return `${head}\n\n> ${split[1]}: ${_trimWords(verdict, VERDICT_WORDS)}`;
}

/** The buttons in a reply's markup. Their signs stand for icons, and are no words of the reply. */
const CONTROL = /<(button|span) class="(?:code-copy|file-reveal)\b[^>]*>[^<]*<\/\1>/g;
const TAG = /<[^>]*>/;

/** The words of a drawn reply, cut where an element begins or ends, as the page holds them. */
export const textsOfMarkup = (markup: string): string[] =>
  markup.replace(CONTROL, '<>').split(TAG).filter(Boolean).map(unescapeMarkup);

const HEADING_OR_RULE = /^#{1,6}\s+|^\s*(?:---|\*\*\*|___)\s*$/;
const BULLET = /^(\s*)[-*+](?=\s)/;

const LINK = /<a href="([^"]*)"(?: class="file-link" data-path="([^"]*)")?[^>]*>(.*?)<\/a>/g;

/** Adds where a link leads, unless its words say so: nobody can follow one that is only text. */
const withTarget = (link: string, address: string, path: string | undefined, words: string) => {
  const target = path ?? address;
  return target.startsWith(words) || target.endsWith(words) ? link : `${link} (${target})`;
};

function plainLine(line: string): string {
  const markup = inlineHtml(line.replace(HEADING_OR_RULE, '').replace(BULLET, '$1•'));
  return textsOfMarkup(markup.replace(LINK, withTarget)).join('');
}

/** A reply where only text may stand: its lines as they were written, without the marks that the chat draws. */
export const plainReply = (reply: string): string =>
  cutFences(reply)
    .map((piece) => (typeof piece === 'string' ? piece.replace(/.+/g, plainLine) : piece.code))
    .join('');
