import { attempt } from '../../../base/answer.ts';
import { isBrowserKey } from '../../keys.ts';
import type { DialogReply, DialogView, Listen, ToMain, ToPage } from '../../surface-messages.ts';
import { onMac } from '../platform.ts';
import { boxContent, type Content, type Controls } from './dialog-content.ts';
import { element, neighbour } from './elements.ts';
import { keepSelection } from './focus.ts';
import { folderContent } from './folder-list.ts';
import type { Layer } from './layer.ts';

/**
 * The dialog that a window shows. Events stop at the window, out of the page's reach, so its elements get theirs from
 * here.
 */
export interface Dialog {
  isOpen(): boolean;
  pointer(event: MouseEvent): void;
  key(event: KeyboardEvent): void;
}

export function createDialog(
  layer: Layer,
  options: { bare: boolean; on: Listen<ToPage>; post(message: ToMain): void; onOpen(): void },
): Dialog {
  const frame = element('dialog', options.bare ? 'bare' : '');
  const actions = new WeakMap<Element, () => void>();
  let shown: { id: number; content: Content; restoreSelection(): void } | undefined;
  let pressed: Element | undefined;

  const reply = (answer: DialogReply) =>
    shown && options.post({ surface: 'dialog-reply', id: shown.id, reply: answer });
  const controls: Controls = {
    reply,
    acting(control, action) {
      actions.set(control, action);
      return control;
    },
  };

  function present(): void {
    if (!shown || !frame.isConnected) return;
    const focused = layer.root.activeElement as HTMLElement | null;
    frame.close();
    frame.showModal();
    (focused ?? shown.content.first).focus();
  }

  function close(): void {
    const closing = shown;
    shown = undefined;
    frame.close();
    frame.remove();
    attempt(() => closing?.restoreSelection());
  }

  function open(id: number, view: DialogView): void {
    close();
    options.onOpen();
    const content = view.type === 'folder' ? folderContent(view, controls) : boxContent(view, controls);
    shown = { id, content, restoreSelection: keepSelection() };
    frame.role = view.type === 'folder' ? 'dialog' : 'alertdialog';
    frame.ariaLabel = view.title;
    frame.replaceChildren(content.element);
    layer.root.append(frame);
    present();
  }

  layer.onRaise(present);
  options.on('dialog', ({ id, view }) => {
    if (!view) close();
    else if (shown?.id !== id) open(id, view);
    else if (view.type === 'folder') shown.content.update?.(view);
  });
  options.on('font', ({ woff2 }) => document.fonts.add(new FontFace('ABeeZee', Uint8Array.fromBase64(woff2))));

  function move(selector: string, step: 1 | -1): void {
    const ring = [...frame.querySelectorAll<HTMLElement>(selector)].filter((control) => control.checkVisibility());
    neighbour(ring, layer.root.activeElement as HTMLElement | null, step)?.focus();
  }

  return {
    isOpen: () => shown !== undefined,
    pointer(event) {
      if (event.button !== 0 || (event.type !== 'pointerdown' && event.type !== 'click')) return;
      const under = layer.root.elementFromPoint(event.x, event.y)?.closest('button') ?? undefined;
      if (event.type === 'pointerdown') pressed = under;
      // The second click of a double click would meet whatever has taken the place of the first one's button.
      // The way up stays where it is, and is often clicked several times in a row.
      else if (under && under === pressed && (event.detail === 1 || under.matches('.up'))) actions.get(under)?.();
    },
    key(event) {
      const { key } = event;
      const focused = layer.root.activeElement;
      const onButton = focused instanceof HTMLButtonElement;
      if (event.isComposing) return;
      if (shown?.content.key?.(key, focused)) event.preventDefault();
      else if (key === 'Escape' || key === 'Enter' || (key === ' ' && onButton)) {
        event.preventDefault();
        if (event.repeat || !shown) return;
        if (key === 'Escape') reply({ step: 'dismiss' });
        else (actions.get(focused ?? frame) ?? actions.get(shown.content.first))?.();
      } else if (key === 'Tab') {
        event.preventDefault();
        move('input, button:not([tabindex])', event.shiftKey ? -1 : 1);
      } else if (isBrowserKey(event, onMac())) event.preventDefault();
      else if (onButton && /^Arrow(Left|Right)$/.test(key)) move('.buttons button', key === 'ArrowLeft' ? -1 : 1);
    },
  };
}
