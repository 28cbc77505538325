// Cards at work in an application that dies after any of its effects, and the next one, which has only what was stored.
import type { Board, BoardDocument, KanbanCard } from '../src/board/records.ts';
import type { Api } from '../src/bridge/api.ts';
import { restoredQueue } from '../src/conversations/record/queue.ts';
import { storedQueue } from '../src/conversations/record/stored-queues.ts';
import type { ChatMessage, Conversation } from '../src/conversations/records.ts';
import { waits } from '../src/conversations/waits.ts';
import type { LeftTurn, TurnAnswer, TurnRequest } from '../src/turns/records.ts';
import { chatsOf } from '../src/workspaces/list.ts';
import type { Workspace } from '../src/workspaces/records.ts';
import { openCards } from './cards.ts';
import { manualClock } from './clock.ts';
import { memoryStorage, openStored, RAN } from './runner.ts';

/**
 * A turn as the engine keeps it from one page to the next. `request` is a copy made at the call.
 */
export interface EngineTurn extends LeftTurn {
  request: TurnRequest;
  /** The cards that it works on. */
  cardIds: readonly string[];
  /** Its process is gone, and the engine will never answer. */
  isLost?: boolean;
  /**
   * Stays open for good if the turn is cut while running, because `endTurn` then does nothing.
   */
  answer: Promise<TurnAnswer>;
  end(answer: TurnAnswer): void;
}

/** What outlives a page. */
export interface Desk {
  /**
   * Where the next page's clock starts. `openMortalCards` reads it and doesn't write it back, so
   * the test moves it on.
   */
  now: number;
  storage: ReturnType<typeof memoryStorage>;
  /** The chats as the main process has them, and as its last write left the file. */
  chats: Map<string, Conversation>;
  chatFile: ReadonlyMap<string, Conversation>;
  /** Board and workspaces as texts. */
  board: string;
  spaces: string;
  /** The engine's turns, by request. The main process takes their answers along when it ends. */
  turns: Map<string, EngineTurn>;
}

/** The time until an ordinary save of a chat has reached the file. */
const CHAT_WRITE = 200;

interface StoredBoard {
  cards: KanbanCard[];
  order: Board['cardOrder'];
  tombstones?: Record<string, number>;
}

/**
 * Of the board, cards, order and tombstones are all that reaches the next page.
 */
const boardText = ({ cards, cardOrder }: Pick<Board, 'cards' | 'cardOrder'>, { tombstones }: BoardDocument) =>
  JSON.stringify({ cards: Object.values(cards), order: cardOrder, tombstones } satisfies StoredBoard);

/**
 * Parsed anew at each call, so changes to the result don't touch the desk.
 */
export const boardOf = ({ board }: Desk): StoredBoard => JSON.parse(board);

/**
 * All cards wait, in the order given. `chats` and `chatFile` start out equal but are separate
 * maps, so that a save can reach one before the other.
 */
export function emptyDesk(
  cards: readonly KanbanCard[],
  agents: readonly Conversation[],
  spaces: readonly Workspace[],
): Desk {
  const chats = new Map(agents.map((chat) => [chat.id, chat]));
  return {
    now: manualClock().now(),
    storage: memoryStorage(),
    chats,
    chatFile: new Map(chats),
    board: JSON.stringify({ cards, order: { waiting: cards.map(({ id }) => id) } }),
    spaces: JSON.stringify(spaces),
    turns: new Map(),
  };
}

/** Every process ends. The engine only knows that its turns were cut. */
export function killEngine(desk: Desk): void {
  // Ended turns that no page has stored are cut as well. The chats fall back to the file, and
  // whatever was saved after its last write is lost.
  for (const turn of desk.turns.values()) turn.state = 'cut';
  desk.chats = new Map(desk.chatFile);
}

export async function openMortalCards(desk: Desk) {
  const clock = manualClock(desk.now);
  // How many more effects will happen. Set to 2, it lets two through and drops the third and all
  // later ones. Infinity less one is still infinity, so a page lives on until the test sets a
  // number.
  const life = { effects: Number.POSITIVE_INFINITY };
  /** Once the page is dead, nothing happens. */
  function act(effect: () => unknown): void {
    if (life.effects > 0) effect();
    life.effects--;
  }
  // Not counted as an effect, but a dead page doesn't write. The copy keeps later saves out of the
  // file until the next flush.
  function flushChats(): void {
    if (life.effects > 0) desk.chatFile = new Map(desk.chats);
  }

  const { cards, order, tombstones } = boardOf(desk);
  // No turn of this page is running yet. The stored board keeps the old ids until its next write.
  for (const card of cards) card.runReqId = null;
  const spaces: Workspace[] = JSON.parse(desk.spaces);
  // Reads and saves by id go to the desk. The other methods of the map see the copy made on
  // opening.
  const chats = Object.assign(new Map(desk.chats), {
    get: (id: string) => desk.chats.get(id),
    set(id: string, chat: Conversation) {
      const title = world.index.find((known) => known.id === id)?.title;
      act(() => desk.chats.set(id, { ...chat, title }));
      // If every process ends 100 ms after a save, `chats` has it and `chatFile` doesn't, so
      // `killEngine` drops it.
      clock.after(CHAT_WRITE, flushChats);
      return chats;
    },
  });
  let isBoardDue = false;

  const engine: Partial<Api> = {
    webMode: false,
    webExecutionBlocked: () => false,
    leftTurns: async () => [...desk.turns.values()],
    turnAnswer: async (reqId) => desk.turns.get(reqId)?.answer ?? null,
    // Until this has happened, each new page finds the turn among the left ones.
    turnStored: (reqId) => act(() => desk.turns.delete(reqId)),
    liveReqs: async () =>
      [...desk.turns.values()].flatMap(({ state, isLost, reqId }) => (state === 'running' && !isLost ? reqId : [])),
    // A turn that is unknown or has ended already stays as it is, yet the call uses up an effect.
    abort: (reqId, reason) =>
      act(() => endTurn(desk.turns.get(reqId), { ...RAN, text: '', aborted: true, abortReason: reason ?? null })),
    subtaskEstimate: async () => ({ ok: true, text: 'STUCK' }),
  };

  function requestTurn(request: TurnRequest): Promise<TurnAnswer> {
    // A promise runs its executor at once, so `end` is the real one before the turn is stored.
    let end: EngineTurn['end'] = () => {};
    const answer = new Promise<TurnAnswer>((resolve) => {
      end = resolve;
    });
    const { reqId = '', convId = '' } = request;
    // On a dead page the turn doesn't reach the engine, and its answer stays open.
    act(() => {
      for (const earlier of desk.turns.values()) {
        // A chat has one turn at most. An earlier one that has ended, was cut or is lost makes
        // room; one still at work is an error in the code under test.
        if (earlier.convId !== convId || earlier.reqId === reqId) continue;
        if (earlier.state === 'running' && !earlier.isLost) throw new Error(`${convId} has two agents`);
        desk.turns.delete(earlier.reqId);
      }
      // Finds those cards that carry the request's id by the time the turn is asked for.
      const cardIds = cards.filter(({ runReqId }) => runReqId === reqId).map(({ id }) => id);
      const left: LeftTurn = { reqId, convId, state: 'running', startedAt: clock.now(), actions: [] };
      desk.turns.set(reqId, { ...left, request: structuredClone(request), cardIds, answer, end });
    });
    return answer;
  }

  const { storage } = desk;
  const world = openCards(cards, {
    clock,
    spaces,
    disk: {
      chats,
      // The text is made when the timer fires, so it holds what changed after the first call of
      // the tick. A page that dies before then leaves the old board.
      saveBoard(board) {
        if (isBoardDue) return;
        isBoardDue = true;
        // All changes of a tick make one write.
        clock.after(0, () => {
          isBoardDue = false;
          act(() => Object.assign(desk, { board: boardText(board, world.live.KB) }));
        });
      },
      flushChats,
      saveLayout: () => act(() => Object.assign(desk, { spaces: JSON.stringify(spaces) })),
    },
    ports: {
      agents: {
        // A chat that is open already isn't opened twice, and one that lies in some workspace
        // stays there, whatever `wsId` says.
        async open(id, wsId) {
          if (!world.agent(id)) openChat(id);
          const home = spaces.find((space) => space.id === wsId);
          if (home && !spaces.some(({ panels }) => panels.includes(id))) home.panels.push(id);
          return world.agent(id)?.host;
        },
        // The folder of the second one is gone.
        hasFolder: async (wsId) => wsId === spaces[0]?.id,
        claim: (wsId, title) => ({ host: world.blankAgent(wsId, title).host, holds: () => true, release() {} }),
      },
    },
    runner: {
      outcome: {},
      api: engine as Api,
      requestTurn,
      storage: {
        ...storage,
        // Writes count as effects and stop with the page; reads go straight to the storage.
        setItem: (key, value) => act(() => storage.setItem(key, value)),
        removeItem: (key) => act(() => storage.removeItem(key)),
      },
    },
  });
  const { runner, parts, manager } = world;
  Object.assign(world.order, order);
  world.live.KB.tombstones = tombstones;

  // Takes the chat out of the index before it is added as an agent, then lets it go on with
  // whatever its last page left.
  function openChat(id: string): void {
    const stored = desk.chats.get(id);
    const at = world.index.findIndex((known) => known.id === id);
    if (at >= 0) world.index.splice(at, 1);
    const chat = (messages?: ChatMessage[]) => world.addAgent(id, messages, stored?.title);
    goOn(openStored({ storage, chat }, id, stored).host);
  }

  // First looks for a turn to resume. The queue follows after a delay.
  function goOn(host: typeof manager.host): void {
    runner.resume.maybeResume(host);
    clock.after(waits.drainAfterLoad, () => void runner.queue.panelDrainOne(host));
  }

  for (const part of [runner.failures, runner.limits, runner.watches, parts.play, parts.watchdog]) part.start();
  // Has to come before the chats are opened, because `goOn` asks for a turn to resume as soon as
  // each one is there.
  await runner.leftTurns.load();
  // A panel whose chat didn't reach the file before the end is dropped.
  for (const space of spaces) space.panels = chatsOf(space.panels).filter((id) => desk.chats.has(id));
  const inPanels = new Set(spaces.flatMap(({ panels }) => chatsOf(panels)));
  for (const [id, { title = id }] of desk.chats) {
    if (!inPanels.has(id)) world.index.push({ id, title, titleCustom: true, updatedAt: 0 });
  }
  for (const id of inPanels) openChat(id);
  // The manager is already open in `world`, so its queue is restored by hand, with its history at
  // hand for the comparison.
  const stored = storedQueue(storage, manager.host.keys().queue ?? '') ?? [];
  const waiting = restoredQueue(stored, [], manager.host.history());
  manager.panel.queue = waiting.map((msg) => ({ msg }));
  goOn(manager.host);
  return { ...world, cards, life };
}

/**
 * The first end counts: a second one, or one for a cut or unknown turn, changes nothing.
 */
export function endTurn(turn: EngineTurn | undefined, answer: TurnAnswer): void {
  if (turn?.state !== 'running') return;
  turn.state = 'ended';
  turn.end(answer);
}
