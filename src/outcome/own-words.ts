// What an agent says itself, as opposed to what it shows, quotes or has written for others.
import type { MaybeText } from '../base/prose.ts';
import { outsideCode, protocolText } from './visible.ts';

/** A single quoted token, such as the name of a branch, is part of the sentence and stays. */
const withoutQuotation = (quotation: string) => /^.([\w.+-]{1,40}).$/.exec(quotation)?.[1] ?? '';

/** The reply without code and quotations. Whatever it asks of the user stands in there. */
export function unquotedWords(text: MaybeText): string {
  return protocolText(text)
    .replace(/`[^`]*`/g, '')
    .replace(/"[^"\n]*"|“[^“”\n]*”/g, withoutQuotation)
    .replace(/(?<![^\n])[^\S\n]*>[^\n]*/g, '');
}

/** The other signs of quotation, and those over several lines. */
const QUOTATION = /«[^«»]*»|“[^“”]*”|‘[^‘’]*’|(?<![a-zà-ÿ\d])'[^'\n]*'/gi;

/** Stands in for the apostrophe within a word, which ends no quotation. */
const APOSTROPHE = 'ʼ';

/** The end of a line that leads over to a text: "Aquí tienes el correo:", "Dear Ana,", "¡Hola, Ana!". */
const LEADS_OVER =
  '(?:[:,]|(?<![^\\n])\\W{0,3}(?:hola|buen[oa]s|estimad[oa]s?|querid[oa]s?|dear|hi|hello)\\b[^\\n.]{0,30})[*_]{0,3}';
const LIST = '(?:[-*•+>]|\\d+[.)])\\s|\\|';

/** Finds a text that the reply delivers, to its end. A list below such a line is the agent's own. */
const DELIVERED = new RegExp(`${LEADS_OVER}[^\\S\\n]*\\n\\s*(?=\\S)(?!${LIST}).*`, 'is');

/** What the agent says itself: no code, no quotation, no table, and no text that the reply delivers. */
export function ownWords(text: MaybeText): string {
  return unquotedWords(outsideCode(text, (stretch) => stretch.replace(DELIVERED, '\n')))
    .replace(/(?<=[a-zà-ÿ])['’](?=[a-zà-ÿ])/gi, APOSTROPHE)
    .replace(QUOTATION, withoutQuotation)
    .replace(/(?<![^\n])[^\S\n]*\|[^\n]*/g, '')
    .replaceAll(APOSTROPHE, "'");
}

export const sentencesOf = (text: string) => text.split(/(?<=[.!?])\s+|\n+/);
