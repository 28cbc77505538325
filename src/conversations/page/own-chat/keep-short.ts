// A long chat in page storage gives its oldest part to the chats of the history.
import { attemptAsync } from '../../../base/answer.ts';
import { readStored } from '../../../base/storage.ts';
import { type ArchivePorts, createArchive, type LongChat, type StoredPart } from '../../record/archive/index.ts';
import { checkpointKey } from '../../record/sent.ts';
import type { ChatMessage } from '../../records.ts';
import { convOf } from '../panels/chat-index.ts';
import { hostOf } from '../panels/hosts.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';
import { onItsWay } from '../panels/store-calls.ts';
import { drawApart, messageOf } from '../record/draw.ts';
import { isBeingRead, undrawAll } from './forget.ts';

async function storePart({ messages, ...part }: StoredPart): Promise<void> {
  const { api } = outside;
  const entry = {
    ...part,
    titleCustom: true,
    // Where its agent works. No workspace has that folder, so the history of each lists the chat.
    folder: (await attemptAsync(() => api.zuvRoot()))?.root ?? null,
    lastError: '',
    // It is opened to be read.
    userStopped: 1 as const,
  };
  // Listed before it is sent: an index that is saved while the answer is on its way would delete it.
  if (!convOf(part.id)) chatState.conversations.push(entry);
  const answer = await attemptAsync(() => onItsWay(api.convUpsertSync({ ...entry, messages })));
  if (!answer) chatState.conversations = chatState.conversations.filter(({ id }) => id !== part.id);
}

function openPorts(): ArchivePorts {
  const { api, clock } = outside;
  // What the file does not take waits in the profile, and the store answers as if it were there.
  const file = { isThere: true, takesAll: true };
  api.onRootState(({ there }) => {
    file.isThere = there;
  });
  api.onStoreTrouble(({ trouble }) => {
    if (trouble !== 'replaced') file.takesAll = trouble === null;
  });
  return {
    clock,
    isStoreWell: () => chatState._convsLoaded && file.isThere && file.takesAll,
    isListed: (id) => convOf(id) !== undefined,
    store: storePart,
    async readBack(id) {
      const answer = await api.convExistsSync(id);
      return (answer.ok && answer.conversation?.messages) || undefined;
    },
  };
}

/** Draws a message behind the greeting, which is in no history. */
function drawFirst(panel: ChatPanel, message: ChatMessage): void {
  const { _allMsgs: all, _renderStart: start = 0 } = panel;
  if (!all) return;
  all.splice(1, 0, message);
  if (start > 1) {
    panel._renderStart = start + 1;
  } else {
    const next = [...panel.messages.children].find((element) => messageOf(element) === all[2]);
    next?.before(drawApart(panel, message) ?? '');
  }
}

const isIdle = ({ busy, _finalizing, _queueCommitting, _lineaEspera }: ChatPanel) =>
  !(busy || _finalizing || _queueCommitting || _lineaEspera);

/** What only the chat's own feature knows. */
type OwnChatFacts = Pick<LongChat, 'title' | 'room' | 'storedLength'> & Partial<Pick<LongChat, 'cardNames'>>;

/** Keeps a chat short from now on. Comes once the chat has its host. */
export function keepShort(panel: ChatPanel, facts: OwnChatFacts): void {
  const host = hostOf(panel);
  const recoveryCopy = checkpointKey(host.keys().turn ?? '');
  const archive = createArchive(openPorts(), {
    cardNames: () => [],
    ...facts,
    history: host.history(),
    isAtRest() {
      const isRestored = panel._allMsgs !== undefined && readStored(outside.storage, recoveryCopy) === null;
      return isRestored && isIdle(panel) && !isBeingRead(panel);
    },
    redraw(lost, notice) {
      undrawAll(panel, lost);
      drawFirst(panel, notice);
    },
    save: host.save,
  });
  archive.start();
}
