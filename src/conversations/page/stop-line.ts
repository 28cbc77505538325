import { antesDeLaCola } from '../../chat/page/index.ts';
import { create } from '../../ui/page/index.ts';
import type { ChatPanel } from './panel.ts';

export function showStopLine(panel: ChatPanel, text: string): void {
  panel._notaAuto = create('div', { className: 'auto-turn-note' }, text);
  antesDeLaCola(panel.messages, panel._notaAuto);
}
