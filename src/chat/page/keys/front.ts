import { CHATS, type ChatPanel, viewWithKeys } from '../../../conversations/page/index.ts';
import { isPressed } from '../../../shell/accelerator.ts';
import { isPopupOpen } from '../../../ui/page/index.ts';
import { workspaceState } from '../../../workspaces/page/index.ts';

export const chatsHaveKeys = () => viewWithKeys()?.name === CHATS;

/** Neither the history or another list lies over them, nor the lock of a missing folder. */
export const areChatsWithinReach = () => chatsHaveKeys() && !workspaceState.activeFolderMissing && !isPopupOpen();

export const chatViewHasKeys = () => viewWithKeys() !== undefined;

export const chatInFront = (): ChatPanel | null => viewWithKeys()?.chat?.() ?? null;

export const hasCommandKey = ({ metaKey, ctrlKey }: KeyboardEvent) => metaKey || ctrlKey;

/** The letter counts as the user reads it, and by its place only on a keyboard without Latin letters. */
export function isCommand(event: KeyboardEvent, letter: string): boolean {
  const { ctrlKey: control, metaKey: meta, shiftKey: shift } = event;
  return hasCommandKey(event) && isPressed({ control, meta, shift, alt: false, key: letter }, event);
}
