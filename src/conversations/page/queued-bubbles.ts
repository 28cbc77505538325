import { antesDeLaCola } from '../../chat/page/index.ts';
import type { ChatHost } from '../live/host.ts';
import type { QueueEntry } from '../live/turn.ts';
import { outside } from './panels/outside.ts';
import type { ChatPanel, DrawnQueueEntry } from './panels/panel.ts';
import { addBubble, noteStored } from './record/draw.ts';

/** The messages that wait, as a chat shows them. A hidden one has no bubble. */
export function queuedBubbles(
  panel: ChatPanel,
): Pick<ChatHost, 'drawQueued' | 'lockQueued' | 'redrawQueued' | 'releaseQueued' | 'removeQueued'> {
  const bubbleOf = (entry: QueueEntry) => (entry as DrawnQueueEntry).el ?? null;
  function drawQueued(entry: QueueEntry): void {
    const drawn = entry as DrawnQueueEntry;
    drawn.el = null;
    if (entry.msg._hidden) return;
    drawn.el = addBubble(panel, { ...entry.msg, role: 'user' });
    drawn.el.classList.add('queued');
    outside.turns.addSteerBtn(panel, drawn.el, entry.msg);
  }
  return {
    drawQueued,
    redrawQueued(entry) {
      const before = bubbleOf(entry);
      if (!before) return;
      drawQueued(entry);
      before.replaceWith(bubbleOf(entry) ?? '');
    },
    lockQueued(entry, locked) {
      for (const button of bubbleOf(entry)?.querySelectorAll<HTMLButtonElement>('.queue-row button') ?? []) {
        button.disabled = locked;
      }
    },
    releaseQueued(entry) {
      const bubble = bubbleOf(entry);
      if (!bubble?.classList.contains('queued')) return;
      bubble.querySelector('.queue-row')?.remove();
      bubble.classList.remove('queued');
      noteStored(bubble, entry.msg);
      antesDeLaCola(panel.messages, bubble);
    },
    removeQueued: (entry) => bubbleOf(entry)?.remove(),
  };
}
