import { renderAttachs } from '../../chat/page/index.ts';
import type { ChatHost } from '../live/host.ts';
import { draftSent } from './panels/drafts.ts';
import type { ChatPanel } from './panels/panel.ts';

/** What the user is writing, as the turns of any chat take it. */
export const composerOf = (panel: ChatPanel): Pick<ChatHost, 'draft' | 'clearDraft'> => ({
  draft: () => ({ text: panel.input.value, attachments: panel.attachments }),
  clearDraft() {
    panel.attachments = [];
    panel.input.value = '';
    panel.input.dispatchEvent(new Event('input'));
    renderAttachs(panel);
    draftSent();
  },
});
