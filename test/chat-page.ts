import { afterAll, beforeAll } from 'vitest';
import type * as accounts from '../src/accounts/page/index.ts';
import type * as app from '../src/app/page.ts';
import type * as board from '../src/board/page/index.ts';
import type * as find from '../src/chat/page/find/index.ts';
import type * as chat from '../src/chat/page/index.ts';
import type * as conversations from '../src/conversations/page/index.ts';
import type { ChatPanel } from '../src/conversations/page/index.ts';
import type { ChatMessage, Conversation, ConversationIndexEntry, QueuedMessage } from '../src/conversations/records.ts';
import type * as loops from '../src/loops/page/index.ts';
import type * as manager from '../src/manager/page/index.ts';
import type * as settings from '../src/settings/page/index.ts';
import type * as sharing from '../src/sharing/page/index.ts';
import type { SkillEntry } from '../src/skills/channels.ts';
import type * as turns from '../src/turns/page/index.ts';
import type * as ui from '../src/ui/page/index.ts';
import type * as workspaces from '../src/workspaces/page/index.ts';
import type { Workspace } from '../src/workspaces/records.ts';
import { type OpenPage, type PageBench, startPageBench } from './page.ts';

interface Features {
  accounts: typeof accounts;
  app: typeof app;
  board: typeof board;
  chat: typeof chat;
  conversations: typeof conversations;
  find: typeof find;
  loops: typeof loops;
  manager: typeof manager;
  settings: typeof settings;
  sharing: typeof sharing;
  turns: typeof turns;
  ui: typeof ui;
  workspaces: typeof workspaces;
}

/** The chat that each panel in view shows, null for none. Every `convGet` is answered at once, with two messages. */
type Shown = (string | null)[];

export interface ChatScene {
  /** A chat goes on by itself after its load, with a cut task or with its stored queue. */
  resumes?: true;
  /** Or the number of empty ones, one when absent; then `convGet` waits for the test. */
  panels?: Shown | number;
  /** The index; `CHATS` when absent. */
  chats?: (Partial<ConversationIndexEntry> & { id: string })[];
  /** The first is in view. When absent: "Uno" with the chats a, b and c, "Dos" with d, and "Suelto" without a folder. */
  spaces?: Workspace[];
  /** Page storage as the features find it when they start. */
  stored?: Record<string, string>;
  /** Those that are installed. */
  skills?: Partial<SkillEntry>[];
  webMode?: boolean;
}

export const FOLDER = '/data/uno';
export const OTHER_FOLDER = '/data/dos';

export const CHATS = [{ id: 'a' }, { id: 'b' }, { id: 'c' }, { id: 'd', folder: OTHER_FOLDER }];

export const TWO_SPACES = ['w1', 'w2'].map((id) => ({ id, name: id, folder: `/data/${id}`, panels: [] }));

/** The user and the agent in turn. */
export const talk = (...texts: string[]) =>
  texts.map((content, at): ChatMessage => ({ role: at % 2 ? 'assistant' : 'user', content }));

export const queued = (text: string): QueuedMessage => ({ role: 'user', content: text, text, ts: 1, _qid: text });

const MESSAGES = talk('Hola', 'Hecho').map((message, at) => ({ ...message, ts: at + 1 }));

const SAVES = ['convUpsert', 'convUpsertSync', 'convSaveMeta', 'convDelete'] as const;

/** What a test does with panels, each told by its place in view, and what it reads. */
function driven(opened: OpenPage<Features>) {
  const { inside, api, page } = opened;

  const panel = (at: number) => page.locator('#panels .messages').nth(at);

  /** The load waits for the test's `convGet`. Its outcome is the place of the panel that it answered, else its answer. */
  async function startLoad(at: number, id: string) {
    const load = await inside.evaluateHandle(
      ({ conversations: { chatState, convOf, loadConversation } }, { at, id }) => {
        const outcome = loadConversation(chatState.panels[at] as ChatPanel, convOf(id) as never);
        return { outcome: outcome.then((panel) => panel && chatState.panels.indexOf(panel)) };
      },
      { at, id },
    );
    return () => load.evaluate(({ outcome }) => outcome);
  }

  return {
    ...opened,
    panel,
    startLoad,
    async load(at: number, id: string, messages: unknown) {
      const outcome = await startLoad(at, id);
      await api.answer('convGet', messages);
      return outcome();
    },
    /** Chooses an entry of a panel's menu by its id. */
    async choose(at: number, entry: string) {
      await panel(at).click({ button: 'right' });
      await page.click(`#${entry}`);
    },
    act: (action: 'closePanel' | 'deleteChat' | 'duplicateChat' | 'persistConversation', at: number) =>
      inside.evaluate(
        ({ conversations }, { action, at }) =>
          void conversations[action](conversations.chatState.panels[at] as ChatPanel),
        { action, at },
      ),
    set: (at: number, fields: Partial<ChatPanel>) =>
      inside.evaluate(
        ({ conversations }, [at, fields]) =>
          void Object.assign(conversations.chatState.panels[at] as ChatPanel, fields),
        [at, fields as object] as const,
      ),
    /** Says something as any sender does: into the history, then a save. */
    say: (at: number, content: string) =>
      inside.evaluate(
        ({ conversations: { chatState, persistConversation } }, { at, content }) => {
          const panel = chatState.panels[at] as ChatPanel;
          panel.history.push({ role: 'user', content });
          void persistConversation(panel);
        },
        { at, content },
      ),
    undo: () => inside.evaluate(({ conversations }) => conversations.runUndo()),
    enter: (wsId: string) => inside.evaluate(({ workspaces }, id) => workspaces.openWorkspace(id), wsId),
    inView: () => inside.evaluate(({ conversations }) => conversations.chatState.panels.map(({ convId }) => convId)),
    /** Each panel as "chat: history | queue". */
    panels: () =>
      inside.evaluate(({ conversations }) =>
        conversations.chatState.panels.map(({ convId, _layoutConvId, history, queue }) => {
          const chat = `${convId ?? ''}${_layoutConvId ? `→${_layoutConvId}` : ''}`;
          const waiting = queue.length > 0 ? ` | ${queue.map(({ msg }) => msg.text)}` : '';
          return chat || history.length > 0 ? `${chat}: ${history.map(({ content }) => content)}${waiting}`.trim() : '';
        }),
      ),
    /** Each plain save as "chat: messages". */
    async saves() {
      const records = (await api.calls('convUpsert')).map(([record]) => record as Conversation);
      return records.map(({ id, messages = [] }) => `${id}: ${messages.map(({ content }) => content)}`);
    },
    /** The last index that went to the store. */
    savedIndex: async () => ((await api.calls('convSaveMeta')).at(-1)?.[0] ?? []) as ConversationIndexEntry[],
    stored: (key: string) => page.evaluate((key) => JSON.parse(localStorage.getItem(key) ?? 'null'), key),
    toast: () => page.locator('#toast').textContent(),
  };
}

export type ChatPage = ReturnType<typeof driven>;

/**
 * Call it once in a test file. It gives a way to open the chat view with every feature started and no boot; a list
 * stands for a scene with these panels. Saves succeed at once; every other call of `api` waits for the test.
 * A test plays a feature that is not built by assigning to a member of `app.neighbours`, as `….turns.maybeResume`.
 */
export function chatPages(): (scene?: ChatScene | Shown) => Promise<ChatPage> {
  let bench: PageBench<Features>;
  beforeAll(async () => {
    bench = await startPageBench([
      'accounts',
      'app',
      'board',
      'chat',
      'conversations',
      'find',
      'loops',
      'manager',
      'settings',
      'sharing',
      'turns',
      'ui',
      'workspaces',
    ]);
  });
  afterAll(() => bench?.close());

  return async (wanted = {}) => {
    const scene: ChatScene = Array.isArray(wanted) ? { panels: wanted } : wanted;
    const { panels = 1, chats = CHATS, stored = {}, resumes = false } = scene;
    const shown = Array.isArray(panels) ? panels : Array<null>(panels).fill(null);
    const opened = await bench.open(scene);
    for (const member of SAVES) await opened.api.always(member, { ok: true });
    // Every request's context tells of the skills.
    await opened.api.always('zuvRoot', { root: '/data', skills: '/data/.zuv/skills' });
    await opened.api.always('skillsList', scene.skills ?? []);
    // The workspaces are the user's own.
    await opened.api.always('wsMeet', []);
    if (panels === shown) await opened.api.always('convGet', MESSAGES);
    const desk = {
      stored,
      resumes,
      shown,
      index: chats.map((chat) => ({ title: chat.id, titleCustom: false, updatedAt: 1, folder: FOLDER, ...chat })),
      spaces: scene.spaces ?? [
        { id: 'w1', name: 'Uno', folder: FOLDER, panels: shown },
        { id: 'w2', name: 'Dos', folder: OTHER_FOLDER, panels: ['d'] },
        { id: 'w3', name: 'Suelto', panels: [] },
      ],
    };
    await opened.inside.evaluate(async ({ app, conversations, ui, workspaces, context }, desk) => {
      for (const [key, value] of Object.entries(desk.stored)) context.storage.setItem(key, value);
      app.startFeatures(context, app.neighbours);
      if (!desk.resumes)
        Object.assign(app.neighbours.turns, { maybeResume() {}, resumeOpened() {}, panelDrainOne() {} });
      Object.assign(conversations.chatState, { conversations: desk.index, _convsLoaded: true });
      Object.assign(workspaces.workspaceState, { WORKSPACES: desk.spaces, activeWsId: desk.spaces[0]?.id });
      workspaces.newcomers.meet();
      ui.applyLabels();
      ui.hide(ui.$('login'));
      ui.show(conversations.chatView());
      for (const entry of desk.shown.map(conversations.convOf)) {
        const panel = conversations.createPanel();
        if (entry) await conversations.loadConversation(panel, entry);
      }
    }, desk);
    return driven(opened);
  };
}
