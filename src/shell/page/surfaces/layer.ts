import dialogLook from './dialog.css';
import { element, intercept } from './elements.ts';
import folderLook from './folder-list.css';
import look from './look.css';
import menuLook from './menus.css';

/** The place where the shell draws. The page sees one empty element, and can neither look inside nor keep it away. */
export interface Layer {
  host: HTMLElement;
  root: ShadowRoot;
  /** Covers the window without taking its clicks. */
  overlay: HTMLElement;
  /** Puts the overlay above whatever the page has opened meanwhile. */
  raise(): void;
  onRaise(listener: () => void): void;
}

export function sheetOf(text: string): CSSStyleSheet {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(text);
  return sheet;
}

export function createLayer(): Layer {
  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'closed' });
  const overlay = element('div', 'overlay');
  overlay.popover = 'manual';
  root.adoptedStyleSheets = [sheetOf(look + menuLook + dialogLook + folderLook)];
  root.append(overlay);
  const listeners: (() => void)[] = [];

  function raise(): void {
    if (!host.isConnected) return;
    overlay.hidePopover();
    overlay.showPopover();
    for (const listener of listeners) listener();
  }

  function keepInPlace(): void {
    const top = document.documentElement as HTMLElement | null;
    if (!top) return;
    for (const name of host.getAttributeNames()) host.removeAttribute(name);
    if (host.parentNode === top && overlay.matches(':popover-open')) return;
    watcher.observe(top, { childList: true });
    top.append(host);
    raise();
  }

  const watcher = new MutationObserver(keepInPlace);
  watcher.observe(document, { childList: true });
  watcher.observe(host, { attributes: true });
  keepInPlace();

  intercept(['toggle'], ({ target }) => {
    if (target instanceof Element && target.matches(':modal, :popover-open')) raise();
  });
  document.addEventListener('fullscreenchange', raise, true);

  return { host, root, overlay, raise, onRaise: (listener) => void listeners.push(listener) };
}
