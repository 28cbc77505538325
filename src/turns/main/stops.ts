import { openSlotWait } from '../../agents/main/slots/slot-wait.ts';

/** False as soon as the turn is stopped or all runs are ended: nothing may be launched then. */
export async function mayGoOnAfter(reqId: string | undefined, awaited: Promise<unknown>): Promise<boolean> {
  const wait = openSlotWait(reqId ?? '');
  try {
    await wait.until(awaited);
    return !wait.isStopped();
  } finally {
    wait.close();
  }
}
