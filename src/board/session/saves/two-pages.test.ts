/*
 * Plays random games of two pages on one folder and checks that the disk ends up with exactly the
 * titles that the players left. Every move comes from the seed, so a failing game can be replayed
 * by its number. Faults, held answers and restarts may strike at any point, and a quiet ending
 * then gives the pages time to settle.
 */
import { expect, test } from 'vitest';
import { boardFolder } from '../../../../test/board-session.ts';
import { BOARD } from '../../../../test/board-store.ts';
import { randomFrom } from '../../../../test/random.ts';
import { MINUTE } from '../../../base/durations.ts';

const GAMES = 25;
const MOVES = 40;

const BAK = `${BOARD}.bak`;
/**
 * The second fault hits the backup's draft alone, and the last one stops reading instead of
 * writing.
 */
const FAULTS: [operation: string, files: string[], code: string][] = [
  ['writeFile', [`${BOARD}.tmp`, `${BAK}.tmp`], 'ENOSPC'],
  ['writeFile', [`${BAK}.tmp`], 'ENOSPC'],
  ['rename', [`${BOARD}.tmp`], 'EACCES'],
  ['open', [BOARD, BAK], 'EIO'],
];
const PAUSES = [0, 0, 1, 500, 3000, 20_000];

/** Two computers on one folder. Each changes cards of its own, so that no change may give way to another. */
async function play(seed: number) {
  const { pick } = randomFrom(seed);
  const { clock, disk, folder, openPage } = boardFolder();
  /** What every card should be called in the end, by its first title. */
  const titles = new Map<string, string>();
  const moves: string[] = [];

  const players = ['a', 'b'].map((name) => {
    let page = openPage();
    let answers: (() => Promise<void>)[] = [];
    let edits = 0;
    const ownCards = () => [...titles.keys()].filter((first) => first.startsWith(name));

    const tricks = {
      edit() {
        const card = pick([...ownCards(), undefined]);
        // Built from the card's first title and a counter, so no title repeats: the card a.1
        // becomes a.1.3 on the third edit and a.1.4 on the fourth. The map's key stays a.1.
        const title = `${card ?? name}.${++edits}`;
        if (card) page.rename(titles.get(card) ?? '', title);
        else page.add([title]);
        titles.set(card ?? title, title);
      },
      remove() {
        const card = pick(ownCards());
        if (!card) return;
        const { live, saveKanban } = page.session;
        const { id } = page.takeAway(titles.get(card) ?? '');
        // Without a tombstone the loss would count as an accident and the card would come back.
        live.KB.tombstones = { ...live.KB.tombstones, [id]: clock.now() };
        titles.delete(card);
        saveKanban();
      },
      holdAnswers() {
        const earlier = answers;
        answers = page.holdAnswers();
        // Answers held earlier stay in the list, so finish() can still deliver them.
        answers.push(...earlier);
      },
      async answer() {
        const answer = pick(answers);
        answers.splice(answers.indexOf(answer), 1);
        await answer?.();
      },
      flush: () => page.session.kbFlushDisk(),
      reload() {
        // Healed first, so that the flush can land before the page goes. Its held answers are
        // dropped, as a closed page hears nothing.
        folder.heal();
        page.session.kbFlushDisk();
        page.session.cancelTick();
        page = openPage({ storage: page.storage });
        answers = [];
      },
    };
    async function finish() {
      page.answerAtOnce();
      for (const answer of answers) await answer();
    }
    return { name, tricks, finish };
  });

  const pause = () => clock.advance(pick(PAUSES));
  const fail = () => folder.refuse(...pick(FAULTS));
  for (let move = 0; move < MOVES; move++) {
    const { name, tricks } = pick(players);
    const { edit } = tricks;
    // The repeated names are weights: of twelve entries, three edit and two pause.
    const all = { ...tricks, edit2: edit, edit3: edit, pause, pause2: pause, fail, heal: folder.heal };
    const [trick, run] = pick(Object.entries(all));
    moves.push(`${name}: ${trick}`);
    await run();
  }
  folder.heal();
  for (const { finish } of players) await finish();
  // Longer than the minute between two looks at an unreadable store and the 15 seconds of a retry.
  await clock.advance(3 * MINUTE);
  return { moves, wanted: [...titles.values()].sort().join(), found: disk().titles };
}

test('edits, answers, failures and reloads in any order lose no edit', { timeout: 60_000 }, async () => {
  for (let seed = 1; seed <= GAMES; seed++) {
    const { moves, wanted, found } = await play(seed);
    expect(found, `game ${seed}\n${moves.join('\n')}`).toBe(wanted);
  }
});
