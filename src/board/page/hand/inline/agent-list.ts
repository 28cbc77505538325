import { create, setShown, t } from '../../../../ui/page/index.ts';
import { agentChoice, kbAgentsByRecency } from '../../editor/agents.ts';
import { choiceRow } from '../../editor/picker.ts';

const MOST_LISTED = 40;

export interface AgentField {
  block: HTMLElement;
  field: HTMLInputElement;
  list: HTMLElement;
}

export function agentField(value: string): AgentField {
  const label = t('kbAgentOpt');
  const field = create('input', {
    type: 'text',
    className: 'field kb-inline-agent',
    value,
    placeholder: label,
    ariaLabel: label,
    autocomplete: 'off',
    spellcheck: false,
  });
  const list = create('div', {
    className: 'popup kb-results kb-inline-agent-res hidden',
    role: 'listbox',
    ariaLabel: label,
  });
  return { block: create('div', { className: 'kb-pick kb-inline-agent-wrap' }, field, list), field, list };
}

function rowsFor(search: string): HTMLElement[] {
  const rows: HTMLElement[] = [];
  for (const chat of kbAgentsByRecency()) {
    const choice = agentChoice(chat);
    if (![choice.title, choice.ws].some((text) => text?.toLowerCase().includes(search))) continue;
    rows.push(choiceRow(choice));
    if (rows.length === MOST_LISTED) break;
  }
  return rows;
}

export function drawAgents({ field, list }: AgentField): void {
  const rows = rowsFor(field.value.trim().toLowerCase());
  if (rows.length === 0) rows.push(create('div', { className: 'empty' }, t('noResults')));
  list.replaceChildren(...rows);
  setShown(list, true);
}

/** The chat of the first row, while the list is there for what was typed. */
export function firstAgent({ field, list }: AgentField): string | undefined {
  const isListed = field.value.trim() !== '' && !list.classList.contains('hidden');
  return isListed ? list.querySelector<HTMLElement>('[data-id]')?.dataset.id : undefined;
}
