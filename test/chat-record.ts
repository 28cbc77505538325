// Drives and reads the panels of a chat page by their place in view.
import type { ChatPanel } from '../src/conversations/page/index.ts';
import type { ChatMessage, Conversation, QueuedMessage } from '../src/conversations/records.ts';
import { type ChatPage, type ChatScene, chatPages } from './chat-page.ts';

/** The user and the agent in turn. */
export const talk = (...texts: string[]) =>
  texts.map((content, at): ChatMessage => ({ role: at % 2 ? 'assistant' : 'user', content }));

export const queued = (text: string): QueuedMessage => ({ role: 'user', content: text, text, ts: 1, _qid: text });

export const TWO_SPACES = ['w1', 'w2'].map((id) => ({ id, name: id, folder: `/data/${id}`, panels: [] }));

function driver(opened: ChatPage) {
  const { inside, api, page } = opened;

  /** The load waits for the test's `convGet`. Its outcome is the place of the panel that it answered, else its answer. */
  async function startLoad(at: number, id: string) {
    const load = await inside.evaluateHandle(
      ({ conversations: { chatState, convOf, loadConversation } }, { at, id }) => ({
        outcome: loadConversation(chatState.panels[at] as ChatPanel, convOf(id) as never).then(
          (panel) => panel && chatState.panels.indexOf(panel),
        ),
      }),
      { at, id },
    );
    return () => load.evaluate(({ outcome }) => outcome);
  }

  return {
    ...opened,
    startLoad,
    async load(at: number, id: string, messages: unknown) {
      const outcome = await startLoad(at, id);
      await api.answer('convGet', messages);
      return outcome();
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
    /** As any sender does: into the history, then a save. */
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
    /** Each as "chat: history | queue". */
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
    stored: (key: string) => page.evaluate((key) => JSON.parse(localStorage.getItem(key) ?? 'null'), key),
    toast: () => page.locator('#toast').textContent(),
  };
}

/** As `chatPages`, with the chats "a", "b" and "c" in the index. */
export function recordPages() {
  const open = chatPages();
  return async (scene: ChatScene = {}) =>
    driver(await open({ chats: ['a', 'b', 'c'].map((id) => ({ id })), ...scene }));
}
