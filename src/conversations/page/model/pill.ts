// The pill names an agent's model. It floats over the first line of the text, which is indented past it;
// once the text scrolls it docks in a row of its own, so that no line slides under it.
import { modelDisplayName } from '../../../accounts/page/index.ts';
import { create, hide, isShown, show } from '../../../ui/page/index.ts';
import { allPanels } from '../panels/live-panels.ts';
import type { ChatPanel } from '../panels/panel.ts';

const CAPTION = 'Modelo: ';
const DOCKED = 'pill-docked';
const TEXT_GAP = 10;
const MAX_RETRIES = 10;

const observers = new WeakMap<HTMLTextAreaElement, ResizeObserver>();

function partsOf({ input }: ChatPanel): { row: Element; pill: HTMLElement } | undefined {
  const row = input.closest('.composer-inner');
  const pill = row?.querySelector<HTMLElement>('.model-pill');
  return row && pill ? { row, pill } : undefined;
}

/**
 * Has the pill show the panel's model, and offer others. `choose` opens the list of models at this place of the window.
 */
export function mountModelPill(panel: ChatPanel, choose: (panel: ChatPanel, x: number, y: number) => void): void {
  const pill = partsOf(panel)?.pill;
  if (!pill) return;
  pill.ariaHasPopup = 'menu';
  pill.addEventListener('click', (event) => {
    event.stopPropagation();
    const { left, top } = pill.getBoundingClientRect();
    choose(panel, left, top - 6);
  });
  for (const type of ['scroll', 'input']) panel.input.addEventListener(type, () => pillDockCheck(panel));
  updateModelPill(panel);
}

/** Shows the panel's model, after any change of it. */
export function updateModelPill(panel: ChatPanel): void {
  const pill = partsOf(panel)?.pill;
  if (!pill) return;
  if (!panel.model) {
    if (document.activeElement === pill) panel.input.focus({ preventScroll: true });
    hide(pill);
    dockModelPill(panel);
    return;
  }
  const name = modelDisplayName(panel.model);
  if (pill.textContent !== CAPTION + name) {
    pill.replaceChildren(create('span', { className: 'model-pill-caption' }, CAPTION), name);
  }
  pill.classList.add('custom');
  show(pill);
  placeNextFrame(panel);
  watchSizes(panel, pill);
}

/**
 * Places the pill again when its size or the composer's changes: a panel that was laid out while hidden gets its real
 * sizes only when it shows.
 */
function watchSizes(panel: ChatPanel, pill: HTMLElement): void {
  if (panel._disposed || observers.has(panel.input)) return;
  // Placing can change these very sizes, which an observer must not do in its own callback.
  const observer = new ResizeObserver(() => placeNextFrame(panel));
  observer.observe(pill);
  observer.observe(panel.input);
  observers.set(panel.input, observer);
}

/** Ends the pill's watch, for a panel that is discarded for good. */
export function unwatchModelPill(panel: ChatPanel): void {
  observers.get(panel.input)?.disconnect();
  observers.delete(panel.input);
}

function placeNextFrame(panel: ChatPanel): void {
  panel._pillReintento ??= requestAnimationFrame(() => {
    panel._pillReintento = undefined;
    dockModelPill(panel);
  });
}

/** Puts the pill where it belongs. Measures nothing while none is shown. */
export function dockModelPill(panel: ChatPanel): void {
  const parts = partsOf(panel);
  if (!parts) return;
  const { row, pill } = parts;
  if (!isShown(pill)) {
    row.classList.remove(DOCKED);
    panel.input.style.textIndent = '';
    return;
  }
  if (!panel.input.isConnected) return;
  // A text that shrank can leave the scroll at the top without any event.
  if (!row.classList.contains(DOCKED)) float(panel, pill);
  pillDockCheck(panel);
}

function pillDockCheck(panel: ChatPanel): void {
  const parts = partsOf(panel);
  if (!parts || !isShown(parts.pill)) return;
  const { row, pill } = parts;
  const docked = panel.input.scrollTop > 1;
  if (docked === row.classList.contains(DOCKED)) return;
  row.classList.toggle(DOCKED, docked);
  if (docked) {
    Object.assign(pill.style, { left: '', top: '' });
    panel.input.style.textIndent = '';
  } else {
    float(panel, pill);
  }
}

function float(panel: ChatPanel, pill: HTMLElement): void {
  const { input } = panel;
  const { offsetWidth, offsetHeight } = pill;
  if (offsetWidth === 0) {
    input.style.textIndent = `${Math.max(90, Math.round(pill.textContent.length * 6.5) + 26) + TEXT_GAP}px`;
    retryPlacing(panel);
    return;
  }
  const { paddingTop, lineHeight } = getComputedStyle(input);
  const slack = Math.max(0, (Number.parseFloat(lineHeight) || 20) - offsetHeight);
  const top = input.offsetTop + Number.parseFloat(paddingTop) + slack / 2 - 2;
  Object.assign(pill.style, { top: `${top}px`, left: `${input.offsetLeft}px` });
  panel._pillIntentos = 0;
  input.style.textIndent = `${offsetWidth + TEXT_GAP}px`;
}

/**
 * Tries again to place the pill, a few times at most: while the panel stays hidden no frame would find a width, and the
 * observer sees it show.
 */
function retryPlacing(panel: ChatPanel): void {
  const tries = panel._pillIntentos ?? 0;
  if (panel._pillReintento !== undefined || tries >= MAX_RETRIES) return;
  panel._pillIntentos = tries + 1;
  placeNextFrame(panel);
}

export function updateAllPills(): void {
  for (const panel of allPanels()) updateModelPill(panel);
}
