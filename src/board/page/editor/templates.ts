import { timedId } from '../../../base/ids.ts';
import { textOf } from '../../../base/json.ts';
import { t } from '../../../ui/page/index.ts';
import { emptyFields } from '../../live/card.ts';
import { kbWriteBoard } from '../../live/general.ts';
import { addCard } from '../../operations/cards.ts';
import type { CardTemplate } from '../../records.ts';
import { kbImagesOf } from '../content/files.ts';
import { tellNewCardBoard } from '../hand/cards.ts';
import { selection } from '../hand/selection.ts';
import { outside, session } from '../outside.ts';
import { renderKanban } from '../view/paint.ts';

export function newTemplate(): CardTemplate {
  const { clock } = outside;
  const template: CardTemplate = { id: timedId(clock, 'tpl', 4), ...emptyFields(clock), model: '' };
  session.live.KB.templates.push(template);
  session.saveKanbanQuick();
  return template;
}

/**
 * Makes a card of a template. Without a column of that board it goes to the one that is selected, else to the first.
 */
export function kbInstantiateTemplate(templateId: string, colId: string | null): void {
  const { KB } = session.live;
  const template = KB.templates.find((other) => other.id === templateId);
  if (!template) return;
  const isThere = (id: string | null) => kbWriteBoard(KB)?.cols.some((column) => column.id === id);
  const added = addCard(KB, [colId, selection.kbSelectedCol].find(isThere) ?? '', outside.clock);
  if (!added) return;
  const { createdAt, id, updatedAt, ...fields } = template;
  const title = template.title || t('kbUntitled');
  Object.assign(added.card, fields, { title, images: kbImagesOf(textOf(template.content)) });
  session.saveKanban();
  renderKanban();
  tellNewCardBoard(added.board);
}
