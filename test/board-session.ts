// Pages that work on one board folder: each with the real session over a real store of its own, and without a window.
import { join } from 'node:path';
import { vi } from 'vitest';
import { randomHex } from '../src/base/ids.ts';
import type { KeyValueStorage } from '../src/base/storage.ts';
import type { BoardSaveRequest } from '../src/board/channels.ts';
import { newCard } from '../src/board/live/card.ts';
import { allCards, kbRealBoardOf, kbWriteBoard } from '../src/board/live/general.ts';
import { putOnTop, takeOut } from '../src/board/live/order.ts';
import type { StoredBoardDocument } from '../src/board/records.ts';
import { createBoardSession } from '../src/board/session/index.ts';
import type { SessionPorts } from '../src/board/session/ports.ts';
import type { Api } from '../src/bridge/api.ts';
import type { SaveBase } from '../src/workspaces/stored.ts';
import { BOARD, storeFolder } from './board-store.ts';
import { manualClock } from './clock.ts';
import { memoryStorage } from './runner.ts';

export interface PageOptions extends Partial<Omit<SessionPorts, 'api'>> {
  /** False: the data root is set later, by `main.hasRoot`. */
  hasRoot?: boolean;
  /** Members that take the place of the real ones; undefined takes one away. */
  api?: { [Member in keyof SessionPorts['api']]: SessionPorts['api'][Member] | undefined };
}

/** Every page has a main process of its own, as a second computer has on a shared folder. */
export function boardFolder() {
  const folder = storeFolder();
  const clock = manualClock(folder.now);
  const lastSaves = new WeakMap<KeyValueStorage, string>();

  /** A computer is known by its page storage, and its profile has the last save. */
  function lastSaveOf(storage: KeyValueStorage): string {
    const path = lastSaves.get(storage) ?? join(folder.profile, `kanban-${randomHex(4)}.json`);
    lastSaves.set(storage, path);
    return path;
  }

  /** The newer of the two copies. */
  function disk() {
    const copies = [BOARD, `${BOARD}.bak`].filter((name) => folder.names().includes(name));
    const [newest] = copies
      .map((name): { _zuvTgGen: number; value: StoredBoardDocument } => JSON.parse(folder.text(name)))
      .sort((a, b) => b._zuvTgGen - a._zuvTgGen);
    if (!newest) throw new Error('The folder holds no board.');
    const { _zuvTgGen: gen, value } = newest;
    return { gen, value, titles: titlesOf(value) };
  }

  function openPage({ api: changes, hasRoot = true, ...ports }: PageOptions = {}) {
    const storage = ports.storage ?? memoryStorage();
    const store = folder.open({ now: clock.now, lastSave: lastSaveOf(storage) });
    const toasts: string[] = [];
    const news: string[] = [];
    const main = { hasRoot };
    /** While it is a list, an answer waits in it until the test calls it. The save itself has been made. */
    let held: (() => Promise<void>)[] | null = null;

    const ask = <T>(question: () => T) => structuredClone(main.hasRoot ? question() : { ok: false, pending: true });
    const save = (request: BoardSaveRequest) => ask(() => store.save(request));
    const api = {
      kbLoadSync: vi.fn(() => ask(() => store.load())),
      kbSaveSync: vi.fn(save),
      kbSave: vi.fn(async (request: BoardSaveRequest) => {
        const answer = save(request);
        const waiting = held;
        if (waiting) {
          await new Promise<void>((resolve) => {
            waiting.push(async () => {
              resolve();
              await clock.advance(0);
            });
          });
        }
        return answer;
      }),
      kbNews: vi.fn(async (base: SaveBase) => (main.hasRoot ? structuredClone(store.news(base)) : null)),
      kbRecuerdoSave: vi.fn((photo: { json: string; at?: number }) => ask(() => store.guardaRecuerdo(photo))),
      kbRecuerdoLoad: vi.fn(() => (main.hasRoot ? structuredClone(store.leeRecuerdo()) : null)),
    };
    const session = createBoardSession({
      api: { ...api, ...changes } as Partial<Api>,
      clock,
      screen: {
        repaint: vi.fn(),
        syncEmbeds: vi.fn(),
        isShown: () => true,
        isEditing: () => false,
        refreshEditor: vi.fn(),
      },
      chats: { areLoaded: () => true, inMemory: () => [], save: () => true, redrawPurged: vi.fn() },
      rebase: null,
      flushLayout: vi.fn(),
      releaseCardModels: vi.fn(),
      cardsGone: vi.fn(),
      toast: (text) => void toasts.push(text),
      showNews: (text) => void news.push(text),
      logError: vi.fn(),
      ...ports,
      storage,
    });
    session.restauraTableroDelDisco();
    session.flushAtStart();

    const document = () => session.live.KB;
    const cardCalled = (title: string) => {
      const card = allCards(document()).find((one) => one.title === title);
      if (!card) throw new Error(`No card is called "${title}".`);
      return card;
    };
    return {
      session,
      state: session.state,
      api,
      main,
      store,
      storage,
      toasts,
      news,
      titles: () => titlesOf(document()),
      /** The disk holds this very board, and nothing is on its way. */
      isOnDisk: () => session.state._kbEnVueloN === 0 && JSON.stringify(document()) === session.state._kbUltimoEnviado,
      cardCalled,
      /** Puts new cards on top of a column and asks for a save, as a user's click does. */
      add(titles: string[], column = 'waiting') {
        const board = kbWriteBoard(document());
        if (!board) throw new Error('There is no board.');
        const cards = titles.map((title) => {
          const card = newCard(document(), clock, { title });
          board.cards[card.id] = card;
          putOnTop(board, column, card);
          return card;
        });
        session.saveKanban();
        return cards;
      },
      rename(from: string, to: string) {
        cardCalled(from).title = to;
        session.saveKanban();
      },
      /** Takes the card out of the live board, and does no more. */
      takeAway(title: string) {
        const card = cardCalled(title);
        const board = kbRealBoardOf(document(), card.id);
        if (!board) throw new Error(`"${title}" stands on no board.`);
        takeOut(board, card.id);
        delete board.cards[card.id];
        return card;
      },
      /** From now on answers to asynchronous saves wait in the list that it returns. */
      holdAnswers() {
        held = [];
        return held;
      },
      answerAtOnce() {
        held = null;
      },
      /** The titles in the photos that the folder keeps, newest first. */
      keptPhotos: () => store.leeRecuerdo()?.fotos.map(({ json }) => titlesOf(JSON.parse(json))) ?? [],
      undoTitles: () => session.state.kbUndo.map((photo) => titlesOf(JSON.parse(photo))),
    };
  }

  return { folder, clock, disk, openPage };
}

export type BoardPage = ReturnType<ReturnType<typeof boardFolder>['openPage']>;

/** Sorted, and joined by commas. */
export function titlesOf(document: { boards: object[] }): string {
  const boards = document.boards as { cards?: Record<string, { title?: unknown }> }[];
  const titles = boards.flatMap(({ cards }) => Object.values(cards ?? {}).map(({ title }) => String(title)));
  return titles.sort().join();
}
