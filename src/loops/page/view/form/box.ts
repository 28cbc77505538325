// A box for words and files, as the one in a card of the board.
import {
  followDrops,
  followImageKey,
  followReading,
  kbEditorPaste,
  kbFilePaths,
  kbSerializedContent,
  showIfEmpty,
} from '../../../../board/page/index.ts';
import { outside } from '../../outside.ts';
import { boxText } from './fields.ts';

export const filesIn = (box: HTMLElement): string[] => kbFilePaths(kbSerializedContent(box));

// biome-ignore lint/performance/useDomNodeTextContent: its lines are elements, and agents read lines
export const readBox = (box: HTMLElement): string => boxText(box.innerText, filesIn(box));

export function startBox(box: HTMLElement, text: string): void {
  const save = () => showIfEmpty(box);
  // A paste that ends where nobody sees it takes back its own files, never those that were saved with the loop.
  const target = { host: box, save, stands: () => box.checkVisibility() };
  box.textContent = text;
  save();
  followReading(box, save);
  followDrops(box, target);
  box.addEventListener('input', save);
  box.addEventListener('keydown', (event) => followImageKey(box, event) && save());
  box.addEventListener('paste', (event) => outside.web.zuvWebTrack(kbEditorPaste(event, target)));
}
