// Which panel the user works in, and which ones were picked for a group action.
import { attempt } from '../../../base/answer.ts';
import type { Cancel } from '../../../base/clock.ts';
import { waits } from '../../waits.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';

const spotlights = new WeakMap<ChatPanel, Cancel>();

/** Marks the panel in which the user works. One that is not in view gives way to the first that is. */
export function setActivePanel(panel: ChatPanel | null | undefined): void {
  const { panels } = chatState;
  const active = panel && panels.includes(panel) ? panel : (panels[0] ?? null);
  chatState.activePanel = active;
  for (const each of panels) each.el.classList.toggle('active', each === active && panels.length > 1);
}

export function focusPanel(panel: ChatPanel | null): void {
  setActivePanel(panel);
  if (!chatState._bgSwitching) attempt(() => chatState.activePanel?.input.focus({ preventScroll: true }));
}

export function toggleSelect(panel: ChatPanel): void {
  const selected = !chatState.selectedPanels.delete(panel);
  if (selected) chatState.selectedPanels.add(panel);
  panel.el.classList.toggle('selected', selected);
}

export function clearSelection(): void {
  for (const { el } of chatState.selectedPanels) el.classList.remove('selected');
  chatState.selectedPanels.clear();
}

export function spotlightPanel(panel: ChatPanel): void {
  const { el } = panel;
  const dim = () => el.classList.remove('panel-spotlight');
  focusPanel(panel);
  spotlights.get(panel)?.();
  dim();
  // Scrolling reads the layout, which also lets the animation start over.
  el.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'smooth' });
  el.classList.add('panel-spotlight');
  spotlights.set(panel, outside.clock.after(waits.spotlight, dim));
}
