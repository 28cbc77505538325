/*
 * Checks in a real page how a panel's placeholder and share badge follow its chat, with the
 * sharing feature replaced by stubs that write to a log.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../test/chat-page.ts';

const open = chatPages();

test('a panel is named by its chat, and wears the badge only while that is shared', async () => {
  const { inside } = await open({ panels: 0, chats: [{ id: 'c1', title: 'Informe' }] });
  const seen = await inside.evaluate(
    ({ app, conversations: { createPanel, updatePlaceholder, repaintSharePills } }) => {
      const panel = createPanel();
      const badge = () => panel.el.querySelector<HTMLElement>('.p-share');
      const shared = new Set<string | null>(['c1']);
      const log: unknown[] = [];
      app.neighbours.share.isShared = (id) => shared.has(id ?? '');
      app.neighbours.share.shareInfoModal = (id) => log.push(`dialog of ${id}`);
      panel.el.onclick = () => log.push('panel selected');

      // The changes add up on one panel: the pending title is still set when `convId` comes, and
      // the chat's own title wins. The last, empty change paints again; a doubled badge would
      // outlive the single removal below.
      for (const change of [{}, { _pendingTitle: 'A + B' }, { convId: 'c1' }, {}]) {
        updatePlaceholder(Object.assign(panel, change));
        log.push(`${panel.input.placeholder}|${badge()?.textContent ?? ''}`);
      }
      // The log must not gain "panel selected", as the badge stops its click.
      badge()?.click();
      shared.clear();
      repaintSharePills();
      return [...log, badge()];
    },
  );
  expect(seen).toEqual([
    'Escribe lo que quieras…|',
    'A + B|',
    'Informe|↔ compartido',
    'Informe|↔ compartido',
    'dialog of c1',
    null,
  ]);
});
