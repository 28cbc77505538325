import { type ChatPanel, chatState } from '../../conversations/page/index.ts';
import { showToast, t } from '../../ui/page/index.ts';
import { checkFolder, panelFolder, workspaceState } from '../../workspaces/page/index.ts';
import { panelRunFolder } from './run-folder.ts';

const NOTICE_MS = 3000;

/** Runs `pass` when the panel's agent has a folder to work in; at once, unless that is not its workspace's. */
export async function throughFolderGate(panel: ChatPanel, pass: () => void): Promise<void> {
  const { convId } = panel;
  const [runFolder, ownFolder] = [panelRunFolder(panel), panelFolder(panel)];
  let isOpen = chatState.panels.includes(panel) ? !workspaceState.activeFolderMissing : Boolean(ownFolder);
  if (runFolder && runFolder !== ownFolder) {
    isOpen = await checkFolder(runFolder);
    if (panel._disposed || panel.convId !== convId) return;
  }
  if (isOpen) pass();
  else showToast(t('wsFolderBlocked'), NOTICE_MS);
}
