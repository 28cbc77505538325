import { type ChatHost, type ChatPanel, chatState, hostOf } from '../../conversations/page/index.ts';
import { showToast, t } from '../../ui/page/index.ts';
import { checkFolder, panelFolder, workspaceState } from '../../workspaces/page/index.ts';

const NOTICE_MS = 3000;

/**
 * Whether the folder that the chat names when this answers is there, or it names none. A rename is told to one
 * question only, and a save may undo it, so the answer about the folder that it named before proves nothing.
 */
export async function hasRunFolder(host: ChatHost): Promise<boolean> {
  const asked = host.folder();
  if (!asked) return true;
  const place = await checkFolder(asked);
  if (!host.isCurrent()) return false;
  const named = host.folder();
  if (place && place === named) return true;
  return named !== asked && hasRunFolder(host);
}

/** Runs `pass` when the panel's agent has a folder to work in; at once, unless that is not its workspace's. */
export async function throughFolderGate(panel: ChatPanel, pass: () => void): Promise<void> {
  const { convId } = panel;
  const host = hostOf(panel);
  const [runFolder, ownFolder] = [host.folder(), panelFolder(panel)];
  let isOpen = chatState.panels.includes(panel) ? !workspaceState.activeFolderMissing : Boolean(ownFolder);
  if (runFolder && runFolder !== ownFolder) {
    isOpen = await hasRunFolder(host);
    if (!host.isCurrent() || panel.convId !== convId) return;
  }
  if (isOpen) pass();
  else showToast(t('wsFolderBlocked'), NOTICE_MS);
}
