// One agent's words on their way into another one's chat.
import { attemptAsync } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import { MINUTE } from '../../base/durations.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { AgentWorld } from './world.ts';

/** For a chat that is still opening. The sender's own next messages wait as long. */
const PATIENCE = MINUTE;

const REFUSALS: Record<string, string> = {
  user_stopped: 'the user has stopped that chat',
  folder_blocked: 'the folder of its workspace is not there',
  delivery_claim_lost: 'that chat was closed meanwhile',
  not_stored: 'it could not be stored',
};

/** Answers nothing once the chat has the message, else why it never gets it. */
export async function deliver(
  { clock, sendInjectedMessage }: AgentWorld,
  to: ChatHost,
  text: string,
): Promise<string | undefined> {
  let isTooLate = false;
  const stopWaiting = clock.after(PATIENCE, () => {
    isTooLate = true;
  });
  const sending = attemptAsync(() => sendInjectedMessage(to, text, { guard: () => !isTooLate }));
  const answer = await within(clock, PATIENCE, sending, undefined);
  stopWaiting();
  if (answer?.sent) return undefined;
  return isTooLate ? 'that chat did not open' : (REFUSALS[answer?.reason ?? ''] ?? 'that chat took no message');
}
