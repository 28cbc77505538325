/*
 * Connects the keyboard to the searches: the find command calls the search of the view that has
 * the keys, and Escape closes the find bar or, failing that, the board's filter bar. Both handlers
 * leave keys alone during text composition.
 */
import { chatView, isCommand, viewWithKeys } from '../../../conversations/page/index.ts';
import { isShown } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';
import { isBarShown } from './bar-parts.ts';
import { closeKbFilter } from './board-filter.ts';
import { closeFind } from './find-bar.ts';

const isForUs = (event: KeyboardEvent) => !event.isComposing && !outside.updates.holdsInput();

function openFittingSearch(event: KeyboardEvent): void {
  if (!isCommand(event, 'f') || event.shiftKey || !isForUs(event) || !isShown(chatView())) return;
  event.preventDefault();
  viewWithKeys()?.find?.();
}

/** Closes one of the bars. The search of all chats is a modal layer, and has had its Escape before this. */
function closeOneBar(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || !isForUs(event)) return;
  if (isBarShown('findBar')) closeFind();
  else if (isBarShown('kbFilterBar')) closeKbFilter();
  else return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

export function startFind(): void {
  document.addEventListener('keydown', openFittingSearch);
  // Capturing lets this run before handlers deeper in the page, so that stopping the event keeps a
  // used Escape from them.
  document.addEventListener('keydown', closeOneBar, true);
}
