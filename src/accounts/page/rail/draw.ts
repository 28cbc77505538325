import { $, arrange, fillPlaceholder, setShown, t } from '../../../ui/page/index.ts';
import { railOrderLoad } from '../../catalog/signed-in.ts';
import { appModel, MODEL_CATALOG, modelName } from '../models/index.ts';
import { isServiceInUse } from '../models/state.ts';
import { houseCard } from './house-card.ts';
import { shownHouses } from './order.ts';
import { outside } from './outside.ts';
import { drawService } from './service.ts';
import { activeHouse, houseLabel, railState } from './state.ts';
import { savedPercent } from './usage-texts.ts';

/** Makes the element read like `next`. What reads the same stays: a press, the focus or a menu may be on it. */
function rewrite(element: Element, next: Element): void {
  for (const name of element.getAttributeNames()) if (!next.hasAttribute(name)) element.removeAttribute(name);
  for (const { name, value } of next.attributes) element.setAttribute(name, value);
  const before = [...element.childNodes];
  const after = [...next.childNodes];
  for (const [at, child] of after.entries()) {
    const old = before[at];
    if (!old) element.append(child);
    else if (child instanceof Element && old.nodeName === child.nodeName) rewrite(old as Element, child);
    else if (!old.isEqualNode(child)) old.replaceWith(child);
  }
  for (const old of before.slice(after.length)) old.remove();
}

/** Shows these cards in place of those that stand there. One that stays is rewritten, and keeps its element. */
function placeCards(place: HTMLElement, cards: HTMLElement[]): void {
  const focused = document.activeElement;
  const holder = focused?.closest('.rail-house');
  const shown = new Map([...place.children].map((card) => [(card as HTMLElement).dataset.house, card]));
  const wanted = cards.map((card) => {
    const old = shown.get(card.dataset.house);
    if (!old) return card;
    if (old.matches('.has-menu')) card.classList.add('has-menu');
    rewrite(old, card);
    return old;
  });
  arrange(place, wanted);
  for (const card of [...place.children]) if (!wanted.includes(card)) card.remove();
  // The button of a sign-in is gone after it.
  if (!focused?.isConnected) holder?.querySelector('button')?.focus({ preventScroll: true });
}

function drawMain(): void {
  const saved = savedPercent(railState.usage);
  $('railSavings').textContent = saved ? fillPlaceholder(t('savedTokens'), 'pct', saved) : '';
  setShown($('railSavings'), Boolean(saved));
  const house = activeHouse();
  const [houseName, name] = $('railMain').children;
  if (houseName) houseName.textContent = house ? houseLabel(house) : '—';
  if (name) name.textContent = modelName(appModel());
}

/** Draws the rail from what is known: it asks nobody, so a press shows at once. */
export function drawRail(): void {
  drawService();
  drawMain();
  const houses = isServiceInUse() ? [] : shownHouses(railOrderLoad(MODEL_CATALOG, outside.storage), activeHouse());
  placeCards($('railHouses'), houses.map(houseCard));
  setShown($('railReset'), houses.length > 0);
}
