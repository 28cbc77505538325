import { expect, onTestFinished, test } from 'vitest';
import { startPageBench } from '../../../test/page.ts';
import type * as conversations from './index.ts';

test('a panel is named by its chat, and wears the badge only while that is shared', async () => {
  const bench = await startPageBench<{ conversations: typeof conversations }>(['conversations']);
  onTestFinished(bench.close);
  const { inside } = await bench.open();
  const seen = await inside.evaluate(
    ({ conversations: { start, chatState, updatePlaceholder, repaintSharePills } }) => {
      const panel = { el: document.createElement('div'), input: document.createElement('textarea'), convId: null };
      const shared = new Set<string | null>(['c1']);
      const log: unknown[] = [];
      const shareOf = (id: string | null) => (shared.has(id) ? ({} as never) : null);
      start({ share: { shareOf, shareInfoModal: (id) => log.push(`dialog of ${id}`) }, allLivePanels: () => [panel] });
      chatState.conversations.push({ id: 'c1', title: 'Informe', titleCustom: false, updatedAt: 0 });
      panel.el.onclick = () => log.push('panel selected');

      for (const change of [{}, { _pendingTitle: 'A + B' }, { convId: 'c1' }, {}]) {
        updatePlaceholder(Object.assign(panel, change));
        log.push(`${panel.input.placeholder}|${panel.el.textContent}`);
      }
      panel.el.querySelector('button')?.click();
      shared.clear();
      repaintSharePills();
      return [...log, panel.el.textContent];
    },
  );
  expect(seen).toEqual([
    'Escribe lo que quieras…|',
    'A + B|',
    'Informe|↔ compartido',
    'Informe|↔ compartido',
    'dialog of c1',
    '',
  ]);
});
