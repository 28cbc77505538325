// The rows of the history list. They are drawn a slice at a time, and a rebuild keeps those that stay,
// with the focus, the scroll position and a click or a drag that has begun.
import { $, create, fromTemplate, isShown, setShown, t } from '../../../ui/page/index.ts';
import { listChats, titleOf } from '../../actions/listing.ts';
import type { ConversationIndexEntry } from '../../records.ts';
import { isSharedChat } from '../panels/chat-index.ts';
import { convsInHistoryScope } from './scope.ts';

const SLICE = 30;
const NEAR_END_PX = 400;

const list = { chats: [] as ConversationIndexEntry[], filter: '', drawn: SLICE, rows: new Map<string, HTMLElement>() };

export const historySearch = () => $<HTMLInputElement>('historySearch');

export const historyRows = () => [...list.rows.values()];

export const partOf = (row: HTMLElement, name: 'share' | 'title' | 'rename' | 'delete') =>
  row.querySelector(`.history-${name}`) as HTMLElement;

export function rowAt(target: EventTarget | null): { convId: string; row: HTMLElement } | undefined {
  const [convId, row] = [...list.rows].find(([, row]) => target instanceof Node && row.contains(target)) ?? [];
  return convId && row ? { convId, row } : undefined;
}

/** Puts the focus on the row at this place, or on the nearest that there is. */
export function focusRow(place: number): void {
  const rows = historyRows();
  const row = rows[place] ?? rows.at(-1);
  (row ? partOf(row, 'title') : historySearch()).focus();
}

function newRow(): HTMLElement {
  const row = fromTemplate('historyRow');
  Object.assign(partOf(row, 'rename'), { title: t('rename'), ariaLabel: t('rename') });
  Object.assign(partOf(row, 'delete'), { title: t('deleteChat'), ariaLabel: t('deleteChat') });
  return row;
}

function rowOf(chat: ConversationIndexEntry): HTMLElement {
  const row = list.rows.get(chat.id) ?? newRow();
  const title = titleOf(chat) || t('newChat');
  const button = partOf(row, 'title');
  if (button.title !== title) Object.assign(button, { title, textContent: title });
  setShown(partOf(row, 'share'), isSharedChat(chat.id));
  return row;
}

function draw(): void {
  const items = $('historyItems');
  // A row that moved would end its rename in the middle of a word; the end of the rename builds the list anyway.
  if (items.querySelector('input')) return;
  const focused = document.activeElement as HTMLElement;
  const focusedPlace = historyRows().findIndex((row) => row.contains(focused));

  list.rows = new Map(list.chats.slice(0, list.drawn).map((chat) => [chat.id, rowOf(chat)]));
  const wanted = new Set<Element>(list.rows.values());
  if (wanted.size === 0) {
    wanted.add(create('div', { className: 'empty', role: 'listitem' }, t(list.filter ? 'noResults' : 'noChats')));
  }
  for (const old of [...items.children]) if (!wanted.has(old)) old.remove();
  let next = items.firstElementChild;
  for (const row of wanted) {
    if (row === next) next = row.nextElementSibling;
    else items.insertBefore(row, next);
  }

  if (focusedPlace < 0 || focused === document.activeElement) return;
  if (focused.isConnected) focused.focus();
  else focusRow(focusedPlace);
}

/** Puts the focus on the newest of these chats, however far down it stands. */
export function focusNewestOf(convIds: ReadonlySet<string>): void {
  const place = list.chats.findIndex(({ id }) => convIds.has(id));
  if (place < 0) return;
  if (place >= list.drawn) {
    list.drawn = place + SLICE;
    draw();
  }
  focusRow(place);
}

export function rewindHistory(): void {
  list.drawn = SLICE;
  $('historyItems').scrollTop = 0;
}

/** Draws the list with the chats that match. A closed one is left as it is: it is built when it opens. */
export function buildHistory(filter = historySearch().value): void {
  if (!isShown($('historyList'))) return;
  list.filter = filter.trim();
  list.chats = listChats(convsInHistoryScope(), filter);
  draw();
}

export function drawMoreNearEnd(): void {
  const { scrollHeight, scrollTop, clientHeight } = $('historyItems');
  if (list.drawn >= list.chats.length || scrollHeight - scrollTop - clientHeight > NEAR_END_PX) return;
  list.drawn += SLICE;
  draw();
}
