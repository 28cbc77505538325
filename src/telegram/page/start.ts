/*
 * Connects the phones to the page. `start` builds them, puts them into the shared `outside` object
 * and then sets phones and window going; the other exports look there when called, so they work
 * only after `start`.
 */
import type { PageContext } from '../../bridge/page/index.ts';
import { liveChats, type Neighbours } from '../../conversations/page/index.ts';
import { runnerParts } from '../../turns/page/index.ts';
import { showToast } from '../../ui/page/index.ts';
import { createPhones } from '../phones.ts';
import { outside } from './outside.ts';
import { openTelegramModal, showUncertain, startWindow } from './window.ts';

export const telegramView: Neighbours['telegram'] = {
  openWindow: () => void openTelegramModal(),
  turnOver: (host) => outside.phones.turnOver(host),
};

/** Hears that the manager's chat is back, with its history and its queue. */
export const tgReady = () => outside.phones.tgReady();

export function start(context: PageContext): void {
  const phones = createPhones({
    ...context,
    // A function, so the chat is looked up at each call.
    manager: () => liveChats()[0],
    queue: () => runnerParts().queue,
    toast: showToast,
    showUncertain,
  });
  // Has to come before `startWindow`, which reads `api` from `outside` at once.
  Object.assign(outside, context, { phones });
  phones.start();
  startWindow();
}
