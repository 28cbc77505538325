/*
 * Drives whole board pages against one test folder and a clock that moves when told, and checks
 * what ends up on the disk, on the board, in the toasts and in the kept photos. Tests that begin
 * with running() have one page whose card "first" is on the disk as generation 1. They then edit,
 * break the folder or hold answers back, and step the clock by the values in waits.ts, so the
 * expected counts and generations depend on those numbers. Opening a page on the storage of an
 * earlier one stands for a restart, while a page opened without it plays another writer.
 */
import { describe, expect, test } from 'vitest';
import { boardFolder } from '../../../../test/board-session.ts';
import { BOARD, board } from '../../../../test/board-store.ts';
import { memoryStorage } from '../../../../test/runner.ts';
import { DAY, MINUTE } from '../../../base/durations.ts';
import type { KeyValueStorage } from '../../../base/storage.ts';
import { REASONS } from './decide.ts';
import { commonGround } from './ground.ts';
import { waits } from './waits.ts';

/**
 * warnings.ts has this same text in a constant that it does not export, so the two must be changed
 * together.
 */
const NOT_SAVED = '⚠ El tablero no se ha podido guardar en la carpeta .zuv: ';
/**
 * Reading falls back on the backup, so a test that wants the store unreadable or replaced has to
 * hit both names. Writing goes through the drafts below, and refusing those leaves the copies
 * readable.
 */
const COPIES = [BOARD, `${BOARD}.bak`];
const DRAFTS = COPIES.map((copy) => `${copy}.tmp`);

async function running() {
  const folder = boardFolder();
  const page = folder.openPage();
  page.add(['first']);
  // Advancing by 0 lets the first save land without moving the time. The sends of a test therefore
  // start at the same instant as this one, which matters wherever sizeGap counts from the last
  // send.
  await folder.clock.advance(0);
  // Clears the recorded calls but keeps the implementation, so the counts in a test leave out the
  // setup's own save.
  page.api.kbSave.mockClear();
  return { ...folder, page, pass: folder.clock.advance };
}

describe('saving', () => {
  test('ten changes in a tick are one write, and a restart without changes writes nothing', async () => {
    const { disk, openPage, page, pass } = await running();
    for (let i = 0; i < 10; i++) page.add([`card ${i}`]);
    await pass(waits.retry);
    expect(page.api.kbSave).toHaveBeenCalledOnce();
    // Generation 1 is the setup's card and generation 2 holds all ten new ones. The restart below
    // must leave it at 2, even though it flushes.
    expect(disk()).toMatchObject({ gen: 2, titles: page.titles() });

    const next = openPage({ storage: page.storage });
    next.session.kbFlushDisk();
    expect([next.isOnDisk(), next.titles(), disk().gen, next.toasts]).toEqual([true, page.titles(), 2, []]);
  });

  test('an edit during a flight travels after it, also one that takes the first back', async () => {
    const { disk, page, pass } = await running();
    // The first round goes first, first+, third and takes generations 2 and 3. The second goes
    // third, third+ and back to third, taking 4 and 5. Its "second" is a mere marker for taking
    // the edit back and never becomes a title.
    for (const [to, gen] of [
      ['third', 3],
      ['second', 5],
    ] as const) {
      const answers = page.holdAnswers();
      const from = page.titles();
      page.rename(from, `${from}+`);
      await pass(0);
      page.rename(`${from}+`, to === 'second' ? from : to);
      await pass(0);
      expect(disk().titles).toBe(`${from}+`);
      page.answerAtOnce();
      await answers[0]?.();
      // When the last flight lands, hurry() arms the waiting save with at least 1 ms, so advancing
      // by 0 would not be enough here.
      await pass(1);
      expect(disk()).toMatchObject({ gen, titles: page.titles() });
    }
    expect([page.undoTitles(), page.toasts]).toEqual([['', 'first', 'first+', 'third', 'third+'], []]);
  });

  test('a close right after an edit, with an earlier one in flight, loses neither', async () => {
    const { disk, page, pass } = await running();
    const answers = page.holdAnswers();
    page.rename('first', 'second');
    await pass(0);
    page.rename('second', 'third');
    // The flush is synchronous and does not wait for the held answer, so the page still rests on
    // generation 1 while the disk is at 2. It must recognise its own earlier write there rather
    // than treat it as a stranger's: no toast and no kept photo.
    page.session.kbFlushDisk();
    expect(disk().titles).toBe('third');
    await answers[0]?.();
    await pass(waits.retry);
    expect([disk().gen, page.toasts, page.keptPhotos()]).toEqual([3, [], []]);
  });

  test('an edit that was taken back before the page went is not there at the next start', async () => {
    const { disk, openPage, page, pass } = await running();
    // A larger board waits between two sends.
    page.cardCalled('first').content = 'x'.repeat(50_000);
    // With 50,000 characters sizeGap gives at least 12 ms, and no time has passed since the
    // setup's send. The rename below is therefore still waiting after pass(0), and the second
    // flush has to replace it both on the disk and in what a restart reads.
    page.session.kbFlushDisk();
    page.rename('first', 'second');
    await pass(0);
    page.cardCalled('second').title = 'first';
    page.session.kbFlushDisk();
    expect(openPage({ storage: page.storage }).titles()).toBe('first');
    await pass(waits.retry);
    expect(disk().titles).toBe('first');
  });

  test('of two sends in flight, the answers may come in any order', async () => {
    for (const order of [
      [0, 1],
      [1, 0],
    ]) {
      const { disk, page, pass } = await running();
      const answers = page.holdAnswers();
      for (const [from, to] of [
        ['first', 'second'],
        ['second', 'third'],
      ] as const) {
        // The title is set directly because rename would save by itself. A send with an intent
        // skips grouped(), so the second one leaves while the first is still unanswered.
        page.cardCalled(from).title = to;
        page.session.kbWriteNow('retry');
        await pass(0);
      }
      page.answerAtOnce();
      for (const at of order) await answers[at]?.();
      await pass(waits.afterConflict);
      expect([disk().titles, page.toasts, page.keptPhotos(), page.isOnDisk()]).toEqual(['third', [], [], true]);
    }
  });

  test('typing is written now and then, and its end always', async () => {
    const { disk, page, pass } = await running();
    const card = page.cardCalled('first');
    for (const letter of 'abcdefghij') {
      card.title += letter;
      page.session.saveKanbanTyping();
      // Letters come 300 ms apart, so ten of them take 3000 ms. They make four saves instead of
      // ten, and the last wait of 1200 ms has to bring the final letter.
      await pass(waits.typing / 4);
    }
    await pass(waits.typing);
    expect([page.api.kbSave.mock.calls.length, disk().titles]).toEqual([4, 'firstabcdefghij']);
  });

  test('a clock that is set back holds nothing up', async () => {
    const { clock, disk, folder, page, pass } = await running();
    const card = page.cardCalled('first');
    card.content = 'x'.repeat(50_000);
    page.session.saveKanbanTyping();
    await pass(0);
    // msSince takes the absolute difference, so a last send that now lies a day ahead counts as a
    // day ago. With a signed difference the gap for this large text would stay open for a day.
    clock.setNow(clock.now() - DAY);
    card.title = 'second';
    page.session.saveKanbanTyping();
    await pass(waits.typing);
    expect(disk().titles).toBe('second');

    folder.refuse('open', COPIES, 'EIO');
    page.rename('second', 'third');
    await pass(0);
    // The same for the look at an unreadable store: its minute is measured with msSince, while the
    // timer itself runs on the monotonic clock.
    clock.setNow(clock.now() - DAY);
    folder.heal();
    await pass(MINUTE);
    expect(disk().titles).toBe('third');
  });

  test('a page that dies before its send brings the edit at the next start', async () => {
    const { disk, folder, openPage, page, pass } = await running();
    // The refused draft keeps the edit off the disk, so page storage is the one place the next
    // page can get it from. That page writes it while starting, before the clock moves.
    folder.refuse('writeFile', DRAFTS);
    page.rename('first', 'second');
    await pass(0);
    folder.heal();
    const next = openPage({ storage: page.storage });
    expect([next.titles(), disk().titles, next.toasts]).toEqual(['second', 'second', []]);
  });

  test('of a page that dies between a send and its answer, later edits are in Undo', async () => {
    const { openPage, page, pass } = await running();
    page.holdAnswers();
    page.rename('first', 'second');
    await pass(0);
    // This edit waits for the flight and never leaves. The next page finds "second" on the disk
    // and shows that, offering the fuller board from page storage as an undo step.
    page.add(['third']);
    await pass(0);
    const next = openPage({ storage: page.storage });
    expect([next.titles(), next.toasts]).toEqual(['second', [expect.stringContaining('queda en Deshacer')]]);
    next.session.kbUndoLast();
    expect(next.titles()).toBe('second,third');
  });

  test('a large board travels less often and stays out of page storage, where no older one wins', async () => {
    const { disk, openPage, page, pass } = await running();
    // Puts the setup's send far enough back for the large save to leave at once. From there
    // sizeGap asks for 2,200,000 / 4000 = 550 ms, so the rename is still held at 500 ms and is on
    // the disk at 600.
    await pass(MINUTE);
    page.cardCalled('first').content = 'x'.repeat(2_200_000);
    page.session.saveKanban();
    await pass(0);
    page.rename('first', 'second');
    await pass(500);
    expect([disk().titles, page.storage.getItem('kanban'), page.toasts]).toEqual(['first', null, []]);
    await pass(100);
    expect(disk().titles).toBe('second');
    page.rename('second', 'third');
    page.session.kbFlushDisk();
    const next = openPage({ storage: page.storage });
    expect([next.titles(), next.undoTitles(), next.toasts]).toEqual(['third', [], []]);
  });
});

describe('failing', () => {
  test.each(['a full disk', 'no data root'])(
    'a large board that the disk does not take outlives its page: %s',
    async (why) => {
      const { disk, folder, openPage, page, pass } = await running();
      const { storage } = page;
      const atWork = { runState: 'running', runReqId: 'r1' };
      Object.assign(page.cardCalled('first'), atWork, { content: 'x'.repeat(2_200_000) });
      page.session.kbFlushDisk();
      // Too large for page storage, so the edits made after the disk stops taking the board have
      // to survive by another way than this key.
      expect(storage.getItem('kanban')).toBe(null);
      if (why === 'a full disk') folder.refuse('writeFile', DRAFTS, 'ENOSPC');
      page.main.hasRoot = why !== 'no data root';
      page.rename('first', 'second');
      await pass(MINUTE);
      page.rename('second', 'third');
      await pass(MINUTE);
      page.session.cancelTick();

      const start = () => openPage({ storage, hasRoot: page.main.hasRoot });
      // A start that ends without an edit must not use up or overwrite what the dead page left
      // behind. The page after it still has to find "third".
      start().session.cancelTick();
      const next = start();
      expect(next.titles()).toBe('third');
      next.rename('third', 'fourth');
      next.session.kbFlushDisk();
      next.session.cancelTick();
      folder.heal();
      const last = openPage({ storage });
      expect([last.titles(), disk().titles, last.toasts]).toEqual(['fourth', 'fourth', []]);
      expect(storage.getItem('kanban')).toBe(null);
    },
  );

  test('a full disk is tried until it takes the board, with a warning every ten minutes', async () => {
    const { disk, folder, page, pass } = await running();
    folder.refuse('writeFile', DRAFTS, 'ENOSPC');
    page.rename('first', 'second');
    // The first failure warns at once and the next warning needs ten minutes, so eleven minutes
    // give two toasts however many tries fail in between.
    await pass(11 * MINUTE);
    expect(page.toasts).toEqual([`${NOT_SAVED}ENOSPC`, `${NOT_SAVED}ENOSPC`]);
    folder.heal();
    page.rename('second', 'third');
    // A new edit brings a pending timer forward to 3 seconds at most, since arm() keeps the
    // earlier due time. The board need not sit out the longer wait after a failure.
    await pass(waits.grouped);
    expect(disk().titles).toBe('third');
  });

  test('a store that cannot be read is not written, and looked at once a minute', async () => {
    const { disk, folder, openPage, page, pass } = await running();
    const { storage } = page;
    folder.refuse('open', COPIES, 'EIO');
    const next = openPage({ storage });
    for (const title of ['second', 'third', 'fourth']) {
      next.add([title]);
      await pass(5_000);
    }
    // One read belongs to the start and one to heldBack. The later edits fall within the same
    // readOnly minute and are put off without another read, which also leaves it at one warning.
    expect([next.api.kbLoadSync.mock.calls.length, next.toasts]).toEqual([2, [expect.stringContaining(NOT_SAVED)]]);
    expect(next.api.kbSave).not.toHaveBeenCalled();
    folder.heal();
    await pass(MINUTE);
    expect(disk().titles).toBe('first,fourth,second,third');
  });

  test('a disk that could not be read at the start gets what only page storage holds', async () => {
    const { disk, folder, openPage, page, pass } = await running();
    folder.refuse('open', COPIES, 'EIO');
    page.rename('first', 'second');
    await pass(0);
    const next = openPage({ storage: page.storage });
    // Silences the old page, which would otherwise write "second" itself and hide whether the new
    // one does.
    page.session.cancelTick();
    folder.heal();
    await pass(waits.readOnly);
    expect([disk().titles, next.titles(), next.toasts]).toEqual(['second', 'second', []]);
  });

  test('a save whose answer was lost is not met as another writer, and later edits outlive a restart', async () => {
    const { disk, folder, openPage, page, pass } = await running();
    const save = page.api.kbSave.getMockImplementation();
    // The store takes the board and then the answer is thrown away. travel() turns the throw into
    // a failed answer, so the page believes in generation 1 while the disk is at 2.
    page.api.kbSave.mockImplementationOnce(async (request) => {
      await save?.(request);
      throw new Error('lost');
    });
    page.rename('first', 'second');
    await pass(0);
    folder.refuse('writeFile', DRAFTS, 'ENOSPC');
    page.rename('second', 'third');
    await pass(waits.retry);
    // The full disk adds no second toast, because the warning about the lost answer is less than
    // ten minutes old.
    expect([disk().titles, page.titles(), page.toasts]).toEqual(['second', 'third', [`${NOT_SAVED}lost`]]);
    page.rename('third', 'fourth');
    await pass(0);
    folder.heal();
    const next = openPage({ storage: page.storage });
    expect([disk().titles, next.titles(), next.toasts, next.keptPhotos()]).toEqual(['fourth', 'fourth', [], []]);
  });

  test('without a data root it waits in silence, and takes a folder that holds the same board as it is', async () => {
    const { disk, openPage, page, pass } = await running();
    const next = openPage({ storage: page.storage, hasRoot: false });
    await pass(2 * waits.retry);
    next.main.hasRoot = true;
    await pass(waits.retry);
    // The folder holds the same content, so the page adopts generation 1 instead of writing a
    // second one.
    expect([disk().gen, next.isOnDisk(), next.toasts]).toEqual([1, true, []]);

    next.main.hasRoot = false;
    next.rename('first', 'second');
    await pass(MINUTE);
    next.main.hasRoot = true;
    await pass(waits.retry);
    expect([disk().titles, next.toasts]).toEqual(['second', []]);
  });

  test('a board that lost its cards by accident gets them back', async () => {
    const { disk, page, pass } = await running();
    // Takes the card off without a tombstone, which is what tells an accident from a deletion. The
    // save is refused as emptied and the page gets its card back.
    page.takeAway('first');
    page.session.saveKanban();
    await pass(waits.retry);
    expect([page.titles(), disk().titles]).toEqual(['first', 'first']);
    expect(page.toasts).toEqual([NOT_SAVED + REASONS.emptied]);
  });

  test.each([
    ['QuotaExceededError', /demasiado grande/],
    ['InvalidStateError', /^No se pudo guardar el tablero: no$/],
  ])('without a main process, page storage is the only copy: %s', async (name, toast) => {
    const storage: KeyValueStorage = memoryStorage();
    const { clock, openPage } = boardFolder();
    // Without kbSave, kbEnviaADisco reports success and sends nothing, so a failing setItem
    // further down means that no copy was made at all. kbWriteNow has to return false then.
    const page = openPage({ storage, api: { kbSave: undefined, kbSaveSync: undefined, kbLoadSync: undefined } });
    page.add(['first']);
    await clock.advance(0);
    expect(openPage({ storage, api: { kbLoadSync: undefined } }).titles()).toBe('first');
    storage.setItem = () => {
      throw Object.assign(new Error('no'), { name });
    };
    expect([page.session.kbWriteNow(), page.toasts]).toEqual([false, [expect.stringMatching(toast)]]);
  });
});

describe('another writer', () => {
  test('and this page each keep their cards', async () => {
    const { disk, openPage, page, pass } = await running();
    const other = openPage();
    other.add(['theirs']);
    other.rename('first', 'renamed');
    await pass(0);
    // Built on generation 1 while the disk is already at 2. The conflict is merged and sent again
    // at once, so both sides agree without the clock moving.
    page.add(['mine']);
    await pass(0);
    expect([disk().titles, page.titles()]).toEqual(['mine,renamed,theirs', 'mine,renamed,theirs']);
  });

  test.each([
    ['in view', true, 0],
    ['not in view', false, waits.newsUnseen],
  ])('is heard on a board that is %s, also beside a word that is being typed', async (_, isShown, ms) => {
    const { disk, openPage, page: other, pass } = await running();
    const screen = {
      repaint() {},
      syncEmbeds() {},
      isShown: () => isShown,
      isEditing: () => false,
      refreshEditor() {},
    };
    const page = openPage({ screen });
    const hear = async () => {
      page.session.onOutsideWrite();
      await pass(ms);
    };
    other.add(['theirs']);
    await pass(0);
    await hear();
    // Taking over news must not write it back. Otherwise two open pages could keep answering each
    // other's saves.
    expect([page.titles(), page.isOnDisk(), page.api.kbSave.mock.calls]).toEqual(['first,theirs', true, []]);

    other.rename('theirs', 'finished');
    await pass(0);
    // Not yet saved when the news arrives, so the merge has to take "finished" from the disk and
    // "typed" from the live board.
    page.cardCalled('first').title = 'typed';
    page.session.saveKanbanTyping();
    await hear();
    await pass(waits.grouped);
    expect([page.titles(), disk().titles]).toEqual(['finished,typed', 'finished,typed']);
  });

  test('who wrote while this page had started without the disk: each keeps its edits', async () => {
    const { disk, openPage, page, pass } = await running();
    page.add(['second']);
    await pass(0);
    const next = openPage({ storage: page.storage, hasRoot: false });
    // Writes generation 3 while the restarted page knows the board from page storage alone. Once
    // the root is back, the two renames touch different cards and both stay.
    openPage().rename('first', 'theirs');
    next.rename('second', 'mine');
    await pass(0);
    next.main.hasRoot = true;
    await pass(waits.retry);
    expect([disk().titles, next.toasts, next.keptPhotos()]).toEqual(['mine,theirs', [], []]);
  });

  test('is not taken for this page because of a card that both have long had', () => {
    const sent = JSON.stringify(board(['a', 'b=mine']));
    // Sharing a and b proves nothing, as both writers had them before. The sent text counts as
    // ground once its own change, b=mine, is found on the disk, even with a later card c beside
    // it.
    expect(commonGround(null, [sent], board(['a', 'b']))).toBeNull();
    expect(commonGround(null, [sent], board(['a', 'b=mine', 'c']))).toBe(sent);
  });

  test('who put an older copy in the folder does not take back what is on the board', async () => {
    const { disk, folder, page, pass } = await running();
    const old = folder.text(BOARD);
    page.rename('first', 'second');
    await pass(0);
    // Both copies are replaced, so the backup cannot bring generation 2 back.
    for (const copy of COPIES) folder.putText(copy, old);
    page.add(['third']);
    await pass(0);
    // The folder fell back to 1, yet the next save becomes 3 and not a second 2. requestOf passes
    // the highest generation seen as minGen for this.
    expect(disk()).toMatchObject({ gen: 3, titles: 'second,third' });
    expect([page.toasts, page.keptPhotos()]).toEqual([
      [expect.stringMatching(/^ℹ Tablero: .* más antigua/)],
      ['first'],
    ]);
  });

  test("who put another folder's board there has it shown, and ours is kept outside Undo", async () => {
    const { disk, folder, page, pass } = await running();
    // A different docId means there is no common history, so nothing is merged. Their board is
    // shown, and ours goes to the kept photos with the rename just made.
    folder.putBoth(BOARD, 3, board(['theirs'], { docId: 'other' }));
    page.rename('first', 'second');
    await pass(waits.retry);
    expect([page.titles(), disk().titles, page.keptPhotos()]).toEqual(['theirs', 'theirs', ['second']]);
  });
});
