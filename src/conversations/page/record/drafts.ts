// What was typed stays with its chat, also when that leaves its panel, and when the page ends.
import { renderAttachs } from '../../../chat/page/index.ts';
import { type Draft, splitDraft } from '../../record/draft.ts';
import { draftNames } from '../../record/kept-drafts.ts';
import { keepDraftFor, keptDrafts } from '../panels/drafts.ts';
import { hostOf, ownPanels } from '../panels/hosts.ts';
import { allPanels, chatIdOf } from '../panels/live-panels.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { panelWorkspace } from '../panels/panel-workspace.ts';

/** What each panel's composer held when the load under way began. */
const atStart = new WeakMap<ChatPanel, string>();

export const draftOf = ({ input, attachments }: ChatPanel): Draft => ({
  text: input.value,
  attachments: attachments.map(({ name, path }) => ({ name, path })),
});

function nameOf(panel: ChatPanel): string {
  if (ownPanels().includes(panel)) return hostOf(panel).mode ? draftNames.manager : draftNames.loopAgent;
  const convId = chatIdOf(panel);
  return convId ? draftNames.chat(convId) : draftNames.newChat(panelWorkspace(panel)?.id ?? '');
}

export function draftsInPanels(): [name: string, draft: Draft][] {
  const own = ownPanels();
  return allPanels().map((panel) => {
    const draft = draftOf(panel);
    // The words of these have a place of their own in page storage.
    return [nameOf(panel), own.includes(panel) ? { ...draft, text: '' } : draft];
  });
}

/** Puts a draft into the composer, after whatever that holds by now. */
export function restoreDraft(panel: ChatPanel, { text, attachments }: Draft): void {
  if (!text && attachments.length === 0) return;
  panel.input.value = [panel.input.value, text].filter(Boolean).join('\n');
  panel.attachments.push(...attachments);
  renderAttachs(panel);
}

/** Keeps the draft of a panel that is discarded. */
export function keepDraft(panel: ChatPanel): void {
  const convId = chatIdOf(panel);
  if (convId) keepDraftFor(convId, draftOf(panel));
}

export function noteDraftAtStart(panel: ChatPanel): void {
  atStart.set(panel, panel.input.value);
}

/** Keeps a chat's draft when its panel changes over to another one. */
export function leaveDraftBehind(panel: ChatPanel): void {
  // The words in a panel without a chat wait for the one that comes.
  if (!panel.convId) return;
  const { left, next } = splitDraft(atStart.get(panel) ?? '', panel.input.value);
  keepDraftFor(panel.convId, { text: left, attachments: panel.attachments.splice(0) });
  panel.input.value = next;
  panel._pendingKbCard = null;
  renderAttachs(panel);
}

/** Gives a panel that has just got its chat the draft that was kept for it. */
export function takeKeptDraft(panel: ChatPanel): void {
  const draft = keptDrafts.take(nameOf(panel));
  if (draft) restoreDraft(panel, draft);
}
