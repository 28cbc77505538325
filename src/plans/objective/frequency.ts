// Rates that are found in the text as it was written.
import { LETTER, WORD_CHAR } from './letters.ts';
import { DAY_PART, PERIOD_WORD, RATE_ADJECTIVE } from './rate-words.ts';
import { lazy } from './word-class.ts';

const FRECUENCIA = lazy(() => {
  const wordStart = `(?<![${WORD_CHAR}])`;
  const each = 'each|every|cada';
  const number = String.raw`\d{1,3}(?:[.,]\d{3})+|\d{1,6}`;
  const word = `[${LETTER}]{2,20}`;
  const spelled = String.raw`${word}(?:[\s-]+(?:(?:y|and)\s+)?${word})?`;
  const per = String.raw`al|(?:a|por|de)\s+la|por|a|per|an|${each}`;
  const perSeveral = String.raw`(?:${each})\s+(?:${number}|${spelled}(?:\s+(?:de|of))?)`;
  // Work "por lotes" is done in batches; only "cada dos lotes" is a rate.
  const inBatches = String.raw`(?<=${wordStart}(?:por|al|a|per|an|${each})\s{1,3})(?:lotes|batches)`;
  const shapes = [
    String.raw`(?:${per}|${perSeveral})\s+(?!${inBatches})${PERIOD_WORD.source()}(?:s|es)?`,
    String.raw`(?:${each}|todas\s+las|todos\s+los)(?:\s+(?:${number}|${spelled}))?\s+${DAY_PART.source()}`,
    String.raw`a\s+diario|${RATE_ADJECTIVE.source()}`,
  ];
  return new RegExp(String.raw`${wordStart}(?<!${wordStart}(?:in|en)\s)(?:${shapes.join('|')})(?![${WORD_CHAR}])`, 'i');
});

const DASHES = /[-\u2010-\u2015\u2212\u00ad]/g;

/** Finds a slash between two words, which is a short "por": "300 leads/mes". */
const BARRA = new RegExp(String.raw`[${LETTER}]\s*/\s*[${LETTER}]`);
const RITMO_BARRA =
  /\b24\s*[/x]\s*7\b|\/\s*\d+\s*(?:h|hrs?|hs|d|dias?|days?|mins?|segs?|sem|semana|week|wk|mes|month|mo)\b/i;

export function holdsFrequency(text: string): boolean {
  return FRECUENCIA().test(text) || FRECUENCIA().test(text.replace(DASHES, ' '));
}

export function holdsSlashRate(text: string): boolean {
  return BARRA.test(text) || RITMO_BARRA.test(text);
}
