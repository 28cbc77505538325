// What a running turn tells of itself, in its chat's status line.
import { attempt } from '../../../base/answer.ts';
import type { TurnNews } from '../../../conversations/live/host.ts';
import type { ChatPanel } from '../../../conversations/page/panels/index.ts';
import { outside } from '../outside.ts';
import { showStatus } from './line.ts';
import { setStatusSummary } from './markup.ts';
import { holdPct, pctNoteActivity, runningKeyOf } from './percent.ts';
import { showRest } from './rest.ts';
import { refreshOverview } from './routing.ts';

function noteWait(panel: ChatPanel, waits: string): void {
  if (!panel._waits) holdPct(runningKeyOf(panel));
  panel._waits = waits;
  refreshOverview();
  attempt(() => outside.board.refreshKbAgentPills());
}

/** Shows the news in an agent's status line. */
export function showNews(panel: ChatPanel, { summary, models, waits = panel._waits }: TurnNews): void {
  if (waits !== undefined && waits !== (panel._waits ?? '')) noteWait(panel, waits);
  // Out of view no line is made, but one that exists keeps up: the models are named once, and never again.
  if (!panel.statusEl && !panel.messages.isConnected) return;
  if (panel._waits) {
    showRest(panel);
    return;
  }
  showStatus(panel, 0, models);
  if (!summary || !panel.statusEl) return;
  setStatusSummary(panel.statusEl, summary);
  pctNoteActivity(runningKeyOf(panel), summary);
}
