import { t } from '../strings.ts';
import { create } from './elements.ts';

interface NameField {
  className: string;
  value: string;
  placeholder: string;
}

/** `name`: empty when the rename was cancelled or nothing was typed. `byKey`: the focus has nowhere to go yet. */
type OnEnd = (name: string, byKey: boolean) => void;

let latest: HTMLInputElement | undefined;

/** Whether a name is being typed. Whatever takes the focus now ends that, with as much of the name as is there. */
export const isNaming = () => document.activeElement === latest;

/** Puts a field for a name into `place`. It ends once, with Enter, Escape or by losing the focus. */
export function editName(place: HTMLElement, { className, value, placeholder }: NameField, onEnd: OnEnd): void {
  const field = create('input', {
    type: 'text',
    className: `field ${className}`,
    value,
    placeholder,
    ariaLabel: t('rename'),
    autocomplete: 'off',
    spellcheck: false,
  });
  let ended = false;
  function end(name: string, byKey: boolean): void {
    if (ended) return;
    ended = true;
    field.remove();
    onEnd(name.trim(), byKey);
  }

  for (const type of ['keydown', 'click', 'contextmenu']) {
    field.addEventListener(type, (event) => event.stopPropagation());
  }
  field.addEventListener('keydown', (event) => {
    if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    // The same Enter would go on to act on whatever gets the focus next.
    event.preventDefault();
    end(event.key === 'Enter' ? field.value : '', true);
  });
  // Later, because the blur may come from within the removal of the field's place, when nothing there may change.
  field.addEventListener('blur', () => queueMicrotask(() => end(field.value, false)));
  latest = field;
  place.append(field);
  field.focus();
  // Backwards, so that a long name shows its beginning.
  field.setSelectionRange(0, value.length, 'backward');
  field.scrollLeft = 0;
}
