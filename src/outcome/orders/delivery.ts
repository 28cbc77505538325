// One agent's words on their way into another one's chat.
import { attemptAsync } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import { MINUTE } from '../../base/durations.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { isTooMany, relaysOf } from '../relays.ts';
import type { AgentWorld } from './world.ts';

/** For a chat that is still opening. The sender's own next messages wait as long. */
const PATIENCE = MINUTE;

const REFUSALS: Record<string, string> = {
  user_stopped: 'the user has stopped that chat',
  folder_blocked: 'the folder of its workspace is not there',
  delivery_claim_lost: 'that chat was closed meanwhile',
  not_stored: 'it could not be stored',
};

export interface Delivered {
  /** Why the chat never gets the message. */
  refusal?: string;
  /** It has the message, which only its user may let go on. */
  waits?: boolean;
}

/** `from` is the chat whose turn writes. */
export async function deliver(
  { clock, sendInjectedMessage }: AgentWorld,
  from: ChatHost,
  to: ChatHost,
  text: string,
): Promise<Delivered> {
  const relays = relaysOf(from) + 1;
  let isTooLate = false;
  const stopWaiting = clock.after(PATIENCE, () => {
    isTooLate = true;
  });
  const sending = attemptAsync(() => sendInjectedMessage(to, text, { guard: () => !isTooLate, relays }));
  const answer = await within(clock, PATIENCE, sending, undefined);
  stopWaiting();
  if (answer?.sent) return { waits: isTooMany(relays) };
  if (isTooLate) return { refusal: 'that chat did not open' };
  return { refusal: REFUSALS[answer?.reason ?? ''] ?? 'that chat took no message' };
}
