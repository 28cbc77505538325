// The loops on screen, each in its card, and among them the open form. What stays on screen is changed in place.
import { $, arrange, setShown } from '../../../ui/page/index.ts';
import type { Loop } from '../../records.ts';
import { outside } from '../outside.ts';
import { newCard, paintAge, paintCard } from './card.ts';
import { putFormAside } from './form/close.ts';
import { formState } from './form/state.ts';
import { part } from './parts.ts';

let cards = new Map<Loop, HTMLElement>();

/** The card at which Tab stops, only once in the list: the one that last had the focus. Arrows go on. */
let stop: HTMLElement | undefined;

export const titles = () => [...cards.values()].map((card) => part(card, '.loop-title'));

export const loopAt = (target: EventTarget | null): [Loop, HTMLElement] | undefined =>
  [...cards].find(([, card]) => target instanceof Node && card.contains(target));

function setReachable(card: HTMLElement, reachable: boolean): HTMLElement {
  for (const control of card.querySelectorAll<HTMLElement>('header :is(button, input)')) {
    control.tabIndex = reachable ? 0 : -1;
  }
  return card;
}

export function moveTabStop(card: HTMLElement | undefined): void {
  if (!card || card === stop) return;
  if (stop) setReachable(stop, false);
  stop = setReachable(card, true);
}

export function renderLoopsList(): void {
  const { LOOPS } = outside.loops.list;
  if (formState.open?.loop && !LOOPS.includes(formState.open.loop)) putFormAside();
  const form = formState.open;
  const next = new Map(LOOPS.map((loop) => [loop, cards.get(loop) ?? setReachable(newCard(), false)]));
  for (const [loop, card] of cards) if (!next.has(loop)) card.remove();
  cards = next;
  const elements = form && !form.loop ? [form.element] : [];
  for (const [loop, card] of cards) {
    const isEdited = form?.loop === loop;
    paintCard(card, loop);
    setShown(card, !isEdited);
    elements.push(...(isEdited ? [form.element] : []), card);
  }
  arrange($('zuvLoopsList'), elements);
  setShown($('zuvLoopsEmpty'), cards.size === 0);
  if (!stop?.isConnected) moveTabStop([...cards.values()][0]);
}

/** Gives a focus that has gone with a card or with the form to the loop's card. */
export function focusLoop(loop: Loop | undefined): void {
  renderLoopsList();
  const card = loop && cards.get(loop);
  if (document.activeElement === document.body) (card ? part(card, '.loop-title') : $('zuvLoopNew')).focus();
}

/** Draws anew how long ago things were. */
export function renderAges(): void {
  if ($('zuvLoops').checkVisibility()) for (const [loop, card] of cards) paintAge(card, loop);
}
