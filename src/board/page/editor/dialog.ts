import { onMac } from '../../../shell/page/index.ts';
import { create, t } from '../../../ui/page/index.ts';
import { KB_PRIOS, priorityClass } from '../../live/priorities.ts';

const MODEL_HINT = 'Model for THIS task';

/** A field and the list that it opens. `more` goes in with them. */
function picker(id: string, field: string, list: string, label: string, ...more: Node[]): HTMLElement {
  const search = create('input', {
    id: field,
    type: 'text',
    className: 'field',
    role: 'combobox',
    placeholder: label,
    ariaLabel: label,
    ariaExpanded: 'false',
    autocomplete: 'off',
    spellcheck: false,
  });
  search.setAttribute('aria-controls', list);
  const results = create('div', { id: list, className: 'popup kb-results hidden', role: 'listbox', tabIndex: -1 });
  return create('div', { id, className: 'kb-pick' }, search, results, ...more);
}

function priorities(): HTMLElement {
  const buttons = Object.entries(KB_PRIOS).map(([priority, label]) => {
    const button = create(
      'button',
      { type: 'button', className: priorityClass(priority), ariaPressed: 'false' },
      t(label),
    );
    button.dataset.p = priority;
    return button;
  });
  const segment = create('div', { id: 'kbEdSeg', role: 'group' }, ...buttons);
  segment.setAttribute('aria-labelledby', 'kbEdPrioLabel');
  return create(
    'div',
    { className: 'kb-ed-priority' },
    create('span', { id: 'kbEdPrioLabel' }, t('kbPriority')),
    segment,
  );
}

function content(): HTMLElement {
  const field = create('div', {
    id: 'kbEdContent',
    className: 'kb-rich',
    contentEditable: 'true',
    role: 'textbox',
    ariaMultiLine: 'true',
    ariaLabel: t('kbContentPh'),
    tabIndex: 0,
  });
  field.dataset.ph = t('kbContentPh');
  return field;
}

/**
 * A new dialog, on the page and hidden. Each opening has its own, or the browser's undo would bring back in one card what
 * was deleted in another.
 */
export function buildKbEditor(): HTMLElement {
  const label = t('kbCardTitlePh');
  const close = create('button', { type: 'button', className: 'btn quiet dialog-close code-close' }, '✕');
  close.ariaLabel = t('kbClose');
  const head = create(
    'div',
    { className: 'dialog-head' },
    create('h2', { id: 'kbEdHead', className: 'dialog-title' }, t('kbCard')),
    close,
  );
  const value = create('input', { id: 'kbEdModel', type: 'hidden' });
  const model = picker('kbModelPick', 'kbModelSearch', 'kbModelResults', MODEL_HINT, value);
  model.title = MODEL_HINT;
  const body = create(
    'div',
    { className: 'kb-ed-body' },
    create('input', {
      id: 'kbEdTitle',
      type: 'text',
      className: 'field',
      placeholder: label,
      ariaLabel: label,
      autocomplete: 'off',
    }),
    create(
      'div',
      { className: 'kb-ed-pickers' },
      picker('kbAgentPick', 'kbAgentSearch', 'kbAgentResults', t('kbAgentOpt')),
      model,
    ),
    priorities(),
    content(),
  );
  const foot = create(
    'p',
    { className: 'kb-ed-foot' },
    onMac() ? t('kbPasteHint') : t('kbPasteHint').replace('⌘', 'Ctrl+'),
  );
  const card = create(
    'div',
    { className: 'dialog-card kb-ed-card', role: 'dialog', ariaModal: 'true', tabIndex: -1 },
    head,
    body,
    foot,
  );
  card.setAttribute('aria-labelledby', 'kbEdHead');
  const dialog = create('div', { id: 'kbEditor', className: 'backdrop code-modal hidden' }, card);
  document.getElementById('kbEditor')?.remove();
  return document.body.appendChild(dialog);
}
