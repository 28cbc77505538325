import type { View } from '../src/conversations/page/index.ts';
import type { ChatPage } from './chat-page.ts';

/** Plays a view that is not built, and shows it: the manager's as "zuv" on the ground, the board, or the open card. */
export const playView = ({ inside }: Pick<ChatPage, 'inside'>, name: string, level: View['level'] = 'ground') =>
  inside.evaluate(
    ({ conversations: { addView, showView } }, view) => {
      addView({ ...view, element: () => document.createElement('div') });
      showView(view.name);
    },
    { name, level },
  );
