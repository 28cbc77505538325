// Cards at work, without a window: the real rules of the board, the whole runner, a scripted engine and a clock that
// the test moves.
import { parseKbTaskText } from '../src/board/page/embeds/task-text.ts';
import type { KanbanCard } from '../src/board/records.ts';
import { createCards } from '../src/cards/index.ts';
import type { CardPorts } from '../src/cards/ports.ts';
import type { ChatHost } from '../src/conversations/live/host.ts';
import { troubleOf } from '../src/conversations/record/derive.ts';
import type { ChatMessage, ConversationIndexEntry } from '../src/conversations/records.ts';
import { storedManagerChat } from '../src/manager/chat/host.ts';
import type { Workspace } from '../src/workspaces/records.ts';
import { openCardBoard } from './card-board.ts';
import { memoryChat } from './chat-host.ts';
import { manualClock } from './clock.ts';
import { memoryStorage, openRunner, type Scripted } from './runner.ts';

type Chat = ReturnType<typeof memoryChat>;

export interface CardScene {
  /** The live agents' chats, in the workspace "w1" unless `spaces` says otherwise. Each is a chat id and its history. */
  agents?: Record<string, ChatMessage[]>;
  /** The first is in view. */
  spaces?: Workspace[];
  /** Replaces single ports. */
  ports?: Partial<CardPorts>;
  runner?: Scripted;
}

/** `cards` is the list that the board holds: what a test adds to it is on the board at once. */
export function openCards(cards: KanbanCard[] = [], { agents = {}, spaces, ports, runner = {} }: CardScene = {}) {
  const clock = manualClock();
  const storage = runner.storage ?? memoryStorage();
  const { board, order, ports: boardPorts } = openCardBoard(cards, clock);
  Object.assign(board, { parseKbTaskText });
  const confirmed: string[] = [];
  const toasts: string[] = [];
  const aborted: [reqId: string, reason: string][] = [];
  const kbConfirmaLineaDeTarjetas = (line: string) => void confirmed.push(line);

  const chats = new Map<string, Chat>();
  const index: ConversationIndexEntry[] = [];
  const workspaces = spaces ?? [{ id: 'w1', name: 'Uno', folder: '/data/uno', panels: Object.keys(agents) }];

  const opened = openRunner(
    {
      ...runner,
      storage,
      board,
      cards: { kbEnRevision: ({ column }) => column === 'review' },
      cardLines: {
        kbConfirmaLineaDeTarjetas,
        lineaSinGuardar: (...given) => parts.lines.lineaSinGuardar(...given),
        reintentaGuardarLinea: (...given) => parts.lines.reintentaGuardarLinea(...given),
        kbLineasPendientes: (host) => void parts.lines.kbLineasPendientes(host),
      },
      toast: (text) => void toasts.push(text),
    },
    clock,
  );

  /** One that is open in a panel. */
  function addAgent(id: string, history: ChatMessage[] = [], title = id): Chat {
    const chat = opened.chat(history, id);
    chats.set(id, chat);
    index.push({ id, title, titleCustom: true, updatedAt: clock.now(), folder: '/data/uno' });
    return chat;
  }
  for (const [id, history] of Object.entries(agents)) addAgent(id, history);

  const zuvHistory: ChatMessage[] = [];
  const ofManager = memoryChat([], null, clock, storage);
  const manager: ChatHost = {
    ...ofManager.host,
    ...storedManagerChat(storage, ofManager.panel, zuvHistory),
    mode: 'manager',
    isAgentOf: (card) => parts.owners.kbIsZuvRouted(card),
  };

  const all = () => [...[...chats.values()].filter(({ panel }) => !panel._disposed).map(({ host }) => host), manager];
  Object.assign(opened.chats, { all, manager: () => manager });

  const parts = createCards({
    clock,
    storage,
    live: boardPorts.live,
    board,
    chats: {
      all,
      manager: () => manager,
      index: () => index,
      hasWorkspaceFolder: () => true,
      openFailures: () => (id) => Boolean(troubleOf(chats.get(id)?.host.history() ?? []).liveError),
    },
    spaces: {
      list: () => workspaces,
      activeWsId: () => workspaces[0]?.id ?? null,
      isRebuilding: () => false,
      buildWsInBackground: () => false,
    },
    agents: {
      open: async (id) => chats.get(id)?.host,
      claim: () => undefined,
    },
    runner: opened.runner,
    abort: (...given) => void aborted.push(given),
    kbConfirmaLineaDeTarjetas,
    kbBarridoParaRevisar() {},
    kbCardAttachments: async () => [],
    kbFilePaths: () => [],
    toast: (text) => void toasts.push(text),
    ...ports,
  });

  return {
    ...opened,
    parts,
    board,
    /** The card ids of each column. */
    order,
    index,
    workspaces,
    manager: { ...ofManager, host: manager },
    addAgent,
    agent: (id: string) => chats.get(id) as Chat,
    toasts,
    confirmed,
    /** The requests that a stop has cut. */
    aborted,
  };
}
