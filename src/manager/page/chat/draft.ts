// What the user is writing to the manager outlives the page.
import { readStored, writeStored } from '../../../base/storage.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';
import { outside } from '../outside.ts';

const KEY = 'zuvDraft';

export function keepDraft({ input }: ChatPanel): void {
  const { storage } = outside;
  input.value = readStored(storage, KEY) ?? '';
  input.addEventListener('input', () => writeStored(storage, KEY, input.value || null));
}
