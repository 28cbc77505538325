import { availableHouses } from '../../../accounts/catalog/signed-in.ts';
import { MODEL_CATALOG, modelName, modelState } from '../../../accounts/page/index.ts';
import { DEFAULT_SUBTASK_MODEL } from '../../../turns/records.ts';
import { $, closeModal, create, onBackdropClick, openModal, t } from '../../../ui/page/index.ts';
import { SUBTASK_DEFS, type SubtaskId } from '../../subtasks.ts';
import { chooseSubtaskModel, isSubtaskOn, loadSubtaskConfig, subtaskModel, switchSubtasks } from './config.ts';

const modelChoice = () => $<HTMLSelectElement>('subtaskModelSel');
const areAllOn = () => SUBTASK_DEFS.every(({ id }) => isSubtaskOn(id));
const close = () => closeModal($('subtasksModal'));

/** Offers Claude's models only: the main process runs subtasks on that CLI. */
function populateSubtaskModelSel(): void {
  const claude = availableHouses(MODEL_CATALOG, modelState.zuvAuth).find(({ id }) => id === 'claude');
  const options = [
    new Option('System — time-based (0 tokens)', 'system'),
    ...(claude?.models ?? []).map(
      ({ id, name }) => new Option(id === DEFAULT_SUBTASK_MODEL ? `${name} — recommended (cheapest)` : name, id),
    ),
  ];
  const chosen = subtaskModel();
  // A choice that is no longer offered still counts, so the closed list goes on showing it.
  if (!options.some(({ value }) => value === chosen)) {
    options.push(create('option', { value: chosen, hidden: true, disabled: true }, modelName(chosen)));
  }
  modelChoice().replaceChildren(...options);
  modelChoice().value = chosen;
}

function syncSubtaskAllBtn(): void {
  const button = $('subtaskAll');
  button.textContent = t(areAllOn() ? 'subtaskNone' : 'subtaskAll');
  button.dataset.all = areAllOn() ? '1' : '0';
}

function rowOf({ id, title, description }: (typeof SUBTASK_DEFS)[number]): HTMLElement {
  const row = create(
    'button',
    { type: 'button', className: 'subtask-row', role: 'checkbox' },
    create('span', { className: 'check-mark', ariaHidden: 'true' }),
    create('span', { className: 'subtask-title' }, title),
    create('span', { className: 'subtask-description' }, description),
  );
  row.addEventListener('click', () => turn([id], !isSubtaskOn(id)));
  return row;
}

/** Draws the list. The rows are made once, so that the one which is switched keeps the focus. */
function renderSubtaskList(): void {
  const list = $('subtaskList');
  for (const [place, job] of SUBTASK_DEFS.entries()) {
    const row = list.children[place] ?? list.appendChild(rowOf(job));
    const on = isSubtaskOn(job.id);
    row.classList.toggle('on', on);
    row.ariaChecked = String(on);
    row.firstElementChild?.replaceChildren(on ? '✓' : '');
  }
  syncSubtaskAllBtn();
}

function turn(ids: SubtaskId[], on: boolean): void {
  switchSubtasks(ids, on);
  renderSubtaskList();
}

export function openSubtasksModal(): void {
  populateSubtaskModelSel();
  renderSubtaskList();
  $('lblSubtaskModel').textContent = t('subtaskModel');
  $('subtTitle').textContent = t('subtasks');
  openModal($('subtasksModal'), { focus: modelChoice(), onEscape: close });
}

export function startSubtasks(): void {
  loadSubtaskConfig();
  const everyJob = SUBTASK_DEFS.map(({ id }) => id);
  modelChoice().addEventListener('change', () => chooseSubtaskModel(modelChoice().value));
  $('subtaskAll').addEventListener('click', () => turn(everyJob, !areAllOn()));
  $('subtClose').addEventListener('click', close);
  onBackdropClick($('subtasksModal'), close);
}
