// Chats that another program has continued, until the panels that show them have caught up.
import { attemptAsync } from '../../../base/answer.ts';
import type { Cancel } from '../../../base/clock.ts';
import { antesDeLaCola } from '../../../chat/page/index.ts';
import { sharedStart } from '../../record/copies.ts';
import { withoutSystemNotes } from '../../record/sent.ts';
import type { ChatMessage } from '../../records.ts';
import { asksOrAnswers, lastIsUnanswered } from '../../unanswered.ts';
import { waits } from '../../waits.ts';
import { scrollToBottom } from '../grid/scrolling.ts';
import { guarded } from '../panels/failures.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { readUpToDate } from '../panels/store-calls.ts';
import { showChat } from './bind.ts';
import { drawMessage } from './draw.ts';
import { holderOf, isFree } from './holders.ts';
import { isUnsaved } from './persist.ts';
import { readStoredHistory } from './stored-history.ts';
import { RENDER_TAIL } from './window.ts';

/** The chats that have yet to catch up; true for one that has to wait until its reader is back at its end. */
const behind = new Map<string, boolean>();
let stopLooking: Cancel | undefined;

/** Whether nothing would be lost by taking the stored messages. */
const isAtRest = (panel: ChatPanel) => isFree(panel) && !isUnsaved(panel);

/** Draws messages above those that wait for their turn. */
function drawBelow(panel: ChatPanel, messages: ChatMessage[]): void {
  const { stick } = panel;
  for (const message of messages) {
    const bubble = guarded(() => drawMessage(panel, message));
    if (bubble) antesDeLaCola(panel.messages, bubble);
  }
  // A user's bubble turns the following on.
  panel.stick = stick;
  scrollToBottom(panel);
}

/** Whether somebody reads further up or copies. A chat that is drawn anew would interrupt him. */
export function isBeingRead({ stick, messages }: ChatPanel): boolean {
  const selection = getSelection();
  return stick === false || (selection?.isCollapsed === false && messages.contains(selection.anchorNode));
}

/** Draws what was added. Many messages take less time with the whole chat, of which only the end is drawn. */
export function showAdded(panel: ChatPanel, added: ChatMessage[]): void {
  if (isBeingRead(panel) || added.length <= RENDER_TAIL) drawBelow(panel, added);
  else showChat(panel);
}

/**
 * Shows what is stored. False when someone reads further up, and a chat drawn anew would take them from their place.
 */
function show(panel: ChatPanel, stored: ChatMessage[]): boolean {
  const known = withoutSystemNotes(panel.history);
  const shared = sharedStart([known, stored]);
  const isContinued = shared === known.length;
  const isReading = panel.stick === false;
  if (isReading && !isContinued) return false;
  panel.history = [...stored];
  const added = stored.slice(shared);
  // The other program's agent has a task that came open, and gets no second one beside it. A chat of which nothing was
  // here yet has only been read late.
  if (known.length > 0 && added.some(asksOrAnswers)) panel._userStopped = lastIsUnanswered(added) ? 1 : 0;
  if (isContinued && panel.queue.length === 0) showAdded(panel, added);
  else showChat(panel);
  return true;
}

async function refresh(panel: ChatPanel, convId: string): Promise<void> {
  const { history } = panel;
  const { length } = history;
  const stored = await attemptAsync(() => readUpToDate(() => readStoredHistory(convId)));
  const isAsBefore = panel.convId === convId && panel.history === history && history.length === length;
  const mayShow = stored !== undefined && isAsBefore && isAtRest(panel);
  // An empty answer stands for a chat that is gone. Its panel keeps what it shows.
  if (stored?.length === 0 || (mayShow && show(panel, stored))) return;
  behind.set(convId, mayShow);
  lookAgain();
}

function lookAgain(): void {
  stopLooking ??= outside.clock.every(waits.catchUp, look);
}

function look(): void {
  for (const [convId, waitsForEnd] of behind) {
    const panel = holderOf(convId);
    const isShown = panel?.convId === convId;
    if (panel && (!isShown || !isAtRest(panel) || (waitsForEnd && panel.stick === false))) continue;
    behind.delete(convId);
    // Nothing is owed without a panel: the next load reads what is stored.
    if (panel) void refresh(panel, convId);
  }
  if (behind.size === 0) {
    stopLooking?.();
    stopLooking = undefined;
  } else {
    lookAgain();
  }
}

/** Has open chats take over what is stored, as soon as each is at rest. Draft and place stay as they are. */
export function catchUp(convIds: string[]): void {
  for (const id of convIds) behind.set(id, false);
  look();
}
