/*
 * Lets a template be dragged onto a column of the board. Three listeners on the board serve all
 * columns: dragover accepts and highlights, dragleave clears the highlight, and drop creates the
 * card and closes the menu.
 */
import { $ } from '../../../ui/page/index.ts';
import { kbInstantiateTemplate } from '../editor/templates.ts';
import { closeProjectsMenu, TEMPLATE } from '../editor/templates-menu.ts';
import { markHot } from '../hand/elements.ts';

const columnAt = ({ target }: Event) => (target instanceof Element ? target.closest<HTMLElement>('.kb-col') : null);

/** A template that is dropped on a column becomes a card there. */
export function followTemplateDrops(): void {
  const board = $('kbBoard');
  // Before the drop a browser reveals only the types of the dragged data, so the id is read in the
  // drop handler.
  const carriesTemplate = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes(TEMPLATE) ?? false;

  board.addEventListener('dragover', (event) => {
    const column = columnAt(event);
    if (!column || !carriesTemplate(event)) return;
    // Without this the browser refuses the drop and fires no `drop` event.
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'copy';
    markHot(column);
  });
  board.addEventListener('dragleave', (event) => {
    // The event also fires between two elements inside one column; that is no leaving.
    const left = !(event.relatedTarget instanceof Element && columnAt(event)?.contains(event.relatedTarget));
    if (left && carriesTemplate(event)) markHot(null);
  });
  board.addEventListener('drop', (event) => {
    const column = columnAt(event);
    if (!column || !carriesTemplate(event)) return;
    event.preventDefault();
    markHot(null);
    const templateId = event.dataTransfer?.getData(TEMPLATE);
    if (!templateId) return;
    kbInstantiateTemplate(templateId, column.dataset.col ?? null);
    closeProjectsMenu();
  });
}
