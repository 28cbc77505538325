// Takes directive marks out of text that a person reads.

import { CLOSED, UNCLOSED } from '../agents/directives.ts';
import { fencedBlocks } from '../base/fences.ts';
import { foldEmptyLines, type MaybeText, trimLineEnds } from '../base/prose.ts';

/**
 * The text without marks that nothing closes. The last step also takes a mark whose two halves stood around one that is
 * gone now.
 */
const withoutOpenMarks = (text: string) => text.replace(UNCLOSED, '').replace(/@@ZUV:[^\n]*/g, '');

/** The text without its directives. One may run over several lines, as wrapped base64 does. */
export function withoutDirectives(text: string): string {
  return withoutOpenMarks(text.replace(CLOSED, ''));
}

/**
 * The text without its marks. Each ends with its line, so a half-written one cannot swallow the text up to the next. It
 * may hold an "@".
 */
export function marcasFuera(text: MaybeText): string {
  return withoutOpenMarks((text ?? '').replace(/@@ZUV:[^\n@]*(?:@(?!@)[^\n@]*)*@@(?!ZUV:)/g, ''));
}

/** The text without any mark, in code blocks too, and tidied. */
export function sinMarcas(text: MaybeText): string {
  return foldEmptyLines(trimLineEnds(marcasFuera(text))).trim();
}

function openFenceStart(text: string): number | undefined {
  const last = fencedBlocks(text, { looseEnds: true }).at(-1);
  return last && !last.closed ? last.start : undefined;
}

/** The index of the line that opens a fence which never closes, else -1. */
export function vallaAbiertaDesde(text: MaybeText): number {
  const whole = text ?? '';
  const start = openFenceStart(whole);
  return start === undefined ? -1 : whole.slice(0, start).split('\n').length - 1;
}

/**
 * The text without the marks behind a fence that never closes. Console output often leaves one, and they would stay on
 * screen as if they were quoted.
 */
export function limpiaColaAbierta(text: MaybeText): string {
  const whole = text ?? '';
  const start = openFenceStart(whole);
  if (start === undefined) return whole;
  const head = whole.slice(0, Math.max(start - 1, 0));
  return [head, sinMarcas(whole.slice(start))].filter(Boolean).join('\n');
}
