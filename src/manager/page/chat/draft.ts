import type { ChatPanel } from '../../../conversations/page/index.ts';
import { beforeLeaving } from '../../../shell/page/index.ts';
import { openDraft } from '../../chat/draft.ts';
import { outside } from '../outside.ts';

export function keepDraft({ input }: ChatPanel): void {
  const { storage, clock } = outside;
  const draft = openDraft(storage, clock);
  input.value = draft.stored;
  input.addEventListener('input', () => draft.change(input.value));
  beforeLeaving(draft.flush);
}
