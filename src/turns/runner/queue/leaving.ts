// How a message leaves the queue: page storage has it at once, and keeps it until the disk has it in its chat.
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { QueueEntry } from '../../../conversations/live/turn.ts';

export function removeEntry(host: ChatHost, entry: QueueEntry): void {
  const { panel } = host;
  panel.queue = panel.queue.filter((waiting) => waiting !== entry);
  host.saveQueue();
}

/** For one that is in the history. If the save fails, the next commit does this. */
export async function leaveQueue(host: ChatHost, entry: QueueEntry): Promise<void> {
  // That its chat is stored is enough: a stop or its turn may change the message meanwhile.
  if (await host.saveProven({})) removeEntry(host, entry);
}
