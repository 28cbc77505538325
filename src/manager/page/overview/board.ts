// The overview: a card for each workspace, a row for each of its agents.
import { MINUTE } from '../../../base/durations.ts';
import { viewInFront } from '../../../conversations/page/index.ts';
import { $, arrange, isShown, setText } from '../../../ui/page/index.ts';
import { workspaceState } from '../../../workspaces/page/index.ts';
import { loopAgentCard } from '../../overview/loop-agent.ts';
import { countLine, inPlace, overviewOf, restingNote } from '../../overview/overview.ts';
import { paced } from '../../overview/pace.ts';
import { outside } from '../outside.ts';
import { MANAGER } from '../view-name.ts';
import { type CardElement, newCard, paintCard } from './card.ts';
import { loopAgentFacts, overviewFacts } from './facts.ts';
import { followHand, msOfAim } from './hand.ts';
import { keepTabStop } from './tab-stop.ts';

const EACH = 320;
/** Without it a workspace in which nothing happens any more would stay. */
const AT_REST = 30 * MINUTE;

let shown = new Map<string, CardElement>();

/**
 * Brings the overview up to date. What has not changed is not touched, so a press, a focus and an open menu outlive it.
 */
export function renderZuvBoard(): void {
  const now = outside.clock.now();
  const { spaces, isQueued } = overviewFacts();
  const overview = overviewOf(spaces, now, isQueued);

  const aim = msOfAim();
  const due = [loopAgentCard(loopAgentFacts(), now) ?? [], overview.cards].flat();
  const cards = aim > 0 ? inPlace(due, [...shown.keys()]) : due;
  if (cards.some(({ id }, at) => id !== due[at]?.id)) outside.clock.after(aim, scheduleRenderZuvBoard);

  const next = new Map(cards.map((card) => [card.id, shown.get(card.id) ?? newCard(card.id)]));
  for (const [id, { element }] of shown) if (!next.has(id)) element.remove();
  shown = next;
  for (const card of cards) paintCard(next.get(card.id) as CardElement, card, now);
  arrange(
    $('zuvCards'),
    [...next.values()].map(({ element }) => element),
  );
  keepTabStop($('zuvCards'));
  setText($('zuvResting'), restingNote(overview.resting));
  setText($('zuvBoardCount'), countLine(workspaceState.WORKSPACES.length, overview));
}

const isSeen = () => viewInFront()?.name === MANAGER && isShown($('zuvOverview'));

/** Brings it up to date soon, if it is seen by then. Whatever comes to the front is painted then. */
export const scheduleRenderZuvBoard = paced(outside, EACH, () => isSeen() && renderZuvBoard());

export function startOverview(): void {
  followHand($('zuvCards'));
  outside.api.onDashChanged(scheduleRenderZuvBoard);
  outside.clock.every(AT_REST, scheduleRenderZuvBoard);
  // The user may have changed folders elsewhere.
  window.addEventListener('focus', () => isSeen() && renderZuvBoard());
}
