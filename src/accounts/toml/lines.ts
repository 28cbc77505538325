// Reads just enough of a TOML text to edit it in place: a parser would lose its comments and its layout.

export interface TomlLine {
  linea: string;
  /** A table header. */
  seccion: boolean;
  /** The key that the line declares, as written and without its quotes; null inside an array. */
  clave: string | null;
}

/** The place behind the string that opens at `start`. Without a closing quote it ends with its line, or the text. */
function endOfString(text: string, start: number): number {
  const quote = text.charAt(start);
  const closing = text.startsWith(quote.repeat(3), start) ? quote.repeat(3) : quote;
  for (let at = start + closing.length; at < text.length; at++) {
    if (text[at] === '\\' && quote === '"') at++;
    else if (text.startsWith(closing, at) || (text[at] === '\n' && closing === quote)) return at + closing.length;
  }
  return text.length;
}

function endOfLine(text: string, start: number): number {
  const end = text.indexOf('\n', start);
  return end < 0 ? text.length : end;
}

/** A map of the text, with 1 for each character that stands outside every string and comment. */
export function mapaDeCodigo(texto: string): Uint8Array {
  const code = new Uint8Array(texto.length);
  let at = 0;
  while (at < texto.length) {
    const char = texto[at];
    if (char === '"' || char === "'") at = endOfString(texto, at);
    else if (char === '#') at = endOfLine(texto, at);
    else code[at++] = 1;
  }
  return code;
}

/**
 * Whether the key stands outside strings and comments. The quote of a quoted key opens a string itself, so the
 * character before it decides.
 */
export function keyIsCode(text: string, code: Uint8Array, at: number): boolean {
  const quoted = text[at] === '"' || text[at] === "'";
  return quoted ? at === 0 || code[at - 1] === 1 : code[at] === 1;
}

const KEY = /^(?:"([^"]*)"|'([^']*)'|([\w.-]+))\s*=/;

export function analizaToml(texto: string): TomlLine[] {
  const code = mapaDeCodigo(texto);
  let at = 0;
  let depth = 0;
  return texto.split('\n').map((linea) => {
    const content = linea.trimStart();
    const end = at + linea.length;
    const first = end - content.length;
    const outsideArrays = depth === 0;
    for (; at <= end; at++) {
      if (code[at] && texto[at] === '[') depth++;
      else if (code[at] && texto[at] === ']' && depth > 0) depth--;
    }
    const key = outsideArrays && keyIsCode(texto, code, first) ? KEY.exec(content) : null;
    const seccion = outsideArrays && content.startsWith('[') && code[first] === 1;
    return { linea, seccion, clave: key?.[1] ?? key?.[2] ?? key?.[3] ?? null };
  });
}

/**
 * Whether every value stays on its line and every key has one spelling, so that lines can be moved and dropped safely.
 * That rules out multi-line strings, escapes, and arrays or inline tables that are split over lines.
 */
export function tomlSencillo(texto: string): boolean {
  if (/"""|'''/.test(texto) || texto.replaceAll('\\\\', '').includes('\\')) return false;
  const code = mapaDeCodigo(texto);
  let arrays = 0;
  let tables = 0;
  let lineBegun = false;
  for (let at = 0; at < texto.length; at++) {
    const char = texto.charAt(at);
    if (char === '\n' && arrays + tables > 0) return false;
    if (code[at]) {
      if (char === '[' && lineBegun) arrays++;
      else if (char === ']' && arrays > 0) arrays--;
      else if (char === '{') tables++;
      else if (char === '}' && tables > 0) tables--;
    }
    lineBegun = char !== '\n' && (lineBegun || char.trim() !== '');
  }
  return arrays + tables === 0;
}
