import type { ConversationIndexEntry } from '../src/conversations/records.ts';
import { type ChatScene, chatPages, FOLDER } from './chat-page.ts';

export const OTHER_FOLDER = '/data/dos';

const MESSAGES = [
  { role: 'user', content: 'Hola', ts: 1 },
  { role: 'assistant', content: 'Hecho', ts: 2 },
];

/**
 * Call it once in a test file. It gives a way to open the workspace "Uno" with the chats a, b and c, of which `shown`
 * (null: an empty panel) are loaded. The workspace "Dos" lists the chat d, and "Suelto" has no folder.
 */
export function actionPages() {
  const open = chatPages();
  return async (shown: (string | null)[], moreChats: ChatScene['chats'] = []) => {
    const opened = await open({
      panels: 0,
      chats: [{ id: 'a' }, { id: 'b' }, { id: 'c' }, { id: 'd', folder: OTHER_FOLDER }, ...moreChats],
      spaces: [
        { id: 'w1', name: 'Uno', folder: FOLDER, panels: shown },
        { id: 'w2', name: 'Dos', folder: OTHER_FOLDER, panels: ['d'] },
        { id: 'w3', name: 'Suelto', panels: [] },
      ],
    });
    const { page, api, inside } = opened;
    await api.always('convGet', MESSAGES);
    await inside.evaluate(async ({ conversations: { createPanel, loadConversation, convOf } }, shown) => {
      for (const chat of shown.map(convOf)) {
        const panel = createPanel();
        if (chat) await loadConversation(panel, chat);
      }
    }, shown);

    const panel = (place: number) => page.locator('#panels .messages').nth(place);
    return {
      ...opened,
      panel,
      /** Chooses an entry of a panel's menu by its id. */
      async choose(place: number, entry: string) {
        await panel(place).click({ button: 'right' });
        await page.click(`#${entry}`);
      },
      /** From here on, `convGet` waits for the test. */
      startLoading: (place: number, convId: string) =>
        inside.evaluate(
          ({ conversations: { chatState, loadConversation, convOf } }, { place, convId }) => {
            (window as unknown as { fakeAnswers: Map<string, unknown> }).fakeAnswers.delete('convGet');
            void loadConversation(chatState.panels[place] as never, convOf(convId) as never);
          },
          { place, convId },
        ),
      inView: () => inside.evaluate(({ conversations }) => conversations.chatState.panels.map(({ convId }) => convId)),
      /** The last index that went to the store. */
      savedIndex: async () => ((await api.calls('convSaveMeta')).at(-1)?.[0] ?? []) as ConversationIndexEntry[],
      toast: () => page.textContent('#toast'),
    };
  };
}
