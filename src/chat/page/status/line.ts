import { modelDisplayName } from '../../../accounts/page/index.ts';
import { attempt } from '../../../base/answer.ts';
import { type ChatPanel, convOf, followEnd } from '../../../conversations/page/panels/index.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import { create } from '../../../ui/page/index.ts';
import { antesDeLaCola } from '../messages/placement.ts';
import { modelsStrOf, setStatusModels, statusMarkup, writePart } from './markup.ts';
import { runningKeyOf } from './percent.ts';
import { isPctRunning, startPctRun, startWordCycle, stopStatusTimers } from './timers.ts';

function newLine(panel: ChatPanel): HTMLElement {
  const { model, _lastModels: reached } = panel;
  const modelsStr = model && !reached ? modelDisplayName(model) : modelsStrOf(reached);
  const line = create('div', { className: 'status-line' }, statusMarkup(modelsStr));
  startWordCycle(line, panel);
  return line;
}

/** Whether the chat's line tells of a wait, and not of a turn. */
export const isResting = ({ statusEl }: ChatPanel) => statusEl?.classList.contains('resting') === true;

export function showStatus(panel: ChatPanel, _tokens?: number, models?: string[]): void {
  if (isResting(panel)) clearStatus(panel);
  panel.statusEl ??= newLine(panel);
  const line = panel.statusEl;
  // Also after the chat was drawn anew under a running turn.
  if (line.parentElement !== panel.messages) antesDeLaCola(panel.messages, line);
  if (!isPctRunning(line)) startPctRun(line, runningKeyOf(panel), panel);
  if (models?.length) setStatusModels(line, models);
  pintaPlan(panel);
  followEnd(panel);
}

export function clearStatus(panel: ChatPanel): void {
  if (!panel.statusEl) return;
  stopStatusTimers(panel.statusEl);
  panel.statusEl.remove();
  panel.statusEl = null;
}

export function pintaPlan({ statusEl, convId }: ChatPanel): void {
  if (!statusEl) return;
  attempt(() => {
    const plan = convOf(convId)?.planLargo;
    writePart(statusEl.querySelector('.status-plan'), PLAN_LARGO.enMarcha(plan) ? PLAN_LARGO.texto(plan) : '');
  });
}
