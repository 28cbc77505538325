// What the application has opened or copied on the server. The tab in use does it here at once. What the browser wants a
// press for becomes a button in the tools, and stays there until it is done.
import type { LinkEntry, PageSnapshot } from '../../records.ts';
import { button, make } from '../elements.ts';
import type { Parts } from '../parts.ts';
import type { NativeAction } from './action.ts';

const LABELS: Record<LinkEntry['kind'], string> = {
  clipboard: 'Copiar al portapapeles',
  download: 'Descargar archivo',
  folder: 'Abrir carpeta',
  link: 'Abrir enlace',
};

const ASKS = 'Tu navegador pide que lo confirmes aquí.';
const REFUSED = 'Tu navegador no lo permite en esta página. Mira sus ajustes para este sitio.';

/**
 * Opens an address in a new tab. False when the browser refuses: a tab that is opened without a way back would not
 * tell.
 */
function openTab(url: string): boolean {
  const tab = window.open('', '_blank');
  if (!tab) return false;
  tab.opener = null;
  tab.location.replace(url);
  return true;
}

export function createOffers(parts: Parts, act: NativeAction) {
  const { state } = parts;
  const box = make('div');
  const buttons = new Map<string, HTMLButtonElement>();
  /** The offers that have had their chance in this tab, or are another's. */
  const seen = new Set<string>();
  /** True until the first state: whatever was there before the page is nobody's wish any more. */
  let isFirst = true;

  /** Tells the server what was done. Who presses a button here means this tab. */
  async function tell(action: string, fields: object): Promise<void> {
    await parts.control.ensure(true);
    await act({ action, ...fields });
  }

  /** Does what is offered. False when the browser refuses. */
  async function open(offer: LinkEntry): Promise<boolean> {
    if (offer.kind === 'link') return openTab(offer.url);
    if (offer.kind === 'download') make('a', { href: offer.url, download: '' }).click();
    if (offer.kind === 'folder') await tell('browse', { folder: offer.folder });
    if (offer.kind === 'clipboard') {
      return navigator.clipboard.writeText(offer.text).then(
        () => true,
        () => false,
      );
    }
    return true;
  }

  async function settle(offer: LinkEntry): Promise<boolean> {
    if (!(await open(offer))) return false;
    remove(offer.id);
    await tell('ack', { id: offer.id });
    return true;
  }

  function remove(id: string): void {
    buttons.get(id)?.remove();
    buttons.delete(id);
  }

  async function press(offer: LinkEntry): Promise<void> {
    if (!(await settle(offer))) parts.tools.notice(REFUSED);
    else if (buttons.size === 0) parts.tools.close();
  }

  function add(offer: LinkEntry): void {
    const one = button(LABELS[offer.kind], () => press(offer).catch(parts.edits.tell));
    one.setAttribute('data-web-link', offer.id);
    buttons.set(offer.id, one);
    box.append(one);
  }

  async function actAtOnce(offer: LinkEntry): Promise<void> {
    // A backup's button stays, for making one takes long: a browser may refuse a download that nobody has pressed for,
    // and says nothing.
    if ('isBackup' in offer) return void (await open(offer));
    if (await settle(offer)) return;
    parts.tools.notice(ASKS);
    parts.tools.show();
  }

  return {
    box,

    follow({ links, controller }: Pick<PageSnapshot, 'links' | 'controller'>): void {
      const listed = new Set(links.map(({ id }) => id));
      for (const id of [...buttons.keys()].filter((one) => !listed.has(one))) remove(id);
      for (const id of seen) if (!listed.has(id)) seen.delete(id);
      for (const offer of links) {
        const { id } = offer;
        if (seen.has(id)) continue;
        if (!buttons.has(id)) add(offer);
        const isOthers = controller !== null && controller !== state.client;
        if (!isFirst && !isOthers && !state.isController) continue;
        seen.add(id);
        if (!isFirst && !isOthers) actAtOnce(offer).catch(parts.edits.tell);
      }
      isFirst = false;
    },

    end(): void {
      for (const id of [...buttons.keys()]) remove(id);
      seen.clear();
      isFirst = true;
    },
  };
}
