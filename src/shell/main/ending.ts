// Getting a page to let go, by ever harder means.
import { attempt, attemptAsync } from '../../base/answer.ts';
import { type Clock, within } from '../../base/clock.ts';
import type { Target } from './browser.ts';
import type { Messages } from './messages.ts';
import { waits } from './waits.ts';

export function happensWithin(clock: Clock, ms: number, work: Promise<unknown>): Promise<boolean> {
  const settled = () => true;
  return within(clock, ms, work.then(settled, settled), false);
}

/** Whether the page finishes `work`. It has time for as long as it keeps talking or listening, up to a limit. */
async function finishes(clock: Clock, messages: Messages, work: Promise<unknown>): Promise<boolean> {
  const deadline = clock.monotonic() + waits.save;
  for (;;) {
    const heard = messages.heard();
    if (await happensWithin(clock, waits.silence, work)) return true;
    const silent = messages.heard() === heard && !messages.keepsPageWaiting();
    if (silent || clock.monotonic() >= deadline) return false;
  }
}

/**
 * Whether the page finishes `work` at all: a script that stands in the way is stopped, so that the work still gets its
 * turn.
 */
export async function finishesSomehow(clock: Clock, { page }: Target, messages: Messages, work: Promise<unknown>) {
  if (await finishes(clock, messages, work)) return true;
  page.tell('Runtime.terminateExecution');
  return happensWithin(clock, waits.pageEnd, work);
}

/** Ends the page's process; `gone` resolves when that is seen. */
export async function endProcess(clock: Clock, target: Target, gone: Promise<void>): Promise<void> {
  const { page, browser, killBrowser } = target;
  page.tell('Page.crash');
  if (await happensWithin(clock, waits.pageEnd, gone)) return;
  // The protocol does not say which process is whose.
  type Processes = { processInfo: { type: string; id: number }[] };
  const found = await attemptAsync(() =>
    within(clock, waits.pageEnd, browser.send<Processes>('SystemInfo.getProcessInfo'), undefined),
  );
  for (const { type, id } of found?.processInfo ?? []) {
    if (type === 'renderer' && id > 0) attempt(() => process.kill(id, 'SIGKILL'));
  }
  if (await happensWithin(clock, waits.pageEnd, gone)) return;
  // The browser itself is stuck, as it can be after a page's process was killed in the middle of a crash.
  killBrowser();
  await happensWithin(clock, waits.pageEnd, gone);
}
