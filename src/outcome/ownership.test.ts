import { expect, test } from 'vitest';
import { openRunner } from '../../test/runner.ts';
import type { LiveChat } from '../conversations/live/chat.ts';
import type { Directive } from './reply-outcome.ts';

/** None of them ends the turn by itself: its reply finds out. */
const LOSSES: Record<string, (panel: LiveChat) => unknown> = {
  'was closed': (panel) => Object.assign(panel, { _disposed: true }),
  'has read its chat anew': (panel) => Object.assign(panel, { history: [...panel.history] }),
  'has another chat': (panel) => Object.assign(panel, { convId: 'other' }),
  'works on other tasks': (panel) => Object.assign(panel, { _turnTaskUsers: [...(panel._turnTaskUsers ?? [])] }),
  'works on other cards': (panel) => Object.assign(panel, { _turnTaskCards: new Map(panel._turnTaskCards) }),
  'dropped the reply': (panel) => Object.assign(panel, { _turnGen: (panel._turnGen ?? 0) + 1 }),
  'was stopped by its user': (panel) => Object.assign(panel, { _userStopped: 1 }),
};

test.each(Object.entries(LOSSES))(
  'a reply writes nothing more once its panel %s while an order was carried out',
  async (_loss, lose) => {
    const order: Directive = {
      names: ['rename_chat'],
      async run() {
        lose(talk.panel);
        return 'Hecho';
      },
    };
    const { chat, write, asked } = openRunner({ directives: [order] });
    const talk = chat();
    await write(talk, 'Pinta');
    await asked[0]?.answer('Hecho\n@@ZUV:rename_chat:Puerta@@');
    expect(talk.panel.history.filter(({ _hidden }) => !_hidden).map(({ content }) => content)).toEqual(['Pinta']);
  },
);
