import { create, t } from '../../../ui/page/index.ts';

/** `title`: empty when the rename was cancelled or nothing was typed. `byKey`: the focus has nowhere to go yet. */
type OnEnd = (title: string, byKey: boolean) => void;

/** Puts a field for a chat's title into `place`. It ends once, with Enter, Escape or by losing the focus. */
export function editTitle(place: HTMLElement, className: string, value: string, onEnd: OnEnd): void {
  const field = create('input', {
    type: 'text',
    className: `field ${className}`,
    value,
    placeholder: t('newChat'),
    ariaLabel: t('rename'),
    autocomplete: 'off',
    spellcheck: false,
  });
  let ended = false;
  function end(title: string, byKey: boolean): void {
    if (ended) return;
    ended = true;
    field.remove();
    onEnd(title.trim(), byKey);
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
  place.append(field);
  field.focus();
  // Backwards, so that a long title shows its beginning.
  field.setSelectionRange(0, value.length, 'backward');
  field.scrollLeft = 0;
}
