/*
 * Gathers the form's fields and its chosen values into one plain settings record, then compares
 * that record with what the form held at first. What differs is a change, and a form without
 * changes is untouched. Nothing here writes to the page or the form.
 */
import type { LoopSettings } from '../../../records.ts';
import { intervalOf } from '../../../times.ts';
import { loopTypeOf } from '../../../types.ts';
import { part } from '../parts.ts';
import { readBox } from './box.ts';
import type { LoopForm } from './state.ts';

/** The settings that the form shows. */
export type FormSettings = Omit<LoopSettings, 'gate'>;

/**
 * The choices are cloned, so a skill added later does not alter a record read earlier.
 */
export function readForm({ element, chosen }: LoopForm): FormSettings {
  const valueIn = (selector: string) => part<HTMLInputElement | HTMLSelectElement>(element, selector).value;
  return {
    name: valueIn('.loop-form-name').trim(),
    task: readBox(part(element, '.loop-form-task')),
    stopWhen: readBox(part(element, '.loop-form-stop')),
    intervalMin: intervalOf(valueIn('.loop-interval input')),
    mode: valueIn('.loop-mode') === 'inf' ? 'inf' : 'every',
    type: loopTypeOf(valueIn('.loop-type')).id,
    ...structuredClone(chosen),
  };
}

/** What the user has changed in the form. */
export const changesIn = ({ first }: LoopForm, now: FormSettings): Partial<FormSettings> =>
  Object.fromEntries(
    Object.entries(now).filter(
      ([field, value]) => JSON.stringify(value) !== JSON.stringify(first[field as keyof FormSettings]),
    ),
  );

/**
 * Values are compared as JSON, so the same skills in another order count as a change.
 */
export const isTouched = (form: LoopForm, now = readForm(form)) => Object.keys(changesIn(form, now)).length > 0;
