// Which chats a workspace's record lists after a save. A save may come at any moment, so none of these rules takes
// a chat that has no panel for a chat that was closed.
import { chatsOf, type Places } from './list.ts';
import type { Workspace } from './records.ts';

type Saved = Pick<Workspace, 'panels' | '_hydrated'>;

/** Whether a chat may exist. False only for one that is known to be gone. */
type MayExist = (convId: string) => boolean;

function withEverySavedChat({ panels }: Saved, live: Places, mayExist: MayExist): Places {
  return chatsOf([...chatsOf(panels).filter(mayExist), ...live]);
}

/**
 * The chats that the record of the workspace in view lists. `allowBlank`: the user closed, deleted or moved a chat, so
 * the list may get shorter.
 */
export function placesInView(saved: Saved, live: Places, mayExist: MayExist, allowBlank: boolean): Places {
  if (saved._hydrated === false) return withEverySavedChat(saved, live, mayExist);
  if (allowBlank || chatsOf(live).length >= chatsOf(saved.panels).length) return live;
  const hasNewChat = chatsOf(live).some((id) => !saved.panels.includes(id));
  return hasNewChat ? withEverySavedChat(saved, live, mayExist) : saved.panels;
}

/**
 * The chats that the record of a workspace that was left lists. `held`: what its panels showed before. A saved chat
 * that none of them held was moved here, and waits for a panel.
 */
export function placesOutOfView(saved: Saved, live: Places, mayExist: MayExist, held: Places): Places {
  if (saved._hydrated === false) return withEverySavedChat(saved, live, mayExist);
  const waiting = chatsOf(saved.panels).filter((id) => !held.includes(id) && !live.includes(id));
  return [...live, ...waiting];
}
