import { $, fillPlaceholder, setShown, t } from '../../../ui/page/index.ts';
import { railOrderLoad } from '../../catalog/signed-in.ts';
import { appModel, MODEL_CATALOG, modelName } from '../models/index.ts';
import { isServiceInUse } from '../models/state.ts';
import { houseCard } from './house-card.ts';
import { shownHouses } from './order.ts';
import { outside } from './outside.ts';
import { drawService } from './service.ts';
import { activeHouse, houseLabel, railState } from './state.ts';
import { savedPercent } from './usage-texts.ts';

const controlsOf = (card: Element) => [...card.querySelectorAll('button')];

/** The card that is on screen stays if it reads the same. Otherwise its focus goes to the same control of the new one. */
function replaceCards(place: HTMLElement, cards: HTMLElement[]): void {
  const old = new Map([...place.children].map((card) => [(card as HTMLElement).dataset.house, card]));
  const next = cards.map((card) => {
    const before = old.get(card.dataset.house);
    return before?.isEqualNode(card) ? before : card;
  });
  if (next.length === old.size && next.every((card, at) => card === place.children[at])) return;
  const focused = document.activeElement;
  const holder = cards.find(({ dataset }) => old.get(dataset.house)?.contains(focused));
  const control = holder && controlsOf(old.get(holder.dataset.house) as Element).indexOf(focused as HTMLButtonElement);
  place.replaceChildren(...next);
  if (holder) controlsOf(next[cards.indexOf(holder)] as Element)[control ?? 0]?.focus({ preventScroll: true });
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

/** From what is known: it asks nobody, so a press shows at once. */
export function drawRail(): void {
  drawService();
  drawMain();
  const houses = isServiceInUse() ? [] : shownHouses(railOrderLoad(MODEL_CATALOG, outside.storage), activeHouse());
  replaceCards($('railHouses'), houses.map(houseCard));
  setShown($('railReset'), houses.length > 0);
}
