import type { ChatPanel } from '../panel.ts';
import { keepDraft, letGo, saveIfUnsaved } from '../record/index.ts';

/** Takes a panel away with no undo. The chat's next panel gets its messages and its draft. */
export function retirePanel(panel: ChatPanel, reason: string, options: { keepsLimit: boolean }): void {
  saveIfUnsaved(panel);
  keepDraft(panel);
  letGo(panel, reason, options);
}
