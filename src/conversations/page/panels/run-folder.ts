import { attempt } from '../../../base/answer.ts';
import { outside } from './outside.ts';
import type { ChatPanel } from './panel.ts';
import { panelFolder } from './panel-workspace.ts';

/**
 * The folder in which a panel's agent works. One that the user shares goes on working in the folder that it came from.
 */
export function panelRunFolder(panel: ChatPanel): string | undefined {
  const share = attempt(() => outside.share.shareOf(panel.convId));
  return (share?.owner && share.srcFolder) || panelFolder(panel);
}
