import { expect, test } from 'vitest';
import { boardFolder } from '../../../test/board-session.ts';
import { MiB } from '../../base/sizes.ts';
import { isBoardOnDisk } from './on-disk.ts';
import { session } from './outside.ts';

test('a board that page storage does not take counts as saved once its folder has it, with what another program has written there', () => {
  const { openPage, disk } = boardFolder();
  const page = openPage();
  Object.assign(session, page.session);
  const [card] = page.add(['large']);
  Object.assign(card ?? {}, { content: 'x'.repeat(3 * MiB) });
  expect([isBoardOnDisk(), disk().titles]).toEqual([true, 'large']);

  const other = openPage();
  other.add(['theirs']);
  other.session.kbWriteNow(null, true);
  page.add(['ours']);
  expect([isBoardOnDisk(), disk().titles]).toEqual([true, 'large,ours,theirs']);

  page.add(['lost']);
  page.api.kbSaveSync.mockReturnValue({ ok: false } as never);
  expect(isBoardOnDisk()).toBe(false);
});
