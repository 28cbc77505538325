/*
 * Checks when `kb:outside` is sent and what `kb:news` answers afterwards, on a clock that the test
 * moves itself.
 */
import { expect, test } from 'vitest';
import { boardWith, replaceBoard, startBoard } from '../../../test/trash.ts';
import { MINUTE } from '../../base/durations.ts';
import { waits } from '../waits.ts';

test('the page hears once of each board that another program writes, and of none of its own', async () => {
  const { call, clock, invoke, save, window, world } = startBoard();
  await save({ cards: ['a'] });
  // Long enough for the regular look to come round, so the silence shows that the page's own save
  // is no news.
  await clock.advance(MINUTE);
  expect(window.send).not.toHaveBeenCalled();

  replaceBoard(world, 5, { cards: ['a', 'theirs'] });
  await clock.advance(waits.outsideLook);
  expect(window.send.mock.calls).toEqual([['kb:outside']]);
  const base = { baseGen: 1 };
  expect(await invoke('kb:news', base)).toMatchObject({ conflict: true, externo: true, gen: 5 });
  // A page that already builds on generation 5 has nothing to learn.
  expect(await invoke('kb:news', { baseGen: 5 })).toBeNull();
  const edited = JSON.stringify(boardWith({ cards: ['a', 'theirs', 'ours'] }));
  expect(await call('kb:save-sync', { baseGen: 5, value: edited })).toMatchObject({ ok: true });
  await clock.advance(MINUTE);
  // Still the single message from before, although a save and a minute of looks followed.
  expect(window.send).toHaveBeenCalledOnce();
});
