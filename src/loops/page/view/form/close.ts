import { pushUndo, runUndo } from '../../../../conversations/page/index.ts';
import { outside } from '../../outside.ts';
import { part } from '../parts.ts';
import { dropDraft } from './draft.ts';
import { isTouched } from './read.ts';
import { formState, type LoopForm } from './state.ts';

export const SAVE = 'Guardar cambios';
export const CREATE = 'Crear bucle';

export function closeForm(): void {
  formState.open?.element.remove();
  formState.open = undefined;
  dropDraft();
}

function offerBack(form: LoopForm): void {
  pushUndo('reopen loop form', () => {
    // Another one is open by now. Its words are not worth less, so this one waits and lets older steps pass.
    if (formState.open) {
      runUndo();
      return offerBack(form);
    }
    // An undo may have brought it back meanwhile, as another record.
    form.loop = outside.loops.list.LOOPS.find(({ id }) => id === form.loop?.id);
    part(form.element, '.loop-save').textContent = form.loop ? SAVE : CREATE;
    formState.open = form;
    outside.managerView.showList('loops');
    part(form.element, '.loop-form-name').focus();
  });
}

/** Closes the form without saving. What was typed is one undo away. */
export function putFormAside(): void {
  const form = formState.open;
  if (!form) return;
  if (isTouched(form)) offerBack(form);
  closeForm();
}
