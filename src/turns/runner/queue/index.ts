import { contentWith } from '../../attachment-note.ts';
import type { Parts, Queue } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createQueue({ clock }: RunnerPorts, parts: Parts): Queue {
  return {
    async sendMessage(host) {
      const draft = host.draft();
      const text = draft.text.trim();
      if (!text && draft.attachments.length === 0) return { sent: false, reason: 'empty' };
      const { attachments } = draft;
      host.clearDraft();
      host.acceptEarlierLines();
      parts.stops.clearUserStopped(host);
      const content = contentWith(text, attachments);
      const message = { role: 'user', content, text, attachments, ts: clock.now() } as const;
      host.history().push(message);
      void host.save();
      host.draw(message);
      host.saveLayout();
      parts.runs.start(host, { automatic: false });
      return { sent: true, queued: false, reqId: host.panel.reqId ?? null };
    },
    sendInjectedMessage: async () => ({ sent: false, reason: 'empty' }),
    panelDrainOne: async () => false,
    panelQueueCommitToHistory: async () => ({ ok: true, added: 0, automaticOnly: true }),
    steerNow() {},
    dropQueued() {},
    devuelveLoteViejo: () => false,
  };
}
