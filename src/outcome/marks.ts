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

/** The index of the line that opens a fence which never closes, else -1. */
export function vallaAbiertaDesde(text: MaybeText): number {
  const whole = text ?? '';
  const last = fencedBlocks(whole, { looseEnds: true }).at(-1);
  return last && !last.closed ? whole.slice(0, last.start).split('\n').length - 1 : -1;
}

/**
 * The text without the marks behind a fence that never closes. Console output often leaves one, and they would stay on
 * screen as if they were quoted.
 */
export function limpiaColaAbierta(text: MaybeText): string {
  const whole = text ?? '';
  const fence = vallaAbiertaDesde(whole);
  if (fence < 0) return whole;
  const lines = whole.split('\n');
  const head = lines.slice(0, fence).join('\n');
  return [head, sinMarcas(lines.slice(fence).join('\n'))].filter(Boolean).join('\n');
}
