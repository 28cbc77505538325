/*
 * Turns a card into a list of plain chip records and brings a row of elements into line with such
 * a list. The records are built from the card, the current pass and the run mark, without touching
 * the page. Painting then compares the new list with the former one position by position. The
 * caller therefore has to keep the list it painted last and hand it back, or the row and the
 * comparison drift apart.
 */
import { entryOf, houseListing } from '../../../accounts/catalog/catalog.ts';
import { MODEL_CATALOG } from '../../../accounts/page/index.ts';
import { textOf } from '../../../base/json.ts';
import { APP_NAME } from '../../../base/product.ts';
import { _trimWords } from '../../../base/prose.ts';
import { create } from '../../../ui/page/index.ts';
import { priorityLabel } from '../../live/priorities.ts';
import type { KanbanCard } from '../../records.ts';
import type { Pass } from './pass.ts';
import { PILL_TEXTS } from './pill-state.ts';
import type { RunMark } from './run.ts';
import { agentLabel, chipLabel } from './texts.ts';

/**
 * Repaints compare these records field by field in `sameChip`, so a field added here has to be
 * compared there too, or its changes stay undrawn.
 */
export interface Chip {
  text: string;
  className: string;
  title: string;
  /** The agent's chat, which only its pill has. Empty for an agent without one. */
  convId?: string;
}

const REASON_WORDS = 12;

const chip = (text: string, kind = '', title = ''): Chip => ({
  text,
  className: kind ? `kb-chip ${kind}` : 'kb-chip',
  title,
});

/** How a pill tells what its agent does. */
export function pillFace(convId: string, pass: Pass): Pick<Chip, 'className' | 'title'> {
  // Both class and tooltip come from this one state. `openAgent` later reads the `st-` class back
  // from the element.
  const state = pass.pillState(convId);
  return { className: `kb-chip kb-agent-pill st-${state}`, title: `${PILL_TEXTS[state]} · clic para abrir el agente` };
}

/**
 * A missing chat id becomes an empty string, not undefined, so an agent with only a title still
 * gets a button.
 */
const pillOf = ({ agentTitle, agentConvId: convId = '' }: KanbanCard, pass: Pass): Chip => ({
  text: agentLabel(agentTitle),
  ...pillFace(convId, pass),
  convId,
});

function modelLabel(id: string): string {
  const house = houseListing(MODEL_CATALOG, id);
  return (house && entryOf(house, id)?.name) || id;
}

export function chipsOf(card: KanbanCard, pass: Pass, mark: RunMark | null): Chip[] {
  const chips: Chip[] = [];
  const workspace = pass.workspaceOf(card).name;
  if (workspace) chips.push(chip(workspace));
  if (card.agentTitle) chips.push(pillOf(card, pass));
  if (card.priority && card.priority !== 'none') chips.push(chip(priorityLabel(card.priority)));
  if (card.model) chips.push(chip(modelLabel(card.model), 'kb-model-chip'));
  if (card.createdBy === 'zuv') chips.push(chip(APP_NAME, 'zuv'));
  // The reason shows in the review column, or elsewhere if the card is flagged and the pass finds
  // it in review. The chip is cut by word count, while the tooltip keeps the whole reason.
  const reason = textOf(card.revisarMotivo);
  if (reason && (card.column === 'review' || (card.paraRevisarAqui && pass.isInReview(card)))) {
    chips.push(chip(`Revisar: ${_trimWords(reason, REASON_WORDS)}`, 'kb-revisar', reason));
  }
  if (mark?.isStuck) chips.push(chip(mark.title, 'kb-revisar', mark.title));
  return chips;
}

/**
 * With no former chip the first comparison already fails, as undefined is never equal to a string.
 * That is why the later ones can read `one` without a check.
 */
const sameChip = (one: Chip | undefined, other: Chip) =>
  one?.text === other.text &&
  one.className === other.className &&
  one.title === other.title &&
  one.convId === other.convId;

function chipElement({ text, className, title, convId }: Chip): HTMLElement {
  if (convId === undefined) return create('span', { className, title }, ...chipLabel(text));
  const pill = create('button', { type: 'button', className, title, tabIndex: -1 }, ...chipLabel(text));
  pill.dataset.conv = convId;
  return pill;
}

/** `before`: what the row shows. Only the chips that differ are touched, so that a pill keeps its focus. */
export function paintChips(row: HTMLElement, chips: readonly Chip[], before: readonly Chip[]): void {
  chips.forEach((wanted, at) => {
    const former = before[at];
    if (sameChip(former, wanted)) return;
    const shown = row.children[at] as HTMLElement | undefined;
    if (!shown) {
      row.append(chipElement(wanted));
    } else if (wanted.convId !== undefined && former?.convId === wanted.convId) {
      // The same agent's pill keeps its element and only gets a new class and tooltip.
      Object.assign(shown, { className: wanted.className, title: wanted.title });
      // `textContent` joins the drawn sign and the rest again, so it can be compared with the
      // whole label.
      if (shown.textContent !== wanted.text) shown.replaceChildren(...chipLabel(wanted.text));
    } else {
      shown.replaceWith(chipElement(wanted));
    }
  });
  // Going from four chips to two runs this for 2 and 3, which removes the last two elements.
  for (let extra = chips.length; extra < before.length; extra++) row.lastElementChild?.remove();
}
