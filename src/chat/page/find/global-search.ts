/*
 * Searches all chats from a modal layer that is built at the first opening and then reused. Typing
 * calls `ask`, which sends the trimmed text and turns the hits into rows. A click on a row closes
 * the layer, opens that chat and hands the query to the find bar there.
 */
import { attemptAsync } from '../../../base/answer.ts';
import { numberOf, recordsOf, textOf } from '../../../base/json.ts';
import { openConvFromSearch } from '../../../conversations/page/index.ts';
import { $, closeModal, create, onBackdropClick, openModal, walkWithArrows } from '../../../ui/page/index.ts';
import { NO_MATCHES } from '../../find-text.ts';
import { outside } from '../outside.ts';
import { searchField } from './bar-parts.ts';
import { findInPanel } from './find-bar.ts';

const LABEL = 'Buscar en todos los chats';

/** The number of the newest question. Only its answer is shown. */
let questions = 0;

const close = () => closeModal($('gsearch'));

/**
 * The row keeps the query it was found with, so later typing does not change what is searched in
 * the opened chat.
 */
function rowOf(hit: Record<string, unknown>, query: string): HTMLElement {
  const title = create('span', { className: 'gs-title' }, textOf(hit.title));
  const count = create('span', { className: 'gs-count' }, String(numberOf(hit.count)));
  const row = create(
    'button',
    { className: 'gs-item', type: 'button' },
    create('span', { className: 'gs-head' }, title, ' ', count),
    create('span', { className: 'gs-snip' }, `…${textOf(hit.snippet)}…`),
  );
  row.addEventListener('click', () => {
    close();
    void openConvFromSearch({ id: textOf(hit.id), folder: textOf(hit.folder) || null }, (panel) =>
      findInPanel(panel, query),
    );
  });
  return row;
}

function showRows(rows: HTMLElement[]): void {
  const list = $('gsResults');
  // Removing a focused row would drop the focus out of the dialog, and the arrow keys with it.
  if (list.contains(document.activeElement)) $('gsInput').focus();
  list.replaceChildren(...rows);
  list.scrollTop = 0;
}

async function ask(text: string): Promise<void> {
  // Counted before the check for empty text, so clearing the field also outdates a question under
  // way: when 4 waits and clearing makes it 5, the answer to 4 is dropped.
  const question = ++questions;
  const query = text.trim();
  if (!query) return showRows([]);
  const hits = await attemptAsync(async () => recordsOf(await outside.api.convSearch(query)));
  // Without hits to read, the former rows stay; an empty list goes on and shows the line for no
  // matches.
  if (!hits || question !== questions) return;
  const rows = hits.map((hit) => rowOf(hit, query));
  showRows(rows.length > 0 ? rows : [create('div', { className: 'gs-empty', role: 'status' }, NO_MATCHES)]);
}

function build(): HTMLElement {
  const card = create(
    'div',
    { className: 'dialog-card gs-card', role: 'dialog', ariaModal: 'true', ariaLabel: LABEL, tabIndex: -1 },
    searchField('gsInput', 'Search all chats…', LABEL, ask),
    create('div', { id: 'gsResults', tabIndex: -1 }),
  );
  card.addEventListener('keydown', (event) => {
    if (!event.isComposing) walkWithArrows(event, card.querySelectorAll<HTMLElement>('input, button'));
  });
  const layer = create('div', { id: 'gsearch', className: 'gsearch backdrop hidden' }, card);
  onBackdropClick(layer, close);
  return document.body.appendChild(layer);
}

export function openGlobalSearch(): void {
  const layer = document.getElementById('gsearch') ?? build();
  const field = $<HTMLInputElement>('gsInput');
  field.value = '';
  // Clears the rows of the last opening, and outdates an answer still on its way.
  void ask('');
  openModal(layer, { focus: field, onEscape: close });
}
