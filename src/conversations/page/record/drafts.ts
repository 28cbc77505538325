// What was typed outlives its panel: a closed one's comes back with the undo, a moved one's with its chat.
import { renderAttachs } from '../../../chat/page/index.ts';
import type { Attachment } from '../../../chat/records.ts';
import { chatIdOf } from '../live-panels.ts';
import type { ChatPanel } from '../panel.ts';

export interface Draft {
  text: string;
  attachments: Attachment[];
}

/** By chat, until a panel takes that chat again. */
const kept = new Map<string, Draft>();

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

export function takeKeptDraft(panel: ChatPanel, convId: string): void {
  const draft = kept.get(convId);
  kept.delete(convId);
  if (draft) restoreDraft(panel, draft);
}
