import { textOf } from '../../../base/json.ts';
import { kbText } from '../content/index.ts';
import { plainText } from './plain-text.ts';

/** A card may hold several megabytes. */
const READ_MAX = 4000;
export const SNIPPET_MAX = 180;
/** The beginning mostly says enough. */
const FIRST_READ = 400;

const known = new WeakMap<object, { content: string; text: string }>();

function beginningOfContent(content: string): string {
  const beginning = plainText(content.slice(0, FIRST_READ));
  const isEnough = beginning !== null && (content.length <= FIRST_READ || beginning.length >= SNIPPET_MAX);
  return (isEnough ? beginning : kbText(content, READ_MAX)).slice(0, SNIPPET_MAX);
}

/** The beginning of a card's content. The card, or its snapshot, remembers it until the content changes. */
export function snippetOf(card: { content?: string }): string {
  const content = textOf(card.content);
  const last = known.get(card);
  if (last?.content === content) return last.text;
  const text = content && beginningOfContent(content);
  known.set(card, { content, text });
  return text;
}
