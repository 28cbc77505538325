import { formerFoldersOf, workspacesOn } from '../../workspaces/folder-moves.ts';
import type { Workspace } from '../../workspaces/records.ts';
import type { ConversationIndexEntry } from '../records.ts';

type Placed = Pick<ConversationIndexEntry, 'folder' | 'sharedClone'>;

/** The title of a chat, which may be anything in a file that was edited by hand. */
export const titleOf = ({ title }: ConversationIndexEntry): string => (typeof title === 'string' ? title : '');

/**
 * The folder to which a chat belongs; null stands for having none. What another person shared has no place at all until
 * the user opens it in one.
 */
const placeOf = ({ folder, sharedClone }: Placed) => folder || (sharedClone ? undefined : null);

/** Whether a chat belongs to this folder. Having none is a folder too. */
export const livesIn = (chat: Placed, folder: string | null | undefined) => placeOf(chat) === (folder || null);

/** The chats that go along with a workspace. Without a folder that is its alone, these are only those that it shows. */
export function chatsOfWorkspace<Chat extends Placed & { id: string }>(
  chats: Chat[],
  { folder, panels }: Workspace,
  workspaces: Workspace[],
): Chat[] {
  const hasAll = folder && workspacesOn(workspaces, folder).length === 1;
  return chats.filter((chat) => livesIn(chat, folder) && (hasAll || panels.includes(chat.id)));
}

/** The folders by which a chat belongs to some workspace. */
const homesOf = (workspaces: Workspace[]) =>
  new Set<string | null | undefined>(
    workspaces.flatMap((workspace) => [workspace.folder || null, ...formerFoldersOf(workspace)]),
  );

/** Whether a chat belongs to no workspace, because that was deleted, or there never was one. */
export const isHomeless = (chat: Placed, workspaces: Workspace[]) => !homesOf(workspaces).has(placeOf(chat));

/**
 * The chats that a workspace's history lists: its own, and those of no workspace. These stand in every history, or
 * nobody would find them again.
 */
export function chatsOfHistory<Chat extends Placed>(
  chats: Chat[],
  inView: Workspace | null,
  workspaces: Workspace[],
): Chat[] {
  const homes = homesOf(workspaces);
  return chats.filter((chat) => livesIn(chat, inView?.folder) || !homes.has(placeOf(chat)));
}

const timeOf = ({ updatedAt }: ConversationIndexEntry) => (Number.isFinite(updatedAt) ? updatedAt : 0);

/** The chats whose title holds the text, newest first. */
export function listChats(chats: ConversationIndexEntry[], filter: string): ConversationIndexEntry[] {
  const query = filter.trim().toLowerCase();
  return chats
    .filter((chat) => titleOf(chat).toLowerCase().includes(query))
    .sort((one, other) => timeOf(other) - timeOf(one));
}
