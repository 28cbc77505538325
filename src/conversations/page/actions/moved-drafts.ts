// A move discards the panel, and the chat's next one is built only when its workspace opens. The draft waits here.
import { renderAttachs } from '../../../chat/page/index.ts';
import type { Attachment } from '../../../chat/records.ts';
import { chatIdOf } from '../live-panels.ts';
import type { ChatPanel } from '../panel.ts';
import { panelHolding } from './open-chat.ts';

const drafts = new Map<string, { text: string; attachments: Attachment[] }>();

export function keepDraft(panel: ChatPanel): void {
  const convId = chatIdOf(panel);
  const { input, attachments } = panel;
  if (convId && (input.value || attachments.length > 0)) drafts.set(convId, { text: input.value, attachments });
}

function handOverDrafts(): void {
  for (const [convId, { text, attachments }] of drafts) {
    const panel = panelHolding(convId);
    if (!panel) continue;
    drafts.delete(convId);
    panel.input.value = [panel.input.value, text].filter(Boolean).join('\n');
    panel.attachments.push(...attachments);
    renderAttachs(panel);
  }
}

/** Whatever brings a chat before the user, a workspace that opens or a load, puts the cursor in a composer. */
export function startMovedDrafts(): void {
  document.addEventListener('focusin', handOverDrafts);
}
