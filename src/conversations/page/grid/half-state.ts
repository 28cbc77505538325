// The half view of the workspace in view, as page storage keeps it.
import { readStored, writeStored } from '../../../base/storage.ts';
import { halfKeyOf, halfStateText, parseHalfState } from '../../grid/half.ts';
import { chatIdOf, holdsChat } from '../panels/live-panels.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { workspaceState } from '../panels/workspaces.ts';

export const halfState = parseHalfState(null);

/** The weights of agents without a chat: they have no name to be stored under, and must not share one weight. */
const unsavedWeights = new WeakMap<ChatPanel, number>();

const halfKey = () => halfKeyOf(workspaceState.activeWsId);

export function loadHalfState(): void {
  Object.assign(halfState, parseHalfState(readStored(outside.storage, halfKey())));
}

export function saveHalfState(): void {
  for (const panel of stackedPanels()) if (unsavedWeights.has(panel)) setStackWeight(panel, stackWeightOf(panel));
  writeStored(outside.storage, halfKey(), halfStateText(halfState));
}

/** Notes the main agent's chat, without arranging anything. */
export function setHalfConv(convId: string | null): void {
  halfState.halfConvId = convId;
  saveHalfState();
}

export function halfPanel(): ChatPanel | null {
  const { halfConvId } = halfState;
  return (halfConvId && chatState.panels.find((panel) => holdsChat(panel, halfConvId))) || null;
}

export const isHalfPanel = (panel: ChatPanel): boolean => panel === halfPanel();

/** Every panel but the main one; all of them while the half view is off. */
export function stackedPanels(): ChatPanel[] {
  const main = halfPanel();
  return chatState.panels.filter((panel) => panel !== main);
}

export function stackWeightOf(panel: ChatPanel): number {
  const id = chatIdOf(panel);
  return (id ? halfState.halfStackFr.get(id) : undefined) ?? unsavedWeights.get(panel) ?? 1;
}

export function setStackWeight(panel: ChatPanel, weight: number): void {
  const id = chatIdOf(panel);
  if (id) halfState.halfStackFr.set(id, weight);
  else unsavedWeights.set(panel, weight);
}

export function forgetStackWeights(): void {
  halfState.halfStackFr.clear();
  for (const panel of chatState.panels) unsavedWeights.delete(panel);
}
