/*
 * Builds the loop form, fills it and makes it the open one. A click on a loop and a draft from an
 * earlier page both end in showForm and differ only in the settings they hand over. Afterwards
 * each reads the filled form back into form.first, the state that later changes are measured
 * against. formState.open is shared with saving, closing and the draft, and it holds one form at a
 * time.
 */
import { create, fromTemplate, setShown } from '../../../../ui/page/index.ts';
import type { Loop, LoopTypeId } from '../../../records.ts';
import { DEFAULT_INTERVAL } from '../../../times.ts';
import { LOOP_TYPES, loopTypeOf } from '../../../types.ts';
import { outside } from '../../outside.ts';
import { renderLoopsList } from '../list.ts';
import { part } from '../parts.ts';
import { startBox } from './box.ts';
import { offerChats, offerModels, setContext, setModel } from './choices.ts';
import { CREATE, SAVE } from './close.ts';
import { takeDraft } from './draft.ts';
import { cancelForm, saveForm } from './leave.ts';
import { readForm } from './read.ts';
import { offerSkills, setSkills } from './skills.ts';
import { formState, type LoopForm } from './state.ts';

const EXAMPLES = 'Ejemplos: ';

function showHelp(form: LoopForm, id: LoopTypeId): void {
  const { desc, ex } = loopTypeOf(id);
  part(form.element, '.loop-type ~ .loop-help span').textContent = desc;
  part(form.element, '.loop-type ~ .loop-help i').textContent = EXAMPLES + ex.join(' · ');
}

/**
 * Any mode but "inf" counts as "every", and an interval of 0 or none becomes the default. Setting
 * a value from code fires no change event, so follow is called once by hand. Under "inf" the
 * interval is only hidden and keeps its value.
 */
function startSchedule(form: LoopForm, { mode, intervalMin }: Partial<Loop>): void {
  const choice = part<HTMLSelectElement>(form.element, '.loop-mode');
  const interval = part(form.element, '.loop-interval');
  const follow = () => setShown(interval, choice.value !== 'inf');
  choice.value = mode === 'inf' ? 'inf' : 'every';
  part<HTMLInputElement>(interval, 'input').value = String(intervalMin || DEFAULT_INTERVAL);
  choice.addEventListener('change', follow);
  follow();
}

function startType(form: LoopForm, id: LoopTypeId): void {
  const choice = part<HTMLSelectElement>(form.element, '.loop-type');
  // The options have to be there first, as a select cannot take a value that it has no option for.
  choice.append(...LOOP_TYPES.map(({ id, name }) => create('option', { value: id }, name)));
  choice.value = id;
  choice.addEventListener('change', () => {
    const type = loopTypeOf(choice.value);
    showHelp(form, type.id);
    // Choosing another type replaces the skills with those of that type. The first showing does
    // not come through here, so a loop's stored skills survive it.
    setSkills(form, type.skills);
  });
  showHelp(form, id);
}

function startButtons(form: LoopForm): void {
  const on = (selector: string, run: (event: MouseEvent) => void) =>
    part(form.element, selector).addEventListener('click', (event) => {
      // The click would close the menu that it opens.
      event.stopPropagation();
      run(event);
    });
  on('.loop-link', (event) => void offerSkills(form, event));
  on('.loop-context', (event) => offerChats(form, event));
  on('.loop-own-model', (event) => offerModels(form, event));
  on('.loop-cancel', cancelForm);
  on('.loop-save', saveForm);
}

function showForm(loop: Loop | undefined, settings: Partial<Loop>): LoopForm {
  const element = fromTemplate('loopForm');
  // first stays empty until the caller has read the filled form.
  const form: LoopForm = { element, loop, chosen: { skills: [], ctxConv: '', model: '' }, first: {} };
  const type = loopTypeOf(settings.type);
  part<HTMLInputElement>(element, '.loop-form-name').value = settings.name ?? '';
  startSchedule(form, settings);
  startType(form, type.id);
  // An empty list is kept as it is. Only settings without any skills field get those of the type.
  setSkills(form, settings.skills ?? type.skills);
  setContext(form, settings.ctxConv ?? '');
  setModel(form, settings.model ?? '');
  startBox(part(element, '.loop-form-task'), settings.task ?? '');
  startBox(part(element, '.loop-form-stop'), settings.stopWhen ?? '');
  part(element, '.loop-save').textContent = loop ? SAVE : CREATE;
  startButtons(form);
  // Set before the list is rendered, so that the list is drawn with this form as the open one.
  formState.open = form;
  renderLoopsList();
  return form;
}

/** Opens the form, without a loop for a new one. There is one form at a time: one that is open comes into view. */
export function openLoopForm(loop?: Loop): void {
  // With a form already open, the loop passed in is ignored and nothing typed is lost.
  if (!formState.open) {
    // What waits for the end of a pass is edited further, or the next save would take it back.
    const form = showForm(loop, { ...loop, ...loop?._pendingEdit });
    form.first = readForm(form);
  }
  if (formState.open) part(formState.open.element, '.loop-form-name').focus();
}

/** Opens the form as an earlier page left it. If its loop is gone since then, it makes a new one. */
export function restoreForm(): void {
  // takeDraft hands its draft out once, so it is not asked while a form is open.
  const kept = formState.open ? undefined : takeDraft();
  if (!kept) return;
  // A draft that does not name its changed fields counts all of them as changed.
  const { id, settings, changed = Object.keys(settings) } = kept;
  const loop = outside.loops.list.LOOPS.find((loop) => loop.id === id);
  const isChanged = ([field]: [string, unknown]) => changed.includes(field);
  // If only the name was changed, edit holds only the name, and the other fields come from the
  // loop as it is now, with its pending edit. Without the loop, all the kept settings are used.
  const edit = Object.fromEntries(Object.entries(settings).filter(isChanged));
  const form = showForm(loop, loop ? { ...loop, ...loop._pendingEdit, ...edit } : settings);
  // Fields changed before the page was left are missing from first, so they have no starting value
  // there that they could equal.
  form.first = Object.fromEntries(Object.entries(readForm(form)).filter((entry) => !isChanged(entry)));
}
