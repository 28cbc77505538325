// The two ways out of the form.
import { attemptAsync } from '../../../../base/answer.ts';
import { showToast } from '../../../../ui/page/index.ts';
import type { Loop } from '../../../records.ts';
import { outside } from '../../outside.ts';
import { focusLoop } from '../list.ts';
import { part } from '../parts.ts';
import { filesIn } from './box.ts';
import { closeForm, putFormAside } from './close.ts';
import { missingIn } from './fields.ts';
import { changesIn, type FormSettings, readForm } from './read.ts';
import { formState, type LoopForm } from './state.ts';

const NO_GOAL = 'Pon un nombre y el objetivo del bucle.';
const NO_STOP = 'Falta indicar cuándo se detendrá el loop.';
const GONE = 'Ese bucle ya no existe.';
const WAITS = 'Hay una pasada en marcha: los cambios se aplicarán en cuanto termine.';
const SAVED = 'Bucle actualizado';

function store(form: LoopForm, settings: FormSettings): Loop {
  const { list } = outside.loops;
  const { loop } = form;
  if (!loop) return list.createLoop(settings);
  // What the loop agent has changed meanwhile stays. The form itself has let go of a chat that was deleted.
  const edit = { ...changesIn(form, settings), ctxConv: settings.ctxConv };
  showToast(list.editLoop(loop, edit) === 'waits' ? WAITS : SAVED);
  return loop;
}

export function saveForm(): void {
  const form = formState.open;
  if (!form) return;
  const settings = readForm(form);
  const missing = missingIn(settings);
  if (missing) {
    showToast(missing === 'goal' ? NO_GOAL : NO_STOP);
    if (missing === 'stop') part(form.element, '.loop-form-stop').focus();
    return;
  }
  if (form.loop && !outside.loops.list.LOOPS.includes(form.loop)) {
    showToast(GONE);
    putFormAside();
    focusLoop(undefined);
    return;
  }
  closeForm();
  focusLoop(store(form, settings));
}

/** Takes back the files of a loop that never was. Those of one that is edited belong to it already. */
function deleteFiles(form: LoopForm): void {
  for (const box of form.element.querySelectorAll<HTMLElement>('.loop-box')) {
    for (const path of filesIn(box)) void attemptAsync(() => outside.api.attachDelete(path));
    for (const file of box.querySelectorAll('img, .kb-file')) file.remove();
  }
}

export function cancelForm(): void {
  const form = formState.open;
  if (!form) return;
  putFormAside();
  if (!form.loop) deleteFiles(form);
  focusLoop(form.loop);
}
