// The view that the user has in front. What acts on what the user sees asks here, and nobody asks a view.
import { writeStored } from '../../../base/storage.ts';
import { $, create, hide, isModalOpen, isShown, show } from '../../../ui/page/index.ts';
import { guarded } from './failures.ts';
import { outside } from './outside.ts';
import type { ChatPanel } from './panel.ts';

export const chatView = () => $('chat');

/** The view of a workspace's chats, from which the page starts. */
export const CHATS = 'ws';

export interface Tab {
  id: string;
  textContent: string;
  title: string;
}

/** What a view can do. A key for which it has nothing does nothing while it is in front, whatever lies behind. */
export interface View {
  /** Its stored name: the next start opens on the last view that stood on the ground. */
  name: string;
  /** Where it lies. On the ground, one view replaces another. A board lies over any of them, a card over everything. */
  level: 'ground' | 'board' | 'card';
  /** What is shown and hidden here, and out of reach while another view covers it. */
  element(): HTMLElement;
  onShow?(): void;
  onHide?(): void;
  /** Called after each change of the views. */
  onChange?(isInFront: boolean): void;
  /** Its button in the top bar. */
  tab?: Tab;
  /** The chat that dictation, zoom and the jump keys mean. Its composer has the focus when the view comes to the front. */
  chat?(): ChatPanel | null;
  find?(): void;
  /** What the key that closes a chat does. */
  close?(): void;
  /** Undoes or redoes a step. False when there was none: the key then goes to the look. */
  undo?(redo: boolean): boolean;
}

const LEVELS = ['ground', 'board', 'card'];

const views = new Map<string, View>();

/** The names of the views that are shown, from the ground up, one on each level at most. */
let shown = [CHATS];

const viewsOf = (names: string[]) => names.flatMap((name) => views.get(name) ?? []);

export const viewInFront = (): View | undefined => viewsOf(shown).at(-1);

/** The view that has the keys: none behind a dialog or on the sign-in screen. */
export const viewWithKeys = (): View | undefined => (isShown(chatView()) && !isModalOpen() ? viewInFront() : undefined);

export const areChatsInFront = () => shown.at(-1) === CHATS;

/** Whether a workspace is open, also under a board or a card. */
export const isWorkspaceOpen = () => shown[0] === CHATS;

/** Puts the focus into the view in front, or the next words would go into a chat that is covered. */
function placeFocus(): void {
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && focused.closest('[inert], .hidden')) focused.blur();
  viewInFront()?.chat?.()?.input.focus({ preventScroll: true });
}

function change(next: string[]): void {
  const before = shown;
  const leaving = before.filter((name) => !next.includes(name));
  const coming = next.filter((name) => !before.includes(name));
  if (leaving.length + coming.length === 0) return;
  shown = next;
  // A view that fails would otherwise stay on screen, over the one that has the keys.
  for (const view of viewsOf(leaving).reverse()) {
    guarded(() => view.onHide?.());
    hide(view.element());
  }
  for (const view of viewsOf(coming)) {
    show(view.element());
    guarded(() => view.onShow?.());
  }
  const front = next.at(-1);
  for (const { name, element } of viewsOf(next)) element().inert = name !== front;
  for (const view of views.values()) {
    if (view.tab) $(view.tab.id).ariaPressed = String(view.name === front);
    guarded(() => view.onChange?.(view.name === front));
  }
  placeFocus();
}

/** Shows a view in front of everything: what was on its level or above goes. */
export function showView(name: string): void {
  const view = views.get(name);
  if (!view) return;
  if (view.level === 'ground') writeStored(outside.storage, 'lastView', name);
  const levels = LEVELS.slice(0, LEVELS.indexOf(view.level));
  change([...viewsOf(shown).flatMap((other) => (levels.includes(other.level) ? other.name : [])), name]);
}

/** Hides a view, and uncovers what lies under it. One on the ground goes when another takes its place. */
export function hideView(name: string): void {
  if (name !== shown[0]) change(shown.filter((other) => other !== name));
}

/** Shows the view on the ground, and puts away what lies over it. */
export const showGround = () => change(shown.slice(0, 1));

/** Adds a button to the top bar. Whoever adds it also says when it counts as pressed. */
export function addTab(tab: Tab, open: () => void): void {
  const button = create('button', { ...tab, type: 'button', className: 'bar-btn', ariaPressed: 'false' });
  button.addEventListener('click', open);
  $('historyBtn').before(button);
}

export function addView(view: View): void {
  const { name, tab } = view;
  views.set(name, view);
  if (tab) addTab(tab, () => showView(name));
}
