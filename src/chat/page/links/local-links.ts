import { attempt, attemptAsync, messageOf } from '../../../base/answer.ts';
import {
  activeWs,
  allPanels,
  hostOf,
  ownPanels,
  panelRunFolder,
  startState,
} from '../../../conversations/page/panels/index.ts';
import { showSentence } from '../../../ui/page/index.ts';
import { pathOfFileAddress } from '../../markdown/index.ts';
import { outside } from '../outside.ts';

export const pathAttributeOf = (element: Element) => element.getAttribute('data-path') ?? '';

/** The address of the link around the node, as written: the `href` property is resolved against the page's own file. */
export const addressAround = (node: Element) => node.closest('a[href]')?.getAttribute('href') ?? '';

export const isFileAddress = (address: string) => /^file:/i.test(address);

/** The path of the link around the node; empty when it leads to no file. */
export function rutaDeEnlace(node: Element): string {
  const link = node.closest('.file-link');
  if (link) return pathAttributeOf(link);
  const address = addressAround(node);
  return isFileAddress(address) ? pathOfFileAddress(address) : '';
}

/** The folder from which a relative path in this node counts. */
export function localLinkBase(node: Node): string {
  const folder = attempt(() => {
    const panel = allPanels().find(({ el, messages }) => el?.contains(node) || messages?.contains(node));
    // The manager works in the data root, and the loop agent has no folder.
    if (panel && ownPanels().includes(panel)) return hostOf(panel).mode === 'manager' ? startState._zuvRootCached : '';
    return panel ? panelRunFolder(panel) : activeWs()?.folder;
  });
  return folder ?? '';
}

export async function openLocalLink(node: Node, path: string, base = localLinkBase(node)): Promise<void> {
  const report = (reason: string) => showSentence(`No se pudo abrir el archivo: ${reason}`);
  try {
    const answer = await outside.api.openPath(path, base);
    if (!answer.ok) report(answer.error || answer.path || path);
  } catch (failure) {
    report(messageOf(failure));
  }
}

export function revealLocalLink(path: string, base: string): void {
  void attemptAsync(() => outside.api.revealInFinder(path, base));
}
