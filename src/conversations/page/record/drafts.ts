// What was typed stays with its chat, also when that leaves its panel.
import { renderAttachs } from '../../../chat/page/index.ts';
import { type Draft, splitDraft } from '../../record/draft.ts';
import { chatIdOf } from '../live-panels.ts';
import type { ChatPanel } from '../panel.ts';

/** By chat, until a panel takes that chat again. */
const kept = new Map<string, Draft>();

/** What each panel's composer held when the load under way began. */
const atStart = new WeakMap<ChatPanel, string>();

export const draftOf = ({ input, attachments }: ChatPanel): Draft => ({
  text: input.value,
  attachments: [...attachments],
});

/** After whatever the composer holds by now. */
export function restoreDraft(panel: ChatPanel, { text, attachments }: Draft): void {
  if (!text && attachments.length === 0) return;
  panel.input.value = [panel.input.value, text].filter(Boolean).join('\n');
  panel.attachments.push(...attachments);
  renderAttachs(panel);
}

/** For a panel that is discarded with no undo. */
export function keepDraft(panel: ChatPanel): void {
  const convId = chatIdOf(panel);
  if (convId) keepDraftFor(convId, draftOf(panel));
}

/** Before one that is waiting already, as when a chat moves on before it has loaded. */
export function keepDraftFor(convId: string, { text, attachments }: Draft): void {
  const waiting = kept.get(convId);
  kept.set(convId, {
    text: [text, waiting?.text].filter(Boolean).join('\n'),
    attachments: [...attachments, ...(waiting?.attachments ?? [])],
  });
}

export function noteDraftAtStart(panel: ChatPanel): void {
  atStart.set(panel, panel.input.value);
}

/** For a panel that changes over to another chat. */
export function leaveDraftBehind(panel: ChatPanel): void {
  // The words in a panel without a chat wait for the one that comes.
  if (!panel.convId) return;
  const { left, next } = splitDraft(atStart.get(panel) ?? '', panel.input.value);
  keepDraftFor(panel.convId, { text: left, attachments: panel.attachments.splice(0) });
  panel.input.value = next;
  panel._pendingKbCard = null;
  renderAttachs(panel);
}

export function takeKeptDraft(panel: ChatPanel, convId: string): void {
  const draft = kept.get(convId);
  kept.delete(convId);
  if (draft) restoreDraft(panel, draft);
}
