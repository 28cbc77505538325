// What stands in the composers, so that a new start of the server brings it back.
import { isRecord, recordOf, recordsOf } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import type { Attachment } from '../../../chat/records.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';
import type { PagePorts } from './ports.ts';

const KEY = 'zuvWebDrafts';
const MANAGER = 'zuv';
const CHAT = 'conv:';

interface Draft {
  text: string;
  attachments: Attachment[];
}

export function createDrafts({ storage, panels, isOwn, hostOf, isChatGone, drawAttachments }: PagePorts) {
  /** The chat whose draft each panel got last: text typed since is never written over. */
  const restored = new WeakMap<ChatPanel, string>();
  /** What was stored last, of the panels that were there. */
  let noted = '';

  /** The loop agent's chat has none. */
  function keyOf(panel: ChatPanel): string | undefined {
    if (isOwn(panel)) return hostOf(panel).mode === 'manager' ? MANAGER : undefined;
    return panel.convId ? CHAT + panel.convId : undefined;
  }

  const keyed = () =>
    panels().flatMap((panel) => {
      const key = panel._hydrating ? undefined : keyOf(panel);
      return key ? [[panel, key] as const] : [];
    });

  function draftOf(panel: ChatPanel): Draft {
    return {
      // The manager's composer keeps its text by itself.
      text: isOwn(panel) ? '' : panel.input.value,
      attachments: panel.attachments.map(({ name, path }) => ({ name, path })),
    };
  }

  function read(): Record<string, unknown> {
    const text = readStored(storage, KEY);
    const drafts: unknown = text ? JSON.parse(text) : {};
    if (!isRecord(drafts)) throw new Error('Estado de borradores inválido');
    return drafts;
  }

  function restore(panel: ChatPanel, stored: unknown): void {
    const { text, attachments } = recordOf(stored);
    if (!panel.input.value && typeof text === 'string') panel.input.value = text;
    const files = recordsOf(attachments).flatMap(({ name, path }) =>
      typeof name === 'string' && typeof path === 'string' ? [{ name, path }] : [],
    );
    if (panel.attachments.length === 0 && files.length > 0) drawAttachments(panel, files);
  }

  return {
    restore(): void {
      const fresh = keyed().filter(([panel, key]) => restored.get(panel) !== key);
      if (fresh.length === 0) return;
      const drafts = read();
      for (const [panel, key] of fresh) {
        restore(panel, drafts[key]);
        restored.set(panel, key);
      }
    },

    /** False when page storage refused. The drafts of chats that are not on screen stay as long as those. */
    remember(): boolean {
      const now = keyed().map(([panel, key]) => [key, draftOf(panel)] as const);
      const text = JSON.stringify(now);
      if (text === noted) return true;
      const drafts = read();
      for (const key of Object.keys(drafts)) {
        if (key.startsWith(CHAT) && isChatGone(key.slice(CHAT.length))) delete drafts[key];
      }
      for (const [key, draft] of now) {
        if (draft.text || draft.attachments.length > 0) drafts[key] = draft;
        else delete drafts[key];
      }
      if (!writeStored(storage, KEY, JSON.stringify(drafts))) return false;
      noted = text;
      return true;
    },
  };
}
