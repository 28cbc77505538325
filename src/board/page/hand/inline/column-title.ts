import { create, t } from '../../../../ui/page/index.ts';
import { kbColTitle } from '../../../live/columns.ts';
import { kb } from '../../../live/general.ts';
import { renameColumn } from '../../../operations/columns.ts';
import { session } from '../../outside.ts';
import { isRefusedOnGeneral } from '../agreement.ts';
import { columnElement } from '../elements.ts';
import { endInlineEdit, openTitle } from './open.ts';

const headOf = (colId: string) => columnElement(colId)?.querySelector<HTMLElement>('.kb-col-head');

/** Has a column's title typed in its place. Whatever ends it keeps what was typed. */
export function startColRename(colId: string): void {
  if (isRefusedOnGeneral()) return;
  endInlineEdit();
  const boardId = kb(session.live.KB).id;
  const columnNow = () => session.live.KB.boards.find(({ id }) => id === boardId)?.cols.find(({ id }) => id === colId);
  const column = columnNow();
  const home = headOf(colId);
  const title = home?.querySelector('.kb-col-title');
  if (!column || !home || !title) return;
  const before = kbColTitle(column);
  const field = create('input', {
    type: 'text',
    className: 'field kb-col-title-input',
    value: before,
    ariaLabel: t('kbColRename'),
    autocomplete: 'off',
  });
  openTitle({
    home,
    title,
    fields: [field],
    text: () => field.value,
    keep(text) {
      const renamed = columnNow();
      if (renamed) renameColumn(renamed, text.trim() ? text : before);
    },
    isOnBoard: () => kb(session.live.KB).id === boardId && columnNow() !== undefined,
  });
  field.addEventListener('keydown', (event) => {
    if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    event.stopPropagation();
    endInlineEdit();
    headOf(colId)?.focus({ preventScroll: true });
  });
  field.select();
}
