// What a reply says that it has accomplished, for its done line.
import { _trimWords } from '../../base/prose.ts';
import { protocolText, replaceOutsideCode } from '../visible.ts';

/**
 * Finds a summary. One that is not closed ends where the next directive begins, whose payload would stay in the text
 * without its head.
 */
const SUMMARY = /@@ZUV:summary:([\s\S]*?)(?:(?=@@ZUV:)|@@)/g;
const WORDS_MAX = 10;

/** The blanks of the directive as agents are taught it, which a model may copy unfilled. */
const TEMPLATES = ['≤10 palabras', '≤10 words', 'a plain ≤10-word summary of what you accomplished'];
const ONE_TEMPLATE = /^<[^<>]*>$/;

function isReal(summary: string): boolean {
  const text = summary.trim();
  if (text === '' || ONE_TEMPLATE.test(text)) return false;
  const plain = text
    .replace(/(?:<=|≤)\s*/g, '≤')
    .replace(/\s+/g, ' ')
    .replace(/^[^\p{L}\p{N}≤]+/u, '')
    .replace(/(?<![^\p{L}\p{N}])[^\p{L}\p{N}]+$/u, '');
  return !TEMPLATES.includes(plain.toLowerCase());
}

/** The real summaries of the reply, whole. */
export const summariesIn = (text: string): string[] =>
  Array.from(protocolText(text).matchAll(SUMMARY), ([, said = '']) => said.trim()).filter(isReal);

/** The last real summary, and the text without any. */
export function applySummaryDirective(text: string): { text: string; summary: string } {
  let summary = '';
  const rest = replaceOutsideCode(text, SUMMARY, (_directive, said = '') => {
    if (isReal(said)) summary = _trimWords(said, WORDS_MAX);
    return '';
  });
  return { text: rest, summary };
}
