import { create } from '../../../ui/page/index.ts';

const AGENT = '🤖 ';

export const agentLabel = (title: string) => AGENT + title;

/** The agent's sign is drawn: not every machine has a font for it. */
export const chipLabel = (text: string): (HTMLElement | string)[] =>
  text.startsWith(AGENT)
    ? [create('span', { className: 'glyph glyph-agent' }, AGENT), text.slice(AGENT.length)]
    : [text];
