// Computers that share no disk: a sync client carries the board's file from one to another, late, in any order, and also to
// one that is off. Their clocks are wrong.
import { expect, test, vi } from 'vitest';
import { type BoardPage, boardFolder } from '../../../../test/board-session.ts';
import { BOARD } from '../../../../test/board-store.ts';
import { randomFrom } from '../../../../test/random.ts';
import { DAY, MINUTE } from '../../../base/durations.ts';
import { allCards, kbCardAnywhere } from '../../live/general.ts';
import type { Board } from '../../records.ts';

// No power fails here, and the store's flushes would take most of the time.
vi.mock('node:fs', async (original) => ({ ...(await original<object>()), fsyncSync: () => {} }));

const GAMES = 150;
const MOVES = 30;
const CARDS = ['one', 'two', 'three'];

/**
 * A computer outlives its pages: folder, clock and page storage stay, while `page` is undefined
 * between a stop or kill and the next start.
 */
function openComputer(clockError: number) {
  const place = boardFolder();
  const { clock, folder } = place;
  clock.setNow(clock.now() + clockError);
  let page: BoardPage | undefined = place.openPage();
  const { storage } = page;
  return {
    ...place,
    page: () => page,
    /** What the sync client finds, and what it puts into the place of another computer's. */
    file: () => folder.text(BOARD),
    // By default the board and its backup both get the received text. downloadOne passes a single
    // name, so the two files can come from different times.
    async receive(text: string, copies = [BOARD, `${BOARD}.bak`]) {
      for (const copy of copies) folder.putText(copy, text);
      page?.session.onOutsideWrite();
      await clock.advance(0);
    },
    // Does nothing while a page is open. A new page gets the storage of the first one, so it finds
    // what a killed page left there.
    start() {
      page ??= place.openPage({ storage });
    },
    // Flushes to the disk before the page goes, which kill does not do.
    stop() {
      page?.session.kbFlushDisk();
      page?.session.cancelTick();
      page = undefined;
    },
    /** What has not reached the disk is in page storage. */
    async kill() {
      await clock.advance(0);
      if (page) page.main.hasRoot = false;
      page?.session.cancelTick();
      page = undefined;
    },
  };
}

type Computer = ReturnType<typeof openComputer>;

interface Place {
  /** The card that goes with all that stands on it, once somebody deletes it. */
  card?: string;
  get(): string;
  set(text: string): void;
}

/** The places where the user can write. */
function placesOn({ session }: BoardPage): Place[] {
  const { boards, templates } = session.live.KB;
  const placeIn = <Key extends string>(holder: Record<Key, string>, key: Key, card?: string): Place => ({
    card,
    get: () => holder[key],
    set(text) {
      holder[key] = text;
    },
  });
  return [
    ...allCards(session.live.KB).flatMap((card) => [
      placeIn(card, 'title', card.id),
      placeIn(card, 'content', card.id),
    ]),
    ...boards.flatMap((board) => [
      placeIn(board, 'name'),
      ...ownColumns(board).map((column) => placeIn(column, 'title')),
    ]),
    ...templates.map((template) => placeIn(template, 'title')),
  ];
}

/**
 * Columns that the game itself has added: `add` gives them ids such as `own7`.
 */
const ownColumns = ({ cols }: Board) => cols.filter(({ id }) => id.startsWith('own'));

/** What Ctrl+Z would bring back, here or after a restart. */
const undoable = (computer: Computer) => computer.page()?.state.kbUndo ?? [];

async function play(seed: number) {
  const { below, pick } = randomFrom(seed);
  // The first clock is not shifted, the second is three days slow, and the third, if the game has
  // one, is a day fast.
  const computers = [0, -3 * DAY, DAY].slice(0, 2 + below(2)).map(openComputer) as [Computer, ...Computer[]];
  const pass = async (ms: number) => {
    for (const { clock } of computers) await clock.advance(ms);
  };
  const [first, ...others] = computers;
  first.page()?.add(CARDS);
  await pass(5000);
  // All start from the first computer's saved file. The others restart afterwards, so that a new
  // page opens with it.
  for (const computer of others) await computer.receive(first.file());
  for (const computer of others) {
    computer.stop();
    computer.start();
  }
  // Uploads are added here and none is taken out, so a download can bring a file from far back in
  // the game.
  const files = [first.file()];
  /** Words that nobody has replaced or deleted who had them before him, and those that somebody has deleted. */
  const wanted = new Map<string, string | undefined>();
  const deleted = new Set<string>();
  const moves: string[] = [];

  function take(words: string): void {
    wanted.delete(words);
    deleted.add(words);
  }

  const tricks = {
    edit({ page, clock }: Computer, move: number) {
      const shown = page();
      const place = shown && pick(placesOn(shown));
      if (!place) return;
      const [former, words] = [place.get(), `<${move}>`];
      moves.push(`  ${former} becomes ${words}`);
      // The former words leave `wanted` but do not enter `deleted`, so the game does not fail if
      // they turn up again.
      wanted.delete(former);
      wanted.set(words, place.card);
      place.set(words);
      // An edit of a card is stamped with this computer's own clock, which may be wrong.
      const card = kbCardAnywhere(shown.session.live.KB, place.card ?? '');
      if (card) card.updatedAt = clock.now();
      shown.session.saveKanban();
    },
    add({ page }: Computer, move: number) {
      const [words, shown] = [`<${move}>`, page()];
      const [board] = shown?.session.live.KB.boards ?? [];
      if (!shown || !board) return;
      const thing = pick(['card', 'column', 'template']);
      moves.push(`  a ${thing} ${words}`);
      if (thing === 'column') board.cols.push({ id: `own${move}`, title: words, color: '#fff' });
      if (thing === 'template') shown.session.live.KB.templates.push({ id: `t${move}`, title: words } as never);
      const [card] = thing === 'card' ? shown.add([words]) : [];
      wanted.set(words, card?.id);
      shown.session.saveKanban();
    },
    remove({ page, clock }: Computer) {
      const shown = page();
      if (!shown) return;
      const { KB } = shown.session.live;
      const [board] = KB.boards;
      const column = board && pick(ownColumns(board));
      const template = pick(KB.templates);
      const card = pick(allCards(KB));
      // The first that exists goes: an added column before a template, and a template before a
      // card. A card is removed when there is neither of the others.
      const [thing] = [column, template, card].filter(Boolean);
      if (!thing) return;
      moves.push(`  without ${thing.title}`);
      take(thing.title);
      if (thing === column && board) board.cols = board.cols.filter((one) => one !== column);
      else if (thing === template) KB.templates = KB.templates.filter((one) => one !== template);
      else if (card) {
        shown.takeAway(card.title);
        // Without this record, a merge would take the card for one that this side merely lacks,
        // and bring it back.
        KB.tombstones = { ...KB.tombstones, [card.id]: clock.now() };
      }
      shown.session.saveKanban();
    },
    async upload(computer: Computer) {
      // Time passes first, so that edits reach the disk before the file is copied.
      await pass(5000);
      files.push(computer.file());
    },
    download: (computer: Computer) => computer.receive(pick(files)),
    downloadOne: (computer: Computer) => computer.receive(pick(files), [pick([BOARD, `${BOARD}.bak`])]),
    stop: (computer: Computer) => computer.stop(),
    kill: (computer: Computer) => computer.kill(),
    start: (computer: Computer) => computer.start(),
    pause: () => pass(pick([0, 100, 5000])),
  };
  const { edit, upload } = tricks;
  // Copies under other names raise a trick's chance: of the 15 entries four are edits, two are
  // uploads and two are starts.
  const all = Object.entries({
    ...tricks,
    edit2: edit,
    edit3: edit,
    edit4: edit,
    upload2: upload,
    start2: tricks.start,
  });
  for (let move = 0; move < MOVES; move++) {
    const computer = pick(computers);
    const [name, run] = pick(all);
    moves.push(`${computers.indexOf(computer)}: ${name}`);
    await run(computer, move);
  }

  for (const computer of computers) computer.start();
  await pass(MINUTE);
  const writes = () => computers.map(({ disk }) => disk().gen).join();
  let settled = '';
  // A round hands files to the computers whose own differ. The loop ends after a round that leaves
  // all generations as they were, or after twelve; if the twelfth still brought writes, isSettled
  // is false.
  for (let round = 0; round < 12 && settled !== writes(); round++) {
    settled = writes();
    for (const from of computers) {
      for (const to of computers) if (to !== from && to.file() !== from.file()) await to.receive(from.file());
      await pass(5000);
    }
  }
  const boards = computers.map(({ page }) => {
    const shown = page();
    return shown ? placesOn(shown).map((place) => place.get()) : [];
  });
  // Words on a card that has a tombstone are not lost, since they went with the card. That is why
  // `wanted` keeps the card's id beside the words.
  const trash = first.page()?.session.live.KB.tombstones ?? {};
  // The first board stands for all, because the test checks separately that they are equal. Words
  // that gave way to others still count as kept while some computer has them in an undo step.
  const kept = JSON.stringify([boards[0], computers.map(undoable)]);
  return {
    moves,
    boards: boards.map((words) => words.sort().join()),
    lost: [...wanted].filter(([words, card]) => !kept.includes(words) && !(card && Object.hasOwn(trash, card))),
    back: boards.flatMap((words) => words.filter((one) => deleted.has(one))),
    isSettled: settled === writes(),
  };
}

test('no saved edit or deletion is lost to an older file, and in the end all show the same', {
  timeout: 240_000,
}, async () => {
  // The seed drives the game's random choices, so a failing game can be played again by its
  // number, and the message lists its moves.
  for (let seed = 1; seed <= GAMES; seed++) {
    const { moves, boards, lost, back, isSettled } = await play(seed);
    const game = `game ${seed}\n${moves.join('\n')}`;
    expect({ lost, back }, game).toEqual({ lost: [], back: [] });
    expect(new Set(boards).size, `${boards.join(' | ')}\n${game}`).toBe(1);
    expect(isSettled, game).toBe(true);
  }
});
