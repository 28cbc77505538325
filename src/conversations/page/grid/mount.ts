// Putting the panels into a new frame of rows or stacks, so that the user notices nothing but their new places.
import { $, create } from '../../../ui/page/index.ts';
import { sameShape } from '../../grid/shape.ts';
import { followUser } from '../panels/following.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { restorePlace } from '../panels/scroll-place.ts';
import { chatState } from '../panels/state.ts';
import { fold, unfoldSoon } from './folding.ts';
import { focusPanel } from './selection.ts';

export const panelsHost = () => $('panels');

/** How far each long draft is scrolled: an element forgets that when it leaves the page. */
const draftTops = new WeakMap<ChatPanel, number>();

/** What was put on the host last. */
let mounted: { frame: string; panels: ChatPanel[]; parts: Element[] } | undefined;

export function divider(
  className: string,
  between: 'rows' | 'columns',
  data: Record<string, number> = {},
): HTMLElement {
  const element = create('div', {
    className,
    role: 'separator',
    tabIndex: 0,
    ariaOrientation: between === 'rows' ? 'horizontal' : 'vertical',
    ariaLabel: between === 'rows' ? 'Altura de los chats' : 'Anchura de los chats',
  });
  Object.assign(element.dataset, data);
  return element;
}

export function showPercent(dividerElement: Element | null | undefined, percent: number): void {
  if (dividerElement) dividerElement.ariaValueNow = String(Math.round(percent));
}

/**
 * Moves a panel into `parent`, which is in the page already. Where Chromium can, it does so without leaving the page,
 * and so without a blur.
 */
export function movePanelInto(parent: HTMLElement, { el }: ChatPanel): void {
  const { moveBefore } = parent as { moveBefore?(node: Node, before: null): void };
  if (moveBefore && el.isConnected) moveBefore.call(parent, el, null);
  else parent.append(el);
}

function stands(frame: string, host: HTMLElement): boolean {
  const { panels } = chatState;
  return (
    mounted?.frame === frame &&
    sameShape(mounted.panels, panels) &&
    sameShape(mounted.parts, [...host.children]) &&
    panels.every(({ el }) => host.contains(el))
  );
}

function rebuild(frame: string, host: HTMLElement, build: (host: HTMLElement) => void): void {
  // The old frame goes last, once its panels have moved out.
  const endOfOld = host.appendChild(document.createComment(''));
  build(host);
  while (endOfOld.previousSibling) endOfOld.previousSibling.remove();
  endOfOld.remove();
  mounted = { frame, panels: [...chatState.panels], parts: [...host.children] };
}

function giveFocusBack(focused: Element | null): void {
  if (!(focused instanceof HTMLElement) || focused === document.activeElement) return;
  if (focused.isConnected) focused.focus({ preventScroll: true });
  else if (focused.role === 'separator') focusPanel(chatState.activePanel);
}

/**
 * Puts the panels into a frame. `frame` names the structure that `build` appends to the host. While that stands with
 * the same panels, only `size` runs. Focus, caret and scroll positions outlast both.
 */
export function mount(frame: string, build: (host: HTMLElement) => void, size: () => void): void {
  const host = panelsHost();
  if (stands(frame, host)) {
    size();
    return;
  }
  const { panels } = chatState;
  const focused = document.activeElement;
  for (const panel of mounted?.panels ?? []) {
    followUser(panel);
    if (panel.input.isConnected) draftTops.set(panel, panel.input.scrollTop);
  }
  fold(mounted?.panels.filter((panel) => !panels.includes(panel)) ?? []);
  rebuild(frame, host, build);
  size();
  giveFocusBack(focused);
  for (const panel of panels) {
    restorePlace(panel);
    panel.input.scrollTop = draftTops.get(panel) ?? 0;
  }
  unfoldSoon();
}
