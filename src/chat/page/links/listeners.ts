import { attemptAsync } from '../../../base/answer.ts';
import { kbCtxMenu } from '../../../ui/page/index.ts';
import { isWebAddress, REVEAL_LABEL } from '../../markdown/index.ts';
import { outside } from '../outside.ts';
import { copyCodeOnClick } from './code-copy.ts';
import {
  addressAround,
  isFileAddress,
  localLinkBase,
  openLocalLink,
  pathAttributeOf,
  revealLocalLink,
  rutaDeEnlace,
} from './local-links.ts';

/** Links also stand in modals, and the menu must lie over them. */
const MENU_LAYER = '100060';

function followLink(target: Element, event: MouseEvent): void {
  const icon = target.closest('.file-reveal');
  const address = addressAround(target);
  if (icon) {
    event.preventDefault();
    const path = pathAttributeOf(icon);
    if (path) revealLocalLink(path, localLinkBase(icon));
  } else if (target.closest('.file-link') || isFileAddress(address)) {
    event.preventDefault();
    const path = rutaDeEnlace(target);
    if (path) void openLocalLink(target, path);
  } else if (isWebAddress(address)) {
    event.preventDefault();
    void attemptAsync(() => outside.api.openExternal(address));
  }
}

function offerFileMenu(target: Element, event: Event, x: number, y: number): void {
  if (target.closest('.file-reveal') || outside.updates.holdsInput()) return;
  const path = rutaDeEnlace(target);
  if (!path) return;
  event.stopPropagation();
  event.preventDefault();
  // The chat may be drawn again while the menu is open, and the link then belongs to no panel.
  const base = localLinkBase(target);
  const menu = kbCtxMenu(x, y, [
    { label: 'Abrir archivo', fn: () => void openLocalLink(target, path, base) },
    { label: REVEAL_LABEL, fn: () => revealLocalLink(path, base) },
  ]);
  menu.style.zIndex = MENU_LAYER;
}

function offerFileMenuByKey(target: Element, event: KeyboardEvent): void {
  if (event.key !== 'ContextMenu' && !(event.key === 'F10' && event.shiftKey)) return;
  const { left, bottom } = target.getBoundingClientRect();
  offerFileMenu(target, event, left, bottom);
}

/** Has the folder icon answer to keys, as anchors and buttons do by themselves. */
function pressIcon(target: Element, event: KeyboardEvent): void {
  if ((event.key !== 'Enter' && event.key !== ' ') || event.isComposing) return;
  if (!(target instanceof HTMLElement && target.matches('.file-reveal'))) return;
  event.preventDefault();
  if (!event.repeat) target.click();
}

function listen<Type extends keyof DocumentEventMap>(
  type: Type,
  handle: (target: Element, event: DocumentEventMap[Type]) => void,
  options?: AddEventListenerOptions,
): void {
  document.addEventListener(type, (event) => event.target instanceof Element && handle(event.target, event), options);
}

export function startLinks(): void {
  listen('click', followLink);
  listen('click', copyCodeOnClick);
  listen('keydown', pressIcon);
  // Ahead of the menu of whatever holds the link.
  listen('contextmenu', (target, event) => offerFileMenu(target, event, event.clientX, event.clientY), {
    capture: true,
  });
  listen('keydown', offerFileMenuByKey, { capture: true });
}
