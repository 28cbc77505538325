import { attempt } from '../../../base/answer.ts';
import { discardPanel } from '../grid/index.ts';
import { abortTurn, dropPendingWork } from '../live-panels.ts';
import type { ChatPanel } from '../panel.ts';
import { keepDraft, saveIfUnsaved } from '../record/index.ts';

/** Ends a panel and its turn, with no undo. The chat's next panel gets its messages and its draft. */
export function retirePanel(panel: ChatPanel, reason: string): void {
  saveIfUnsaved(panel);
  keepDraft(panel);
  dropPendingWork(panel);
  attempt(() => abortTurn(panel, reason));
  discardPanel(panel);
}
