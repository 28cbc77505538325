// What a running turn tells of itself, on the sign that stands for it.
import type { TurnNews } from '../../../conversations/live/host.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';
import { showStatus } from './line.ts';
import { setStatusModels, setStatusSummary } from './markup.ts';
import { pctNoteActivity, runningKeyOf } from './percent.ts';

function showActivity(sign: HTMLElement, key: string, summary: string): void {
  if (!summary) return;
  setStatusSummary(sign, summary);
  pctNoteActivity(key, summary);
}

/** Shows the news in an agent's status line. */
export function showNews(panel: ChatPanel, { summary, models }: TurnNews): void {
  // Out of view no line is made, but one that exists keeps up: the models are named once, and never again.
  if (!panel.statusEl && !panel.messages.isConnected) return;
  showStatus(panel, 0, models);
  if (panel.statusEl) showActivity(panel.statusEl, runningKeyOf(panel), summary);
}

/** Shows the news in the bubble of a chat that keeps its estimate under `key`. */
export function showNewsIn(bubble: HTMLElement | null, key: string, { summary, models }: TurnNews): void {
  if (!bubble?.isConnected) return;
  if (models) setStatusModels(bubble, models);
  showActivity(bubble, key, summary);
}
