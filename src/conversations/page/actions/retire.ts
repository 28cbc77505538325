import type { ChatPanel } from '../panels/panel.ts';
import { keepDraft } from '../record/drafts.ts';
import { letGo } from '../record/let-go.ts';
import { saveIfUnsaved } from '../record/persist.ts';

/** Takes a panel away with no undo. The chat's next panel gets its messages and its draft. */
export function retirePanel(panel: ChatPanel, reason: string, options: { keepsLimit: boolean }): void {
  saveIfUnsaved(panel);
  keepDraft(panel);
  letGo(panel, reason, options);
}
