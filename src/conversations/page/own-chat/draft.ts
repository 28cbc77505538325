import { beforeLeaving } from '../../../shell/page/index.ts';
import { openDraft } from '../../record/stored-draft.ts';
import { outside } from '../outside.ts';
import type { ChatPanel } from '../panel.ts';

export function keepDraft({ input }: ChatPanel, key: string): void {
  const { storage, clock } = outside;
  const draft = openDraft(storage, clock, key);
  input.value = draft.stored;
  input.addEventListener('input', () => draft.change(input.value));
  beforeLeaving(draft.flush);
}
