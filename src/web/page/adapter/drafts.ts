// What stands in the composers, so that a new start of the server brings it back.
import { isRecord, recordOf, recordsOf, textOf } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import type { Attachment } from '../../../chat/records.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';
import type { PagePorts } from './ports.ts';

const KEY = 'zuvWebDrafts';
const MANAGER = 'zuv';
const CHAT = 'conv:';
/** Followed by a workspace: a list for its panels whose chat has no name yet, in their order. */
const NEW = 'new:';

interface Draft {
  text: string;
  attachments: Attachment[];
}

const isFilled = ({ text, attachments }: Draft) => text !== '' || attachments.length > 0;

function draftFrom(stored: unknown): Draft {
  const { text, attachments } = recordOf(stored);
  const files = recordsOf(attachments).flatMap(({ name, path }) =>
    typeof name === 'string' && typeof path === 'string' ? [{ name, path }] : [],
  );
  return { text: textOf(text), attachments: files };
}

export function createDrafts(ports: PagePorts) {
  const { storage, panels, isOwn, hostOf, workspaceOf, isChatGone, drawAttachments } = ports;
  /** The key whose draft each panel got last: text typed since is never written over. */
  const restored = new WeakMap<ChatPanel, string>();
  /** Their chats have had a panel in this run. Since then the page keeps what stands there, and may have newer words. */
  const seen = new Set<string>();
  /** What the last run left under each `NEW` key, until a panel takes it. */
  const waiting = new Map<string, Draft[]>();
  /** What was stored last, of the panels that were there. */
  let noted = '';

  /** The loop agent's chat has none. */
  function keyOf(panel: ChatPanel): string | undefined {
    if (isOwn(panel)) return hostOf(panel).mode === 'manager' ? MANAGER : undefined;
    return panel.convId ? CHAT + panel.convId : NEW + workspaceOf(panel);
  }

  /** The page has yet to give it the words that it keeps for the chat. */
  const isLoading = ({ _hydrating, convId, _layoutConvId }: ChatPanel) => _hydrating || (!convId && _layoutConvId);

  const keyed = () =>
    panels().flatMap((panel) => {
      const key = isLoading(panel) ? undefined : keyOf(panel);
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

  /** Behind whatever stands there by now, or the next save would lose it. The page may have put it there already. */
  function fill(panel: ChatPanel, { text, attachments }: Draft): void {
    const { input, attachments: files } = panel;
    if (!input.value.includes(text)) input.value = [input.value, text].filter(Boolean).join('\n');
    const missing = attachments.filter(({ path }) => !files.some((file) => file.path === path));
    if (missing.length > 0) drawAttachments(panel, [...files, ...missing]);
  }

  /** Each is given out once: what stood in a panel that was closed must not turn up in the next new one. */
  function takeNew(panel: ChatPanel, key: string, stored: unknown): Draft | undefined {
    const left = waiting.get(key) ?? recordsOf(stored).map(draftFrom);
    waiting.set(key, left);
    return isFilled(draftOf(panel)) ? undefined : left.shift();
  }

  function restore(): void {
    const fresh = keyed().filter(([panel, key]) => restored.get(panel) !== key);
    if (fresh.length === 0) return;
    const drafts = read();
    for (const [panel, key] of fresh) {
      const draft = key.startsWith(NEW) ? takeNew(panel, key, drafts[key]) : draftFrom(drafts[key]);
      const isKept = seen.has(key) && isFilled(draftOf(panel));
      if (draft && !isKept) fill(panel, draft);
      restored.set(panel, key);
      seen.add(key);
    }
    // The empty ones only kept the others in their places.
    for (const [key, left] of waiting) waiting.set(key, left.filter(isFilled));
  }

  return {
    restore,

    /** False when page storage refused. The drafts of chats that are not on screen stay as long as those. */
    remember(): boolean {
      // A panel that has come meanwhile must not store an empty draft over its own.
      restore();
      const now = keyed().map(([panel, key]) => [key, draftOf(panel)] as const);
      const text = JSON.stringify(now);
      if (text === noted) return true;
      const drafts = read();
      for (const key of Object.keys(drafts)) {
        if (key.startsWith(CHAT) && isChatGone(key.slice(CHAT.length))) delete drafts[key];
      }
      for (const [key, draft] of now) {
        if (waiting.has(key)) continue;
        if (isFilled(draft)) drafts[key] = draft;
        else delete drafts[key];
      }
      for (const [key, left] of waiting) {
        const all = [...now.flatMap(([of, draft]) => (of === key ? [draft] : [])), ...left];
        if (all.some(isFilled)) drafts[key] = all;
        else delete drafts[key];
      }
      if (!writeStored(storage, KEY, JSON.stringify(drafts))) return false;
      noted = text;
      return true;
    },
  };
}
