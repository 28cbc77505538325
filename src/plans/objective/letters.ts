// The insides of character classes. Only Spanish and English letters are letters here.
export const MAYUS = 'A-ZÁÉÍÓÚÜÑ';
export const LOWER = 'a-záéíóúüñ';
export const LETTER = `${MAYUS}${LOWER}`;
export const WORD_CHAR = `${LETTER}0-9_`;
export const LINE_BREAK = '\\n\\r\\u2028\\u2029';

export function sinTilde(text: string): string {
  return text.normalize('NFD').replace(/[\u0300-\u036f]/g, '');
}

/** A word as the lists hold it. */
export function plain(word: string): string {
  return sinTilde(word).toLowerCase();
}
