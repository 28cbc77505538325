// The menu of card templates in the board's header.
import {
  $,
  borrowFocus,
  create,
  followMenuKeys,
  hide,
  isShown,
  placeBelow,
  returnFocus,
  show,
  t,
} from '../../../ui/page/index.ts';
import type { CardTemplate } from '../../records.ts';
import { outside, session } from '../outside.ts';
import { openKbTplEditor } from './open.ts';
import { kbInstantiateTemplate } from './templates.ts';

const SEARCH = 'Buscar plantilla…';
const ADD = '+ Nueva';
const ADD_HINT = 'Nueva plantilla de tarjeta';
const NONE = 'Aún no hay plantillas';
const SURE = '¿Seguro?';
const DELETE = '🗑';
const CONFIRM_MS = 2500;

const menu = () => $('kbProjectsMenu');
const button = () => $('kbProjects');

/** Outlives the menu. */
let _kbTplQ = '';

function forgetQuestion(row: HTMLElement): void {
  delete row.dataset.confirm;
  const bin = row.querySelector('.kb-tpl-del');
  bin?.classList.remove('danger');
  if (bin) bin.textContent = DELETE;
}

function deleteTemplate(row: HTMLElement, bin: HTMLElement): void {
  if (row.dataset.confirm) {
    const { KB } = session.live;
    KB.templates = KB.templates.filter(({ id }) => id !== row.dataset.id);
    session.saveKanban();
    drawRows();
    $('kbTplSearch').focus();
    return;
  }
  row.dataset.confirm = '1';
  bin.textContent = SURE;
  bin.classList.add('danger');
  outside.clock.after(CONFIRM_MS, () => forgetQuestion(row));
}

function rowOf({ id, title }: CardTemplate): HTMLElement {
  const tool = (className: string, sign: string, hint: string) =>
    create('button', { type: 'button', className, title: hint, ariaLabel: `${hint}: ${title}` }, sign);
  const row = create(
    'div',
    { className: 'kb-tpl-item', draggable: true },
    create('button', { type: 'button', className: 'kb-tpl-name' }, title || t('kbUntitled')),
    tool('kb-tpl-edit', '✎', 'Edit'),
    tool('kb-tpl-del', DELETE, 'Delete'),
  );
  row.dataset.id = id;
  return row;
}

function drawRows(): void {
  const { templates } = session.live.KB;
  const wanted = _kbTplQ.trim().toLowerCase();
  const rows = templates.filter(({ title }) => title.toLowerCase().includes(wanted)).map(rowOf);
  const note = create('p', { className: 'kb-tpl-none' }, templates.length > 0 ? t('noResults') : NONE);
  $('kbTplList').replaceChildren(...(rows.length > 0 ? rows : [note]));
}

export function renderProjectsMenu(): void {
  const search = create('input', {
    id: 'kbTplSearch',
    type: 'text',
    className: 'field',
    placeholder: SEARCH,
    ariaLabel: SEARCH,
    value: _kbTplQ,
    autocomplete: 'off',
    spellcheck: false,
  });
  search.addEventListener('input', () => {
    _kbTplQ = search.value;
    drawRows();
  });
  const add = create('button', { id: 'kbTplAdd', type: 'button', className: 'bar-btn', title: ADD_HINT }, ADD);
  menu().replaceChildren(create('div', { className: 'kb-tpl-head' }, search, add), create('div', { id: 'kbTplList' }));
  drawRows();
}

export function openProjectsMenu(): void {
  borrowFocus(menu());
  renderProjectsMenu();
  show(menu());
  button().ariaExpanded = 'true';
  placeBelow(menu(), button());
  $('kbTplSearch').focus();
}

export function closeProjectsMenu(): void {
  returnFocus(menu(), button());
  hide(menu());
  button().ariaExpanded = 'false';
}

function choose({ target }: MouseEvent): void {
  if (!(target instanceof HTMLElement)) return;
  const row = target.closest<HTMLElement>('.kb-tpl-item');
  if (row && target.matches('.kb-tpl-del')) deleteTemplate(row, target);
  else if (row || target.id === 'kbTplAdd') {
    closeProjectsMenu();
    if (row && !target.matches('.kb-tpl-edit')) kbInstantiateTemplate(row.dataset.id ?? '', null);
    else openKbTplEditor(row?.dataset.id ?? null);
  }
}

export function startTemplatesMenu(): void {
  // Neither these clicks nor those in the menu are for the board, whose selected column gets the card.
  button().addEventListener('click', (event) => {
    event.stopPropagation();
    isShown(menu()) ? closeProjectsMenu() : openProjectsMenu();
  });
  menu().addEventListener('click', (event) => choose(event));
  menu().addEventListener('dragstart', ({ target, dataTransfer }) => {
    const templateId = target instanceof HTMLElement && target.closest<HTMLElement>('.kb-tpl-item')?.dataset.id;
    if (!templateId || !dataTransfer) return;
    dataTransfer.setData('text/zuv-tpl', templateId);
    dataTransfer.effectAllowed = 'copy';
  });
  followMenuKeys(menu(), closeProjectsMenu);
  document.addEventListener(
    'click',
    ({ target }) => {
      const inside = target instanceof Element && target.closest('#kbProjectsMenu, #kbProjects');
      if (!inside && isShown(menu())) closeProjectsMenu();
    },
    true,
  );
}
