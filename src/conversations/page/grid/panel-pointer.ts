// What the pointer does on a panel.
import { onMac } from '../../../shell/page/index.ts';
import { openCtx } from '../actions/chat-menu.ts';
import { closeHistory } from '../actions/history.ts';
import { convOf } from '../panels/chat-index.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { loadConversation } from '../record/load.ts';
import { halfPanel, halfState } from './half-state.ts';
import { setHalfSide } from './layout.ts';
import { panelsHost } from './mount.ts';
import { startPanelReorder } from './reorder.ts';
import { offerChatMenu } from './right-click.ts';
import { clearSelection, focusPanel, setActivePanel, toggleSelect } from './selection.ts';

const FIELDS = 'textarea, input';

const isOn = ({ target }: Event, selector: string) => target instanceof Element && target.closest(selector) !== null;

function press(panel: ChatPanel, event: MouseEvent): void {
  // The cursor stays in its composer, where the menu hands it back.
  if (event.button === 2 && !isOn(event, FIELDS)) event.preventDefault();
  // On a Mac this opens the menu, for which a selection stays.
  if (event.button !== 0 || (event.ctrlKey && onMac())) return;
  if ((event.metaKey || event.ctrlKey) && !isOn(event, `${FIELDS}, .sendBtn, .attachs`)) {
    startPanelReorder(panel, event);
  } else if (event.shiftKey && !isOn(event, FIELDS)) {
    // Or the browser would select all the text between this panel and the last click.
    event.preventDefault();
    toggleSelect(panel);
  } else {
    clearSelection();
    setActivePanel(panel);
    // Or the button would keep the focus: the next words would be lost, and the first space would press it again.
    if (isOn(event, 'button')) {
      event.preventDefault();
      focusPanel(panel);
    }
  }
}

/** Whether the focus stays: the click opened a menu or a field, or was a key on a control that the user walked to. */
function focusIsTaken(panel: ChatPanel, event: MouseEvent): boolean {
  const focused = document.activeElement;
  if (!focused || focused === document.body) return false;
  if (!panelsHost().contains(focused)) return true;
  return panel.el.contains(focused) && (focused.matches(FIELDS) || (event.detail === 0 && focused === event.target));
}

function click(panel: ChatPanel, event: MouseEvent): void {
  if (event.shiftKey || String(getSelection()) || focusIsTaken(panel, event)) return;
  focusPanel(panel);
}

function acceptChats(panel: ChatPanel): void {
  const { el } = panel;
  const offer = (event: Event) => {
    if (!chatState.dragConvId) return;
    event.preventDefault();
    el.classList.toggle('drop-target', true);
  };
  // A release right after the pointer entered one of the panel's parts comes before the next "dragover".
  for (const type of ['dragenter', 'dragover']) el.addEventListener(type, offer);
  el.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!el.contains(relatedTarget as Node | null)) el.classList.remove('drop-target');
  });
  el.addEventListener('drop', (event) => {
    el.classList.remove('drop-target');
    if (!chatState.dragConvId) return;
    event.preventDefault();
    const conv = convOf(event.dataTransfer?.getData('text/plain') || chatState.dragConvId);
    chatState.dragConvId = null;
    closeHistory();
    if (conv) void loadConversation(panel, conv);
  });
}

export function followPointer(panel: ChatPanel): void {
  const { el } = panel;
  el.addEventListener('mousedown', (event) => press(panel, event));
  el.addEventListener('click', (event) => click(panel, event));
  offerChatMenu(el, (x, y) => openCtx(x, y, panel));
  acceptChats(panel);
}

/**
 * Changes the sides of the half view at a ⌘ click or Ctrl+click on its main panel. Links, controls and the composer
 * keep their own meaning of such a click.
 */
export function flipHalvesOnClick(event: MouseEvent): void {
  if (!(event.metaKey || event.ctrlKey) || !halfPanel()?.el.contains(event.target as Node)) return;
  if (isOn(event, `${FIELDS}, a, button, summary, [role=button], [role=link], .composer`)) return;
  event.preventDefault();
  event.stopPropagation();
  setHalfSide(halfState.halfSide === 'left' ? 'right' : 'left');
}
