// What the keyboard does in a panel.
import { onMac } from '../../../shell/page/index.ts';
import { openCtx } from '../actions/chat-menu.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { arrowOf } from './keys.ts';
import { movePanelByKey } from './reorder.ts';
import { scrollByPage } from './scrolling.ts';
import { setActivePanel, toggleSelect } from './selection.ts';

type Action = (() => void) | undefined;

function composerAction(panel: ChatPanel, { key, shiftKey, repeat, ctrlKey, metaKey }: KeyboardEvent): Action {
  if (shiftKey) return undefined;
  if (key === 'Enter') return () => repeat || outside.turns.sendMessage(panel);
  if ((key !== 'PageUp' && key !== 'PageDown') || ctrlKey || metaKey) return undefined;
  // A draft that scrolls needs these keys itself.
  if (panel.input.scrollHeight > panel.input.clientHeight + 1) return undefined;
  return () => scrollByPage(panel, key === 'PageUp' ? -1 : 1);
}

function openMenu(panel: ChatPanel): void {
  const { left, top } = panel.el.getBoundingClientRect();
  openCtx(left + 16, top + 16, panel);
}

/** Whether the keys that move a panel select words: on a Mac, Option, Shift and an arrow do so in a text. */
const selectsWords = ({ input }: ChatPanel, { target }: KeyboardEvent) =>
  target === input && input.value !== '' && onMac();

function panelAction(panel: ChatPanel, event: KeyboardEvent): Action {
  const { key, shiftKey, altKey, ctrlKey, metaKey, repeat } = event;
  if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) return () => openMenu(panel);
  if (!altKey || !shiftKey || ctrlKey || metaKey) return undefined;
  if (key === 'Enter') return () => repeat || toggleSelect(panel);
  const arrow = arrowOf(event);
  return arrow && !selectsWords(panel, event) ? () => movePanelByKey(panel, arrow) : undefined;
}

function onKeys(element: HTMLElement, actionFor: (event: KeyboardEvent) => Action): void {
  element.addEventListener('keydown', (event) => {
    const action = event.isComposing ? undefined : actionFor(event);
    if (!action) return;
    event.preventDefault();
    action();
  });
}

export function followComposerKeys(panel: ChatPanel): void {
  onKeys(panel.input, (event) => composerAction(panel, event));
}

export function followKeys(panel: ChatPanel): void {
  onKeys(panel.el, (event) => panelAction(panel, event));
  // The pointer has its own rules: not every press that moves the focus activates the panel.
  panel.el.addEventListener('focusin', ({ target }) => {
    if (target === panel.input || (target as Element).matches(':focus-visible')) setActivePanel(panel);
  });
}
