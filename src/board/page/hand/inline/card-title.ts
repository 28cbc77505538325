// A new card gets its title, and its agent if it is to have one, right on the board.
import { convOf } from '../../../../conversations/page/index.ts';
import { create, hide, t } from '../../../../ui/page/index.ts';
import { kb, kbCardAnywhere } from '../../../live/general.ts';
import { typedTitle } from '../../../operations/title.ts';
import type { KanbanCard } from '../../../records.ts';
import { agentFields } from '../../editor/agents.ts';
import { outside, session } from '../../outside.ts';
import { cardElements } from '../../view/shown.ts';
import { type AgentField, agentField, drawAgents, firstAgent } from './agent-list.ts';
import { endInlineEdit, openTitle } from './open.ts';

const AGENT_TITLE_MAX = 80;

/** Gives the card its agent. False when there is no such chat any more. */
function giveAgent(card: KanbanCard, convId: string): boolean {
  if (!convOf(convId)) return false;
  Object.assign(card, agentFields(convId, card), { updatedAt: outside.clock.now() });
  return true;
}

function titleField(value: string): HTMLTextAreaElement {
  const label = t('kbCardTitlePh');
  return create('textarea', { className: 'kb-inline-title', rows: 1, value, placeholder: label, ariaLabel: label });
}

export function startInlineTitle(cardId: string): void {
  endInlineEdit();
  const home = cardElements().get(cardId);
  const title = home?.querySelector('.kb-card-title');
  const cardNow = () => kbCardAnywhere(session.live.KB, cardId);
  const card = cardNow();
  if (!home || !title || !card) return;
  const field = titleField(card.title);
  const agent = agentField(card.agentTitle);
  /** Whether the field for the agent holds the name of one that was chosen. */
  let isAgent = card.agentTitle !== '';

  /** Ends the typing. The keyboard goes on from the card. */
  function end(): void {
    endInlineEdit();
    cardElements().get(cardId)?.focus({ preventScroll: true });
  }

  function pick(convId: string): void {
    const record = cardNow();
    if (record && giveAgent(record, convId)) {
      if (!field.value.trim()) field.value = record.agentTitle.slice(0, AGENT_TITLE_MAX);
      agent.field.value = record.agentTitle;
      isAgent = true;
      session.saveKanban();
    }
    end();
  }

  openTitle({
    home,
    title,
    fields: [field, agent.block],
    text: () => typedTitle(field.value, agent.field.value, isAgent),
    keep(text) {
      const record = cardNow();
      if (record && record.title !== text) Object.assign(record, { title: text, updatedAt: outside.clock.now() });
    },
    isOnBoard: () => Object.hasOwn(kb(session.live.KB).cards, cardId),
  });
  agent.field.addEventListener('input', () => {
    isAgent = false;
  });
  followFields({ field, agent, end, pick });
  agent.field.focus();
}

interface Fields {
  field: HTMLTextAreaElement;
  agent: AgentField;
  end(): void;
  pick(convId: string): void;
}

function followFields({ field, agent, end, pick }: Fields): void {
  function toTitle(): void {
    hide(agent.list);
    field.focus();
    field.setSelectionRange(field.value.length, field.value.length);
  }

  function keyAction({ key, shiftKey, target }: KeyboardEvent): (() => void) | undefined {
    if (key === 'Escape') return end;
    if (key === 'Enter') {
      const convId = target === agent.field ? firstAgent(agent) : undefined;
      return convId === undefined ? end : () => pick(convId);
    }
    return key === 'Tab' && !shiftKey && target === agent.field ? toTitle : undefined;
  }

  for (const part of [field, agent.block]) {
    part.addEventListener('keydown', (event) => {
      const action = event.isComposing ? undefined : keyAction(event);
      if (!action) return;
      event.preventDefault();
      event.stopPropagation();
      action();
    });
  }
  for (const type of ['focus', 'input']) agent.field.addEventListener(type, () => drawAgents(agent));
  agent.list.addEventListener('mousedown', (event) => {
    // The focus stays in the field.
    event.preventDefault();
    const row = event.target instanceof Element && event.target.closest<HTMLElement>('.kb-agent-item');
    if (row && event.button === 0) pick(row.dataset.id ?? '');
  });
}
