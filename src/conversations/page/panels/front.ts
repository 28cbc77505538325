// Whom a key is meant for, and whether it is a command.
import { isPressed } from '../../../shell/accelerator.ts';
import { isPopupOpen } from '../../../ui/page/index.ts';
import type { ChatPanel } from './panel.ts';
import { CHATS, viewWithKeys } from './views.ts';
import { workspaceState } from './workspaces.ts';

export const chatsHaveKeys = () => viewWithKeys()?.name === CHATS;

/** Whether the chats have the keys, and neither a list such as the history nor a missing folder's lock covers them. */
export const areChatsWithinReach = () => chatsHaveKeys() && !workspaceState.activeFolderMissing && !isPopupOpen();

export const chatViewHasKeys = () => viewWithKeys() !== undefined;

export const chatInFront = (): ChatPanel | null => viewWithKeys()?.chat?.() ?? null;

export const hasCommandKey = ({ metaKey, ctrlKey }: KeyboardEvent) => metaKey || ctrlKey;

/** Whether a command is pressed. Its letter counts as it reads, or by its place on a keyboard without Latin letters. */
export function isCommand(event: KeyboardEvent, letter: string): boolean {
  const { ctrlKey: control, metaKey: meta, shiftKey: shift } = event;
  return hasCommandKey(event) && isPressed({ control, meta, shift, alt: false, key: letter }, event);
}
