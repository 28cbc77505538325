/*
 * Ties a panel's composer to its stored draft, which is restored first, then updated on each input
 * and flushed through `beforeLeaving`.
 */
import { beforeLeaving } from '../../../shell/page/index.ts';
import { openDraft } from '../../record/stored-draft.ts';
import { tellUnsaved } from '../drafts.ts';
import { outside } from '../outside.ts';
import type { ChatPanel } from '../panel.ts';
import { takeKeptDraft } from '../record/index.ts';

/** `key`: where its words are stored. */
export function keepDraft(panel: ChatPanel, key: string): void {
  const { input } = panel;
  const draft = openDraft(outside, key, tellUnsaved);
  // Assigning `value` fires no input event, so restoring is no change.
  input.value = draft.stored;
  input.addEventListener('input', () => draft.change(input.value));
  beforeLeaving(draft.flush);
  takeKeptDraft(panel);
}
