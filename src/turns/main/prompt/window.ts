// The part of a long history that a prompt holds. It keeps its start for several turns, so that the provider's cache
// of the prompt's beginning stays of use.
import { claveMsg } from '../../../agents/main/continuation/fingerprints.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { capRecentMessages, roomBeside, sizeOf } from '../../transcript.ts';

export const MAX_CHARS = 120_000;

/** A window grows by so much before its start moves. */
const STRETCH = 1.25;
/** Then it is cut to this part, which leaves it room to grow again. */
const RECUT = 0.75;
const MOST_CHATS = 500;

type Messages = readonly ChatMessage[];

/** The messages that a prompt holds. `openTask` is sent in any case, and may take some of the room. */
export type WindowOf = (convId: string | undefined, messages: Messages, openTask?: Messages) => ChatMessage[];

function stretchedTo(start: string | undefined, messages: Messages, limit: number): ChatMessage[] | undefined {
  let total = 0;
  for (let at = messages.length - 1; start && at >= 0; at--) {
    total += sizeOf(messages[at]);
    if (total > limit) break;
    if (claveMsg(messages[at]) === start) return messages.slice(at);
  }
  return undefined;
}

export function createWindows(): WindowOf {
  const _inicioVentana = new Map<string, string>();

  return (convId, messages, openTask = []) => {
    const room = roomBeside(openTask, messages, MAX_CHARS);
    const fresh = capRecentMessages(messages, room);
    if (!convId) return fresh;
    const start = _inicioVentana.get(convId);
    _inicioVentana.delete(convId);
    if (fresh.length === messages.length) return fresh;

    const recent = stretchedTo(start, messages, STRETCH * room) ?? capRecentMessages(fresh, RECUT * room);
    // No later window could stretch to such a start, and digesting it would hold the main loop.
    if (sizeOf(recent[0]) > STRETCH * room) return recent;
    _inicioVentana.set(convId, claveMsg(recent[0]));
    const [oldest = ''] = _inicioVentana.keys();
    if (_inicioVentana.size > MOST_CHATS) _inicioVentana.delete(oldest);
    return recent;
  };
}
