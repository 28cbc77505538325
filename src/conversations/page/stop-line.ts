import { antesDeLaCola } from '../../chat/page/index.ts';
import { create } from '../../ui/page/index.ts';
import { followEnd } from './panels/following.ts';
import type { ChatPanel } from './panels/panel.ts';

const TIMES = ' ×';

/**
 * Tells below a chat that everything automatic was stopped. The same line again only counts up, and comes to the end.
 */
export function showStopLine(panel: ChatPanel, text: string): void {
  const { messages, _notaAuto: last } = panel;
  const [shown, times = 1] = (last?.textContent ?? '').split(TIMES);
  // A panel out of view is in no document, so only its list tells whether the line is still there.
  const isRepeated = last?.parentElement === messages && shown === text;
  const line = isRepeated ? last : create('div', { className: 'auto-turn-note' });
  line.textContent = isRepeated ? text + TIMES + (Number(times) + 1) : text;
  panel._notaAuto = line;
  antesDeLaCola(messages, line);
  followEnd(panel);
}
