// The cards of rules and prompts. A repaint keeps the element of what is still there, and with it focus and menu.
import { create, kbCtxMenu, type MenuItem } from '../../../ui/page/index.ts';

export interface Card {
  /** What the card is known by, the same at each repaint. */
  key: unknown;
  glyph: string;
  /** The address of a picture in place of the glyph. */
  picture?: string;
  title: string;
  badges?: string[];
  desc: string;
  hint: string;
  open(): void;
  /** The switch, for a card that can be switched off. */
  toggle?: { isOn: boolean; label: string; flip(): void };
  menu?(): MenuItem[];
}

const CARD = '.word-card';
const SWITCH = '[role="switch"]';

const shown = new WeakMap<Element, Card>();

/**
 * A button with these properties. One that is there stays: it may have the focus, or get it back when a dialog closes.
 */
function buttonOf(there: Element | undefined, properties: Partial<HTMLElement>, ...children: Node[]): Element {
  const button = Object.assign(there ?? create('button', { type: 'button' }), properties);
  button.replaceChildren(...children);
  return button;
}

function buttonsOf([open, flip]: Iterable<Element>, card: Card): Element[] {
  const { glyph, picture, title, badges = [], desc, hint, toggle } = card;
  const icon = create('span', { className: 'word-icon', ariaHidden: 'true' }, glyph);
  if (picture)
    icon.replaceChildren(create('img', { src: picture, alt: '', onerror: () => icon.replaceChildren(glyph) }));
  const words = buttonOf(
    open,
    { className: 'word-open', title: hint },
    icon,
    create('span', { className: 'word-title' }, title),
    ...badges.map((badge) => create('span', { className: 'word-badge' }, badge)),
    create('span', { className: 'word-desc' }, desc),
  );
  if (!toggle) return [words];
  const { isOn, label } = toggle;
  const look = { className: 'switch', role: 'switch', ariaChecked: String(isOn), ariaLabel: title, title: label };
  return [words, buttonOf(flip, look)];
}

const looks = ({ open, menu, key, ...visible }: Card) => JSON.stringify(visible);

function fill(element: Element, card: Card): void {
  const before = shown.get(element);
  shown.set(element, card);
  if (before && looks(before) === looks(card)) return;
  element.classList.toggle('is-off', card.toggle?.isOn === false);
  element.append(...buttonsOf(element.children, card).filter(({ parentElement }) => !parentElement));
}

const opener = (card: Element | undefined) => card?.querySelector<HTMLElement>('.word-open');

/** Leaves Tab one stop in each list, at the card that had the focus last. Arrows go on. */
function moveTabStop(list: Element, stop: Element | null | undefined): void {
  const cards = [...list.querySelectorAll(CARD)];
  const current = cards.find((card) => card === stop) ?? cards[0];
  for (const card of cards) {
    for (const button of card.querySelectorAll('button')) button.tabIndex = card === current ? 0 : -1;
  }
}

export function paintCards(list: HTMLElement, cards: readonly Card[], nothing: string): void {
  const before = [...list.children];
  const known = new Map(before.map((element) => [shown.get(element)?.key, element]));
  const elements = cards.map((card) => {
    const element = known.get(card.key) ?? create('article', { className: 'word-card card opens' });
    fill(element, card);
    return element;
  });
  const next = elements.length > 0 ? elements : [create('p', { className: 'word-none' }, nothing)];
  const focused = document.activeElement;
  if (next.length !== before.length || next.some((element, at) => element !== before[at])) {
    const place = before.findIndex((element) => element.contains(focused));
    list.replaceChildren(...next);
    // The neighbour of a card that has gone takes over.
    const heir = focused?.isConnected ? focused : opener(next[Math.min(place, next.length - 1)]);
    if (place >= 0 && heir instanceof HTMLElement) heir.focus({ preventScroll: true });
  }
  moveTabStop(list, document.activeElement?.closest(CARD));
}

const centre = (element: Element) => {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: left + width / 2, y: top + height / 2 };
};

/** How far a card lies in the key's direction; the next row or column comes before everything behind it. */
function distance(key: string, from: Element, to: Element): number {
  const [a, b] = [centre(from), centre(to)];
  const [right, down] = [b.x - a.x, b.y - a.y];
  const ways: Record<string, [ahead: number, aside: number]> = {
    ArrowRight: [right, down],
    ArrowLeft: [-right, down],
    ArrowDown: [down, right],
    ArrowUp: [-down, right],
  };
  const [ahead, aside] = ways[key] ?? [0, 0];
  // Cards of one row may differ in height.
  return ahead > 8 ? ahead * 10 + Math.abs(aside) : Number.POSITIVE_INFINITY;
}

function walk(event: KeyboardEvent, section: Element, card: Element): void {
  if (!event.key.startsWith('Arrow')) return;
  event.preventDefault();
  const others = [...section.querySelectorAll(CARD)].map((other) => ({ other, far: distance(event.key, card, other) }));
  const nearest = others.filter(({ far }) => far < Number.POSITIVE_INFINITY).sort((one, two) => one.far - two.far)[0];
  opener(nearest?.other)?.focus();
}

/** Follows clicks, menus and keys of all the cards in a section. */
export function startCards(section: HTMLElement): void {
  const cardAt = ({ target }: Event) => {
    const element = target instanceof Element ? target.closest<HTMLElement>(CARD) : null;
    const card = element && shown.get(element);
    return card && { element, card };
  };

  function offerMenu(event: Event, x: number, y: number): void {
    const found = cardAt(event);
    const items = found?.card.menu?.();
    if (!items) return;
    event.preventDefault();
    event.stopPropagation();
    kbCtxMenu(x, y, items, { about: found?.element });
  }

  section.addEventListener('click', (event) => {
    const card = cardAt(event)?.card;
    if (event.target instanceof Element && event.target.closest(SWITCH)) card?.toggle?.flip();
    else card?.open();
  });
  section.addEventListener('contextmenu', (event) => offerMenu(event, event.x, event.y));
  section.addEventListener('focusin', (event) => {
    const element = cardAt(event)?.element;
    if (element?.parentElement) moveTabStop(element.parentElement, element);
  });
  section.addEventListener('keydown', (event) => {
    const element = cardAt(event)?.element;
    if (!element) return;
    const { left, bottom } = element.getBoundingClientRect();
    if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) offerMenu(event, left + 16, bottom);
    else walk(event, section, element);
  });
}
