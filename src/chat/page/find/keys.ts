import { isModalOpen, isShown } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';
import { chatView } from '../view.ts';
import { isBarShown } from './bar-parts.ts';
import { closeKbFilter, openKbBoardFilter } from './board-filter.ts';
import { closeFind, openFindInAgent, openFindInKbCard } from './find-bar.ts';
import { openGlobalSearch } from './global-search.ts';

const isForUs = (event: KeyboardEvent) => !event.isComposing && !outside.updates.holdsInput();

function openFittingSearch(event: KeyboardEvent): void {
  const { code, metaKey, ctrlKey, shiftKey, altKey } = event;
  if (code !== 'KeyF' || !(metaKey || ctrlKey) || shiftKey || altKey) return;
  if (!isForUs(event) || !isShown(chatView())) return;
  event.preventDefault();
  if (isModalOpen()) return;
  if (outside.board.isEditorOpen()) openFindInKbCard();
  else if (outside.board.isShown()) openKbBoardFilter();
  else if (outside.managerView.isShown()) openGlobalSearch();
  else openFindInAgent();
}

/** The search of all chats is a modal layer, and has had its Escape before this. */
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
  document.addEventListener('keydown', closeOneBar, true);
}
