import { create, fromTemplate } from '../../../ui/page/index.ts';
import type { PickHouse } from '../../catalog/choice.ts';
import { availableHouses } from '../../catalog/signed-in.ts';
import { appModel, MODEL_CATALOG, modelName, modelState } from '../models/index.ts';
import { outside } from './outside.ts';
import { activeHouse, houseLabel, isUnfolded, pointedModel, railState } from './state.ts';
import {
  levelOf,
  PAID_BY_KEY,
  percentText,
  railMiniLine,
  resetText,
  type UsageWindow,
  usageWindows,
} from './usage-texts.ts';

const part = (element: HTMLElement, name: string) => element.querySelector(`.rail-${name}`) as HTMLElement;

function signInLabel(house: PickHouse): string {
  if (house === 'claude') return 'Iniciar sesión con Claude';
  if (house === 'openai') return 'Iniciar sesión con ChatGPT';
  return modelState.zuvAuth.grok?.installed ? 'Conectar Grok' : 'Instalar Grok';
}

const signInButton = (house: PickHouse) =>
  create('button', { type: 'button', className: 'btn rail-sign-in' }, signInLabel(house));

/** Whether a key in the user's environment pays for the house, and no subscription. */
const isPaidByKey = (house: PickHouse) => house === 'claude' && modelState.zuvAuth.claude?.paidByKey === true;

function needsSignIn(house: PickHouse): boolean {
  if (house === 'claude' && modelState.zuvAuth.claude?.refused) return true;
  return !availableHouses(MODEL_CATALOG, modelState.zuvAuth).includes(MODEL_CATALOG[house]);
}

function windowElement({ label, pct, reset }: UsageWindow): HTMLElement {
  const element = fromTemplate('railWindow');
  const [name, percent] = part(element, 'window-head').children;
  name?.append(label);
  percent?.append(percentText(pct));
  const bar = part(element, 'bar');
  bar.classList.add(levelOf(pct));
  (bar.firstElementChild as HTMLElement).style.width = `${Math.min(100, Math.max(0, pct ?? 0))}%`;
  part(element, 'note').textContent = reset && resetText(reset, outside.clock.now());
  return element;
}

function openBody(house: PickHouse, shownModel: string): HTMLElement {
  const body = fromTemplate('railOpenHouse');
  part(body, 'pick-name').textContent = shownModel;
  const windows = usageWindows(house, railState.usage);
  const usage = part(body, 'usage');
  usage.classList.toggle('burning', house === 'claude' && railState.usage?.burn === true);
  if (isPaidByKey(house)) usage.append(create('p', { className: 'rail-note' }, PAID_BY_KEY), signInButton(house));
  else if (typeof windows === 'string') usage.append(create('p', { className: 'rail-note' }, windows));
  else usage.append(...windows.map(windowElement));
  return body;
}

/** Makes the house's card as everything is now. It has no listeners, so an equal one that is on screen can stay. */
export function houseCard(house: PickHouse): HTMLElement {
  const card = fromTemplate('railHouse');
  card.dataset.house = house;
  if (needsSignIn(house)) {
    card.classList.add('signed-out');
    card.replaceChildren(signInButton(house));
    return card;
  }
  const isActive = house === activeHouse();
  const unfolded = isUnfolded(house);
  card.classList.toggle('active', isActive);
  card.classList.toggle('folded', !unfolded);
  part(card, 'label').textContent = houseLabel(house);
  part(card, 'label').draggable = !isActive;
  const title = unfolded ? 'Plegar' : 'Desplegar';
  const fold = part(card, 'fold') as HTMLButtonElement;
  Object.assign(fold, { title, ariaLabel: title, ariaExpanded: String(unfolded) });
  fold.textContent = unfolded ? '▾' : '▸';
  const shownModel = modelName(pointedModel(house) ?? appModel());
  if (unfolded) card.append(openBody(house, shownModel));
  else {
    const line = isPaidByKey(house) ? PAID_BY_KEY : railMiniLine(house, shownModel, railState.usage);
    card.append(create('p', { className: 'rail-note' }, line));
  }
  return card;
}
