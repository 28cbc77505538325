import { t } from '../strings.ts';
import { askConfirm } from './confirm.ts';
import { create } from './elements.ts';
import { closeModal, openModal } from './modal.ts';

let webMode = false;

export function startQuestions(inWebMode: boolean): void {
  webMode = inWebMode;
}

/** Asks for one line of text: null when cancelled. A second prompt lies over the first, which keeps what was typed. */
export function zuvWebPrompt(message: string, initial = ''): Promise<string | null> {
  const field = create('input', {
    type: 'text',
    className: 'field',
    value: initial,
    autocomplete: 'off',
    spellcheck: false,
  });
  const accept = create('button', { type: 'submit', className: 'btn primary' }, 'Aceptar');
  const cancel = create('button', { type: 'button', className: 'btn' }, t('cancel'));
  const form = create(
    'form',
    { className: 'dialog-card', role: 'dialog', ariaModal: 'true', ariaLabel: message },
    create('label', {}, create('span', { className: 'dialog-text' }, message), field),
    create('div', { className: 'dialog-actions' }, cancel, accept),
  );
  const layer = create('div', { className: 'zuv-web-modal backdrop' }, form);

  return new Promise((resolve) => {
    const finish = (answer: string | null) => {
      closeModal(layer);
      layer.remove();
      resolve(answer);
    };
    const submit = (event: Event) => {
      event.preventDefault();
      finish(field.value);
    };
    form.addEventListener('submit', submit);
    // A key forwarded from the browser version submits no form by itself.
    field.addEventListener('keydown', (event) => {
      if (event.key === 'Enter' && !event.isComposing) submit(event);
    });
    cancel.addEventListener('click', () => finish(null));

    document.body.append(layer);
    openModal(layer, { focus: field, onEscape: () => finish(null) });
    field.select();
  });
}

/** Asks for a yes or no. From a browser, where a click may aim at an older picture of the page, the yes is typed. */
export async function zuvWebConfirm(message: string): Promise<boolean> {
  if (!webMode) return (await askConfirm({ text: message })) === 'yes';
  const typed = await zuvWebPrompt(`${message} Escribe «sí» para confirmar.`);
  return typed?.trim().toLowerCase() === 'sí';
}
