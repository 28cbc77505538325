// The chats that stand beside the manager's board and not in the grid: the manager's and the loop agent's.
import { _sinOpenCode } from '../../../accounts/catalog/retired.ts';
import { readStored } from '../../../base/storage.ts';
import { beforeLeaving } from '../../../shell/page/index.ts';
import { create, kbCtxMenu } from '../../../ui/page/index.ts';
import { openDraft } from '../../record/stored-draft.ts';
import { blankPanel, wireChat } from '../grid/create-panel.ts';
import { offerChatMenu } from '../grid/right-click.ts';
import { openModelChooser } from '../model/choice.ts';
import { tellUnsaved } from '../panels/drafts.ts';
import { addChat, type OwnChat } from '../panels/hosts.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { takeKeptDraft } from '../record/drafts.ts';
import { readQueue } from './restore.ts';

/** Brings back the words that the user had begun to write, and stores them under `key` from now on. */
function keepDraft(panel: ChatPanel, key: string): void {
  const { input } = panel;
  const draft = openDraft(outside, key, tellUnsaved);
  input.value = draft.stored;
  input.addEventListener('input', () => draft.change(input.value));
  beforeLeaving(draft.flush);
  takeKeptDraft(panel);
}

/** Gives the chat the model that is stored under `key`, and its menu the choice of another. */
function offerModels(panel: ChatPanel, key: string, label: string): void {
  panel.model = _sinOpenCode(readStored(outside.storage, key) ?? '') || null;
  offerChatMenu(panel.el, (x, y) => kbCtxMenu(x, y, [{ label, fn: () => openModelChooser(panel, x, y) }]));
}

/** How such a chat looks, and the ids of its parts. */
interface OwnChatLook {
  title: string;
  placeholder: string;
  messages: string;
  input: string;
  sendBtn: string;
  attachs: string;
}

/** Makes the panel of such a chat. It fills `panel`, which other features have imported before there is a page. */
export function makeOwnPanel(panel: ChatPanel, look: OwnChatLook): void {
  Object.assign(panel, blankPanel());
  panel.el.classList.add('zuv-chat');
  panel.el.prepend(create('h2', { className: 'zuv-chat-title' }, look.title));
  panel.messages.ariaLabel = look.title;
  panel.input.placeholder = look.placeholder;
  for (const part of ['messages', 'input', 'sendBtn', 'attachs'] as const) panel[part].id = look[part];
}

interface OwnChatMemory {
  /** The names under which page storage keeps its model and its draft. */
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
