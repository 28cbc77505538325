import { expect, test } from 'vitest';
import { openCards } from '../../../test/cards.ts';
import { memoryStorage } from '../../../test/runner.ts';
import { card, user } from '../../../test/tasks.ts';
import { HOUR, MINUTE } from '../../base/durations.ts';
import { createAnswerLines } from '../../board/lines/index.ts';
import type { KanbanCard } from '../../board/records.ts';
import { createSessionState } from '../../board/session/state.ts';
import type { ChatMessage } from '../../conversations/records.ts';

/** What outlives a page. */
interface Disk {
  cards: string;
  chat: string;
  /** When the latest page has begun. */
  startedAt: number;
}

/** A page that lives for so many writes. `isBoardLate`: the chat's write reaches the disk before the board's. */
function openPage(disk: Disk, writes: number, isBoardLate: boolean) {
  const cards: KanbanCard[] = JSON.parse(disk.cards);
  const history: ChatMessage[] = JSON.parse(disk.chat);
  const life = { writes };
  function write(change: () => void): void {
    if (life.writes > 0) change();
    life.writes--;
  }
  const page = openCards(cards, {
    agents: { a: history },
    ports: { kbConfirmaLineaDeTarjetas: (line) => lines.kbConfirmaLineaDeTarjetas(line) },
  });
  const { board, clock, live } = page;
  disk.startedAt += HOUR;
  clock.setNow(disk.startedAt);
  const writeBoard = () => write(() => Object.assign(disk, { cards: JSON.stringify(cards) }));
  const save = () => (isBoardLate ? void clock.after(0, writeBoard) : writeBoard());
  board.save = save;
  const chats = page.agent('a').disk.chats;
  const { set } = chats;
  chats.set = (id, chat) => {
    write(() => Object.assign(disk, { chat: JSON.stringify(chat.messages) }));
    return set.call(chats, id, chat);
  };
  const lines = createAnswerLines({
    session: { live, state: createSessionState(), saveKanban: save, kbWriteNow: (() => true) as never },
    clock,
    storage: memoryStorage(),
    convLinesOnDisk: async (keys) => ({ ok: true, lines: keys.filter((key) => disk.chat.includes(key)) }),
    repaint() {},
  });
  return { ...page, life, lines };
}

/** Answers whether the page lived to its end. */
async function dieAfter(writes: number, isBoardLate: boolean): Promise<boolean> {
  const parked = card('k', { column: 'review', runState: 'idle', agentConvId: 'a', lineaRevisarPendiente: true });
  const order = user('Haz k', { kbCardIds: ['k'] });
  const disk = {
    cards: JSON.stringify([parked]),
    chat: JSON.stringify([order, { role: 'assistant', content: 'Casi', ts: 100 }]),
    startedAt: 0,
  };
  const page = openPage(disk, writes, isBoardLate);
  page.parts.lines.kbLineasPendientes(page.agent('a').host);
  await page.clock.advance(MINUTE);

  const next = openPage(disk, Number.POSITIVE_INFINITY, isBoardLate);
  await next.clock.advance(MINUTE);
  await next.lines.kbCuraTarjetasPendientes();
  next.parts.lines.kbLineasPendientes(next.agent('a').host);
  await next.clock.advance(MINUTE);
  const [{ doneAnswer, lineaRevisarPendiente }] = JSON.parse(disk.cards);
  const keys = JSON.parse(disk.chat).map(({ appRk }: ChatMessage) => appRk);
  expect([keys, lineaRevisarPendiente], `after ${writes} writes`).toEqual([[undefined, doneAnswer.rk], undefined]);
  expect(doneAnswer.rk).toEqual(expect.any(String));
  return page.life.writes > 0;
}

test.each([false, true])(
  'wherever the application ends, a parked card has one line in its chat; board saved last: %s',
  async (isBoardLate) => {
    let writes = 0;
    while (!(await dieAfter(writes, isBoardLate))) writes++;
    expect(writes).toBeGreaterThan(1);
  },
);
