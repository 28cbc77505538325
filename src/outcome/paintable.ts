import { attempt } from '../base/answer.ts';
import { foldEmptyLines } from '../base/prose.ts';
import { limpiaColaAbierta, marcasFuera, sinMarcas } from './marks.ts';
import { outsideCode } from './visible.ts';

const PREFIX = '@@ZUV:';
const ONLY_MARKS = '(sin texto: el borrador sólo traía marcas internas)';

function _textoPintable(text: string): string {
  const prose = foldEmptyLines(outsideCode(text, marcasFuera)).trim();
  const clean = prose.includes(PREFIX) ? limpiaColaAbierta(prose) : prose;
  return clean.trim() ? clean : ONLY_MARKS;
}

/** A reply as its bubble shows it. Marks stay only in closed code blocks, where they are quotations. */
export function textoPintable(text: string): string {
  if (typeof text !== 'string' || !text.includes(PREFIX)) return text;
  return attempt(() => _textoPintable(text)) ?? sinMarcas(text);
}
