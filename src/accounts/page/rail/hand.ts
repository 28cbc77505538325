// What pointer and keys do with the cards of the houses.
import { writeStored } from '../../../base/storage.ts';
import { $ } from '../../../ui/page/index.ts';
import type { PickHouse } from '../../catalog/choice.ts';
import { railOrderLoad } from '../../catalog/signed-in.ts';
import { chatgptLogin, claudeConnect } from '../connect.ts';
import { grokConnect } from '../grok/dialog.ts';
import { MODEL_CATALOG } from '../models/index.ts';
import { drawRail } from './draw.ts';
import { hasJustClosed, openHouseList } from './house-list.ts';
import { orderAfterDrop } from './order.ts';
import { outside } from './outside.ts';
import { activeHouse, toggleFold } from './state.ts';

const HOUSE = 'text/zuv-house';
/** The click that a drop makes comes within this time. */
const DROP_CLICK = 350;

const SIGN_IN: Record<PickHouse, () => void> = {
  claude: () => void claudeConnect(),
  openai: () => void chatgptLogin(),
  grok: grokConnect,
};

let _railDragT = Number.NEGATIVE_INFINITY;
let hasJustFolded = false;

const stampDrag = () => {
  _railDragT = outside.clock.monotonic();
};

const isDropClick = () => outside.clock.monotonic() - _railDragT < DROP_CLICK;

const around = ({ target }: Event, selector: string) =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null;

const houseAround = (event: Event) => {
  const card = around(event, '.rail-house');
  return card && { card, house: card.dataset.house as PickHouse };
};

function onClick(event: MouseEvent): void {
  const found = houseAround(event);
  if (!found) return;
  // The second half of a double click is for the card as the first one found it.
  if (event.detail > 1 && hasJustFolded) return;
  hasJustFolded = false;
  const { card, house } = found;
  const pick = around(event, '.rail-pick');
  const folds = card.matches('.folded') || around(event, '.rail-head');
  if (pick) {
    // The click would close the menu again at the document.
    event.stopPropagation();
    if (!hasJustClosed(card, event)) openHouseList(house, card, pick);
  } else if (around(event, '.rail-sign-in')) SIGN_IN[house]();
  else if (around(event, '.rail-fold') || (folds && !isDropClick())) fold(house);
}

function fold(house: PickHouse): void {
  hasJustFolded = true;
  toggleFold(house);
  drawRail();
}

function clearHints(): void {
  for (const card of $('railHouses').querySelectorAll('.drop-here')) card.classList.remove('drop-here');
}

function onDragOver(event: DragEvent): void {
  const found = houseAround(event);
  if (!found || !event.dataTransfer?.types.includes(HOUSE)) return;
  event.preventDefault();
  if (found.card.matches('.drop-here')) return;
  clearHints();
  found.card.classList.add('drop-here');
}

function onDrop(event: DragEvent): void {
  const found = houseAround(event);
  const order = railOrderLoad(MODEL_CATALOG, outside.storage);
  const dropped = order.find((id) => id === event.dataTransfer?.getData(HOUSE));
  clearHints();
  if (!found || !dropped || dropped === found.house) return;
  event.preventDefault();
  stampDrag();
  const { top, height } = found.card.getBoundingClientRect();
  const half = event.clientY > top + height / 2 ? 'lower' : 'upper';
  const next = orderAfterDrop(order, dropped, found.house, found.house === activeHouse() ? 'active' : half);
  writeStored(outside.storage, 'railOrder', JSON.stringify(next));
  drawRail();
}

export function followHand(): void {
  const houses = $('railHouses');
  houses.addEventListener('click', onClick);
  houses.addEventListener('dragstart', (event) => {
    const house = houseAround(event)?.house;
    if (!house || !event.dataTransfer) return;
    event.dataTransfer.setData(HOUSE, house);
    event.dataTransfer.effectAllowed = 'move';
    stampDrag();
  });
  houses.addEventListener('dragover', onDragOver);
  houses.addEventListener('dragleave', (event) => {
    if (!houses.contains(event.relatedTarget as Node | null)) clearHints();
  });
  houses.addEventListener('drop', onDrop);
  houses.addEventListener('dragend', () => {
    stampDrag();
    clearHints();
  });
}
