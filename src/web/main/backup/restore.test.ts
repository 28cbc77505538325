/*
 * Takes a backup of a running application while somebody types a draft, moves both of its folders
 * away, unpacks the archive and starts again on what came out. What the second start shows is
 * compared with the chats, board, credentials and draft of the first. One queue carries both the
 * typing and the backup's work at rest, so neither runs in the middle of the other.
 */
import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { answered } from '../../../../test/at-desk.ts';
import { boardOf, cardOf, putBoard, storedBoard } from '../../../../test/board-file.ts';
import { setDesk } from '../../../../test/desk.ts';
import { startHeadless } from '../../../../test/headless.ts';
import { during } from '../../../../test/held.ts';
import { listingOf } from '../../../../test/vault.ts';
import { createWorld } from '../../../../test/world.ts';
import { yieldToLoop } from '../../../base/main/loop.ts';
import { createQueue } from '../../../base/queue.ts';
import { vaultSnapshot } from '../../../vault/views.ts';
import { createBackups } from './index.ts';

test('on an empty computer the same chats, cards, credentials and page come back, although somebody typed meanwhile', async () => {
  const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
  putBoard(world, boardOf({ waiting: [cardOf('pintar')] }));
  const board = storedBoard(world).value;
  const { context, storage } = await startHeadless(world);
  context.stores.vault.setEntry({ name: 'llave' }, 'muy secreta');
  const inTurn = createQueue();
  const backups = createBackups(context, {
    isIdle: () => true,
    pageState: () => [],
    atRest: (work) =>
      inTurn(async () => {
        await context.stores.chats.convFlushedRef();
        return work();
      }),
  });
  let words = '';
  const id = await during(backups.prepare(), async () => {
    words += 'x';
    // The draft grows by one letter a round, so whichever state the archive catches is a beginning
    // of the final text.
    await inTurn(() => storage.setItem('draft', words));
    await yieldToLoop();
  });
  const backup = backups.open(id);
  const archive = fs.readFileSync(backup?.fd ?? 0);
  await context.agents.processes.killAllRuns();

  // With both folders moved, whatever the second start finds under the old names comes from the
  // archive.
  for (const folder of [world.root, world.profile]) fs.renameSync(folder, `${folder}-gone`);
  // Paths stand in the archive without their first slash, as `namesOf` writes them, so unpacking
  // at the root puts each file back in its place.
  execFileSync('tar', ['-xzf', '-', '-C', '/', '--exclude=ZUV-web-state.json'], { input: archive });
  const again = await startHeadless(world);
  onTestFinished(again.context.agents.processes.killAllRuns);
  expect((await again.openChat('a')).texts()).toEqual(['pregunta a', 'respuesta a']);
  expect(storedBoard(world).value).toEqual(board);
  expect(listingOf(again.context.stores.vault, vaultSnapshot)).toContain('muy secreta');
  // An older draft is as good as the last one. A missing draft becomes '-', which no row of x
  // begins with, so losing it fails here.
  expect(words.startsWith(again.storage.getItem('draft') ?? '-')).toBe(true);
});
