// The short texts on a card, as it is shown on the board and wherever else it stands.
import { textOf } from '../../../base/json.ts';
import { create, t } from '../../../ui/page/index.ts';
import { kbText } from '../content/text.ts';
import { plainText } from './plain-text.ts';

/** How much of a content is looked at: a card may hold several megabytes. */
const READ_MAX = 4000;
export const SNIPPET_MAX = 180;
/** How much of it is looked at first: the beginning mostly says enough. */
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

/**
 * How much of a title is shown: more than a column has room for. The browser would lay out each letter of one with
 * megabytes.
 */
const TITLE_MAX = 2000;

export const shownTitle = (title: string | undefined): string => (title || t('kbUntitled')).slice(0, TITLE_MAX);

const AGENT = '🤖 ';

export const agentLabel = (title: string) => AGENT + title;

/** What a chip shows. The agent's sign is drawn: not every machine has a font for it. */
export const chipLabel = (text: string): (HTMLElement | string)[] =>
  text.startsWith(AGENT)
    ? [create('span', { className: 'glyph glyph-agent' }, AGENT), text.slice(AGENT.length)]
    : [text];
