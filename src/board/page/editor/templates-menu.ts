// The menu of card templates in the board's header.
import { textOf } from '../../../base/json.ts';
import { $, create, createDropDown, t } from '../../../ui/page/index.ts';
import type { CardTemplate } from '../../records.ts';
import { outside, session } from '../outside.ts';
import { openKbTplEditor } from './open.ts';
import { kbInstantiateTemplate } from './templates.ts';

/** The type of what is dragged: a template's id. */
export const TEMPLATE = 'text/zuv-tpl';

const SEARCH = 'Buscar plantilla…';
const ADD = '+ Nueva';
const ADD_HINT = 'Nueva plantilla de tarjeta';
const NONE = 'Aún no hay plantillas';
const SURE = '¿Seguro?';
const CONFIRM_MS = 2500;

const menu = () => $('kbProjectsMenu');

const binSign = () => create('span', { className: 'glyph glyph-bin' }, '🗑');

/** What is searched for. It outlives the menu. */
let _kbTplQ = '';

function forgetQuestion(row: HTMLElement): void {
  delete row.dataset.confirm;
  const bin = row.querySelector('.kb-tpl-del');
  bin?.classList.remove('danger');
  bin?.replaceChildren(binSign());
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
  const name = textOf(title) || t('kbUntitled');
  const tool = (className: string, sign: Node | string, hint: string) =>
    create('button', { type: 'button', className, title: hint, ariaLabel: `${hint}: ${name}` }, sign);
  const row = create(
    'div',
    { className: 'kb-tpl-item', draggable: true },
    create('button', { type: 'button', className: 'kb-tpl-name' }, name),
    tool('kb-tpl-edit', '✎', 'Edit'),
    tool('kb-tpl-del', binSign(), 'Delete'),
  );
  row.dataset.id = id;
  return row;
}

function drawRows(): void {
  const { templates } = session.live.KB;
  const wanted = _kbTplQ.trim().toLowerCase();
  const rows = templates.filter(({ title }) => textOf(title).toLowerCase().includes(wanted)).map(rowOf);
  const note = create('p', { className: 'kb-tpl-none' }, templates.length > 0 ? t('noResults') : NONE);
  $('kbTplList').replaceChildren(...(rows.length > 0 ? rows : [note]));
}

function renderProjectsMenu(): void {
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

const dropDown = createDropDown('kbProjects', 'kbProjectsMenu', {
  fill: renderProjectsMenu,
  first: () => $('kbTplSearch'),
});

export const closeProjectsMenu = dropDown.close;

function choose({ detail, target }: MouseEvent): void {
  // The second half of a double click would agree to the question that the first one has asked.
  if (!(target instanceof HTMLElement) || detail > 1) return;
  const row = target.closest<HTMLElement>('.kb-tpl-item');
  const bin = target.closest<HTMLElement>('.kb-tpl-del');
  if (row && bin) deleteTemplate(row, bin);
  else if (row || target.id === 'kbTplAdd') {
    closeProjectsMenu();
    if (row && !target.matches('.kb-tpl-edit')) kbInstantiateTemplate(row.dataset.id ?? '', null);
    else openKbTplEditor(row?.dataset.id ?? null);
  }
}

export function startTemplatesMenu(): void {
  dropDown.start();
  menu().addEventListener('click', choose);
  menu().addEventListener('dragstart', ({ target, dataTransfer }) => {
    const templateId = target instanceof HTMLElement && target.closest<HTMLElement>('.kb-tpl-item')?.dataset.id;
    if (!templateId || !dataTransfer) return;
    dataTransfer.setData(TEMPLATE, templateId);
    dataTransfer.effectAllowed = 'copy';
  });
}
