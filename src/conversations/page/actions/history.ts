import {
  $,
  borrowFocus,
  editName,
  followMenuKeys,
  isShown,
  placeBelow,
  returnFocus,
  setShown,
  t,
  walkWithArrows,
} from '../../../ui/page/index.ts';
import { titleOf } from '../../actions/listing.ts';
import { convOf } from '../panels/chat-index.ts';
import { outside } from '../panels/outside.ts';
import { chatState } from '../panels/state.ts';
import {
  buildHistory,
  drawMoreNearEnd,
  focusNewestOf,
  focusRow,
  historyRows,
  historySearch,
  partOf,
  rewindHistory,
  rowAt,
} from './history-rows.ts';
import { homeOf, openConvFromSearch } from './open-chat.ts';
import { renameChat } from './rename.ts';
import { requestDeleteAll, requestDeleteConv } from './requests.ts';

function setOpen(popup: HTMLElement, button: HTMLElement, open: boolean): void {
  if (open) borrowFocus(popup);
  else returnFocus(popup, button);
  setShown(popup, open);
  button.ariaExpanded = String(open);
}

const setOptionsOpen = (open: boolean) => setOpen($('historyMenu'), $('historyOpts'), open);

const isOpen = () => isShown($('historyList'));

const place = () => placeBelow($('historyList'), $('historyBtn'));

function openHistory(): void {
  historySearch().value = '';
  setOptionsOpen(false);
  setOpen($('historyList'), $('historyBtn'), true);
  rewindHistory();
  buildHistory();
  place();
  historySearch().focus();
}

/** Opens the history list at chats that the user has never seen here. */
export function showInHistory(convIds: ReadonlySet<string>): void {
  openHistory();
  focusNewestOf(convIds);
}

export function closeHistory(): void {
  setOpen($('historyList'), $('historyBtn'), false);
}

function openListed(convId: string): void {
  closeHistory();
  const chat = convOf(convId);
  if (!chat) return;
  const home = homeOf(chat);
  if (home) outside.workspaces.muestraEnPanel(home.id);
  void openConvFromSearch(chat);
}

function renameListed(convId: string, row: HTMLElement): void {
  const chat = convOf(convId);
  // Dragging over the text must select it.
  row.draggable = false;
  const value = chat ? titleOf(chat) : '';
  editName(row, { className: 'history-rename-in', value, placeholder: t('newChat') }, (title, byKey) => {
    row.draggable = true;
    if (byKey) partOf(row, 'title').focus();
    if (title) renameChat(convId, title);
    buildHistory();
  });
}

async function deleteListed(convId: string, row: HTMLElement): Promise<void> {
  const rowPlace = historyRows().indexOf(row);
  await requestDeleteConv(convId);
  // The close of the chat's panel took the focus, and the user may have more to delete.
  if (isOpen() && !row.isConnected) focusRow(rowPlace);
}

function onRowClick(event: MouseEvent): void {
  const hit = rowAt(event.target);
  if (!hit) return;
  const { convId, row } = hit;
  const button = (event.target as Element).closest('button');
  if (button === partOf(row, 'share')) outside.share.shareInfoModal(convId);
  else if (button === partOf(row, 'rename')) renameListed(convId, row);
  else if (button === partOf(row, 'delete')) void deleteListed(convId, row);
  else openListed(convId);
}

function followDrags(items: HTMLElement): void {
  items.addEventListener('dragstart', ({ target, dataTransfer }) => {
    const hit = rowAt(target);
    if (!hit || hit.row !== target || !dataTransfer) return;
    chatState.dragConvId = hit.convId;
    dataTransfer.setData('text/plain', hit.convId);
    dataTransfer.effectAllowed = 'copy';
    // Heard on the row itself, which may have left the list by then.
    hit.row.addEventListener('dragend', endDrag, { once: true });
  });
}

function endDrag(): void {
  chatState.dragConvId = null;
  for (const { el } of chatState.panels) el.classList.remove('drop-target');
}

function walkRows(event: KeyboardEvent): void {
  if (event.isComposing) return;
  if (event.key === 'Tab') requestAnimationFrame(() => closeFromOutside({ target: document.activeElement }));
  const current = rowAt(event.target)?.row;
  const stopOf = (row: HTMLElement) => (row === current ? (event.target as HTMLElement) : partOf(row, 'title'));
  walkWithArrows(event, [historySearch(), ...historyRows().map(stopOf)]);
}

function followOptions(): void {
  $('historyOpts').addEventListener('click', () => {
    const open = !isShown($('historyMenu'));
    setOptionsOpen(open);
    if (open) $('deleteAll').focus();
  });
  followMenuKeys($('historyMenu'), () => setOptionsOpen(false));
  $('deleteAll').addEventListener('click', () => {
    closeHistory();
    void requestDeleteAll();
  });
}

/**
 * Closes the history list at a click outside. The confirmation does not count as outside, so that several chats can be
 * deleted one after another.
 */
function closeFromOutside({ target }: Pick<Event, 'target'>): void {
  if (!isOpen() || !(target instanceof Element)) return;
  if (!target.closest('#historyMenu, #historyOpts')) setOptionsOpen(false);
  if (!target.closest('#historyList, #historyBtn, #confirmClose')) closeHistory();
}

export function startHistory(): void {
  $('historyBtn').addEventListener('click', () => (isOpen() ? closeHistory() : openHistory()));
  historySearch().addEventListener('input', () => {
    rewindHistory();
    buildHistory();
  });
  followOptions();
  const items = $('historyItems');
  items.addEventListener('click', onRowClick);
  items.addEventListener('scroll', drawMoreNearEnd, { passive: true });
  followDrags(items);
  $('historyList').addEventListener('keydown', walkRows);
  document.addEventListener('click', closeFromOutside, true);
  document.addEventListener('keydown', ({ key, isComposing }) => key === 'Escape' && !isComposing && closeHistory());
  window.addEventListener('resize', () => isOpen() && place());
}
