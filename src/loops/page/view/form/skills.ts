/*
 * Shows the form's skills as chips and offers the rest in a menu. Removing and adding both go
 * through one function, which replaces the form's list and redraws the chips, so that record and
 * page stay in step. The button that adds outlives each redraw.
 */
import { attemptAsync } from '../../../../base/answer.ts';
import { create, kbCtxMenu, showToast } from '../../../../ui/page/index.ts';
import { outside } from '../../outside.ts';
import { part, placeOf } from '../parts.ts';
import { formState, type LoopForm } from './state.ts';

const NO_MORE = 'No hay más skills disponibles';
const SEARCH = 'Escribe para buscar una skill…';
const REMOVE = 'Quitar';

export function setSkills(form: LoopForm, skills: readonly string[]): void {
  form.chosen.skills = [...skills];
  const place = part(form.element, '.loop-skills');
  const add = part(place, '.loop-link');
  const pills = skills.map((skill) => {
    const remove = create('button', { type: 'button', title: REMOVE, ariaLabel: `${REMOVE}: ${skill}` }, '×');
    remove.addEventListener('click', () => {
      setSkills(
        form,
        form.chosen.skills.filter((other) => other !== skill),
      );
      // The pressed button has just gone with its chip, and the focus would be lost with it.
      add.focus();
    });
    return create('span', { className: 'loop-chip' }, skill, remove);
  });
  place.replaceChildren(...pills, add);
}

export async function offerSkills(form: LoopForm, event: MouseEvent): Promise<void> {
  // The event forgets its button at the first wait.
  const { x, y } = placeOf(event);
  const listed = (await attemptAsync(() => outside.api.skillsList())) ?? [];
  // During the wait the form may have closed or given way to another.
  if (formState.open !== form) return;
  const { skills } = form.chosen;
  const names = new Set(listed.map(({ name }) => name).filter((name) => name && !skills.includes(name)));
  if (names.size === 0) {
    showToast(NO_MORE);
    return;
  }
  // A choice reads the form's skills when it is picked, not when the menu opens.
  const items = [...names]
    .sort((one, other) => one.localeCompare(other))
    .map((label) => ({ label, fn: () => setSkills(form, [...form.chosen.skills, label]) }));
  kbCtxMenu(x, y, items, { filter: true, searchOnly: true, searchPh: SEARCH });
}
