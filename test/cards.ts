// Cards at work, without a window: the real rules of the board, the whole runner, a scripted engine and a clock that
// the test moves.
import { createClaims } from '../src/board/lifecycle/claims.ts';
import { createStartSweep } from '../src/board/lifecycle/start-sweep.ts';
import { confirmedAnswer } from '../src/board/lines/confirmed.ts';
import { parseKbTaskText } from '../src/board/page/embeds/task-text.ts';
import type { Board, CardAnswer, KanbanCard } from '../src/board/records.ts';
import { createCards } from '../src/cards/index.ts';
import type { CardPorts } from '../src/cards/ports.ts';
import type { ChatHost } from '../src/conversations/live/host.ts';
import { troubleOf } from '../src/conversations/record/derive.ts';
import type { ChatMessage, Conversation, ConversationIndexEntry } from '../src/conversations/records.ts';
import { storedManagerChat } from '../src/manager/chat/host.ts';
import { createReviewStore } from '../src/outcome/review-store.ts';
import type { Workspace } from '../src/workspaces/records.ts';
import { openCardBoard } from './card-board.ts';
import { memoryChat } from './chat-host.ts';
import { type ManualClock, manualClock } from './clock.ts';
import { memoryStorage, openRunner, type Scripted } from './runner.ts';

type Chat = ReturnType<typeof memoryChat>;

export interface CardScene {
  /** The live agents' chats, in the workspace "w1" unless `spaces` says otherwise. Each is a chat id and its history. */
  agents?: Record<string, ChatMessage[]>;
  /** The first is in view. */
  spaces?: Workspace[];
  /** The chats that somebody else reads. */
  shared?: string[];
  /** Replaces single ports. */
  ports?: Partial<CardPorts>;
  runner?: Scripted;
  clock?: ManualClock;
  /** What outlives the page. */
  disk?: {
    chats: Map<string, Conversation>;
    /** Hears of each change of the board. */
    saveBoard(board: Board): void;
    /** A chat has found its place in a workspace. */
    saveLayout(): void;
    /** What was saved of the chats is in their file. */
    flushChats(): void;
  };
}

/** `cards` is the list that the board holds: what a test adds to it is on the board at once. */
export function openCards(
  cards: KanbanCard[] = [],
  { agents = {}, spaces, shared = [], ports, runner = {}, clock = manualClock(), disk }: CardScene = {},
) {
  const storage = runner.storage ?? memoryStorage();
  const { board, order, ports: boardPorts } = openCardBoard(cards, clock, disk?.saveBoard);
  Object.assign(board, { parseKbTaskText });
  const confirmed: string[] = [];
  const toasts: string[] = [];
  const aborted: [reqId: string, reason: string][] = [];
  const reviews = createReviewStore({ storage, clock });
  function kbConfirmaLineaDeTarjetas(given: string | readonly string[]): void {
    const lines = [given].flat();
    confirmed.push(...lines);
    for (const card of cards) {
      if (lines.includes(card.doneAnswer?.rkPend ?? ''))
        card.doneAnswer = confirmedAnswer(card.doneAnswer as CardAnswer);
    }
  }

  const chats = new Map<string, Chat>();
  const index: ConversationIndexEntry[] = [];
  const workspaces = spaces ?? [{ id: 'w1', name: 'Uno', folder: '/data/uno', panels: Object.keys(agents) }];

  const opened = openRunner(
    {
      ...runner,
      storage,
      board,
      cards: {
        kbEnRevision: ({ column }) => column === 'review',
        kbCardWorking: (card) => parts.owners.kbCardWorking(card),
        kbStopCard: (...given) => parts.stops.kbStopCard(...given),
      },
      cardClaims: createClaims(boardPorts),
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

  function openChat(history: ChatMessage[], id: string | null): Chat {
    const chat = opened.chat(history, id);
    if (!disk) return chat;
    const { saveProven } = chat.host;
    chat.disk.chats = disk.chats;
    chat.host.saveProven = async (proof) => {
      const isStored = await saveProven(proof);
      if (isStored) disk.flushChats();
      return isStored;
    };
    return chat;
  }

  /** One that is open in a panel. */
  function addAgent(id: string, history: ChatMessage[] = [], title = id): Chat {
    const chat = openChat(history, id);
    chats.set(id, chat);
    const { folder } = workspaces.find(({ panels }) => panels.includes(id)) ?? { folder: '/data/uno' };
    index.push({ id, title, titleCustom: true, updatedAt: clock.now(), folder });
    return chat;
  }
  for (const [id, history] of Object.entries(agents)) addAgent(id, history);

  /** Its chat gets its name with the first message. */
  function blankAgent(wsId: string, title: string): Chat {
    const chat = openChat([], null);
    const { host, panel } = chat;
    const { save } = host;
    host.save = () => {
      if (!panel.convId) {
        const home = workspaces.find(({ id }) => id === wsId);
        let number = chats.size + 1;
        while (index.some(({ id }) => id === `nuevo${number}`)) number++;
        panel.convId = `nuevo${number}`;
        chats.set(panel.convId, chat);
        index.push({ id: panel.convId, title, titleCustom: true, updatedAt: clock.now(), folder: home?.folder });
        home?.panels.push(panel.convId);
      }
      return save();
    };
    host.saveLayout = () => disk?.saveLayout();
    return chat;
  }

  const zuvHistory: ChatMessage[] = [];
  const ofManager = memoryChat([], null, clock, storage);
  const manager: ChatHost = {
    ...ofManager.host,
    ...storedManagerChat({ storage, clock }, ofManager.panel, zuvHistory),
    mode: 'manager',
    isAgentOf: (card) => parts.owners.kbIsZuvRouted(card),
    get cardGroup() {
      return parts.group;
    },
  };

  /** Each call makes the hosts of agents anew, as on the page: only their panels stay the same. */
  const hostOf = ({ host }: Chat): ChatHost => Object.create(host);
  const all = () => [...[...chats.values()].filter(({ panel }) => !panel._disposed).map(hostOf), manager];
  Object.assign(opened.chats, { all, manager: () => manager });

  const parts = createCards({
    clock,
    storage,
    live: boardPorts.live,
    board,
    isRunElsewhere: () => false,
    chats: {
      all,
      manager: () => manager,
      index: () => index,
      isWhole: () => true,
      isShared: (id) => shared.includes(id),
      hasWorkspaceFolder: () => true,
      openFailures: () => (id) => Boolean(troubleOf(chats.get(id)?.host.history() ?? []).liveError),
    },
    spaces: {
      list: () => workspaces,
      activeWsId: () => workspaces[0]?.id ?? null,
      isRebuilding: () => false,
      isMounted: (id) => id === workspaces[0]?.id,
      buildWsInBackground: () => false,
    },
    agents: {
      async open(id) {
        const chat = chats.get(id);
        return chat && hostOf(chat);
      },
      hasFolder: async () => true,
      claim: (wsId, title) => ({ host: blankAgent(wsId, title).host, holds: () => true, release() {} }),
    },
    runner: opened.runner,
    newcomers: { add() {} },
    saveBoard: () => true,
    abort: (...given) => void aborted.push(given),
    nuevaClaveLinea: reviews.nuevaClaveLinea,
    isReviewed: reviews.isReviewed,
    kbConfirmaLineaDeTarjetas,
    kbBarridoParaRevisar: createStartSweep(boardPorts),
    kbCardAttachments: async () => [],
    kbFilePaths: () => [],
    attachDelete() {},
    kbRespAbiertas: new Set(),
    toast: (text) => void toasts.push(text),
    ...ports,
  });

  /** Another computer deletes them, and no page has heard of it yet. */
  function bury(...ids: string[]): KanbanCard[] {
    const { KB } = boardPorts.live;
    KB.tombstones = { ...KB.tombstones, ...Object.fromEntries(ids.map((id) => [id, clock.now()])) };
    const gone = cards.filter(({ id }) => ids.includes(id));
    for (const card of gone) cards.splice(cards.indexOf(card), 1);
    for (const [colId, list] of Object.entries(order)) order[colId] = list.filter((id) => !ids.includes(id));
    return gone;
  }

  return {
    ...opened,
    parts,
    board,
    bury,
    /** Deletes cards as the board's session does, whoever asked for it. */
    remove: (...ids: string[]) => parts.stops.kbCardsGone(bury(...ids)),
    live: boardPorts.live,
    /** The card ids of each column. */
    order,
    index,
    workspaces,
    manager: { ...ofManager, host: manager },
    addAgent,
    blankAgent,
    agent: (id: string) => chats.get(id) as Chat,
    toasts,
    confirmed,
    /** Which done lines the user has accepted. */
    reviews,
    /** The requests that a stop has cut. */
    aborted,
  };
}
