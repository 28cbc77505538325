// What a workspace remembers of the chats that were shared from it. It lies in the data root, so another computer on the
// same root knows it too.
import { recordOf, textOf } from '../../base/json.ts';
import { guardaMetadatosWs, renderWsChips, workspaceState } from '../../workspaces/page/index.ts';
import type { Workspace } from '../../workspaces/records.ts';
import { outside } from './outside.ts';

/** The shares of a workspace, by chat. The file may have been edited by hand. */
const sharesOf = ({ chatShares }: Workspace) =>
  new Map(Object.entries(recordOf(chatShares)).map(([convId, shareId]) => [convId, textOf(shareId)]));

/** The share of a chat that is not in this computer's book. */
export function shareFromWorkspace(convId: string): string | undefined {
  const found = workspaceState.WORKSPACES.map(({ chatShares }) => textOf(recordOf(chatShares)[convId]));
  return found.find((shareId) => shareId && !outside.book.isEnded(shareId));
}

function setShares(workspace: Workspace, shares: Map<string, string>): void {
  workspace.chatShares = Object.fromEntries(shares);
  workspace.shareId = [...shares.values()][0] ?? null;
  if (shares.size === 0) workspace.sharedWith = [];
}

function save(): void {
  guardaMetadatosWs();
  renderWsChips();
}

/** Notes that somebody has got chats of a workspace. `convIds`: what this person has got of it. */
export function noteWorkspaceShares(workspace: Workspace, convIds: string[], email: string): void {
  const shares = sharesOf(workspace);
  for (const convId of convIds) shares.set(convId, outside.book.of(convId)?.shareId ?? '');
  setShares(workspace, shares);
  const known = Array.isArray(workspace.sharedWith) ? workspace.sharedWith : [];
  workspace.sharedWith = [...new Set([...known, email])];
  save();
}

/** Forgets shares that have ended. A workspace is shared for as long as one of its chats is. */
export function dropEndedShares(): void {
  const { book } = outside;
  let changed = false;
  for (const workspace of workspaceState.WORKSPACES) {
    const shares = sharesOf(workspace);
    const left = [...shares].filter(([, shareId]) => !book.isEnded(shareId));
    if (left.length === shares.size) continue;
    setShares(workspace, new Map(left));
    changed = true;
  }
  if (changed) save();
}
