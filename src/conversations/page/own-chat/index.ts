// The chats that stand beside the manager's board and not in the grid: the manager's and the loop agent's.
import { create } from '../../../ui/page/index.ts';
import { blankPanel, wireChat } from '../grid/index.ts';
import { addChat, type OwnChat } from '../hosts.ts';
import type { ChatPanel } from '../panel.ts';
import { keepDraft } from './draft.ts';
import { offerModels } from './model.ts';
import { readQueue } from './restore.ts';

export { isBeingRead, undrawAll } from './forget.ts';
export { keepShort } from './keep-short.ts';
export { restoreOwnChat, resumeOwnChat } from './restore.ts';

/** How it looks, and the ids of its parts. */
interface OwnChatLook {
  title: string;
  placeholder: string;
  messages: string;
  input: string;
  sendBtn: string;
  attachs: string;
}

/** Fills `panel`, which other features have imported before there is a page. */
export function makeOwnPanel(panel: ChatPanel, look: OwnChatLook): void {
  Object.assign(panel, blankPanel());
  panel.el.classList.add('zuv-chat');
  panel.el.prepend(create('h2', { className: 'zuv-chat-title' }, look.title));
  panel.messages.ariaLabel = look.title;
  panel.input.placeholder = look.placeholder;
  for (const part of ['messages', 'input', 'sendBtn', 'attachs'] as const) panel[part].id = look[part];
}

interface OwnChatMemory {
  /** Their names in page storage. */
  model: string;
  draft: string;
  /** What the menu calls the choice of its model. */
  chooseModel: string;
}

export function startOwnChat(host: OwnChat, { model, draft, chooseModel }: OwnChatMemory): void {
  const { panel } = host;
  addChat(host);
  readQueue(panel);
  offerModels(panel, model, chooseModel);
  wireChat(panel);
  keepDraft(panel, draft);
  // The next words are meant for the chat that was clicked. A key on a control leaves the focus there.
  panel.el.addEventListener('click', ({ detail }) => detail > 0 && host.focus());
}
