// This computer's last save of a board, which takes the place of damaged files, goes with its data root.
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { boardWith, startBoard } from '../../../test/trash.ts';
import { createWorld } from '../../../test/world.ts';
import { MINUTE } from '../../base/durations.ts';
import { sha256Hex } from '../../base/main/hash.ts';
import { dataRoot, zuvPaths } from '../../workspaces/main/index.ts';

/**
 * Both are damaged together, so that only the last save in the profile can still supply the board.
 */
const COPIES = ['kanban.json', 'kanban.json.bak'];

test('a copy that gets an id of its own while it is being opened leaves the last save of its original alone', async () => {
  const { call, save, service, world } = startBoard();
  // The id goes to the disk and to `dataRoot`, since the store takes the name of its last save
  // from `dataRoot.rootId`.
  const useId = (id: string) => {
    writeFileSync(join(zuvPaths(world.root).data, 'root-id'), id);
    dataRoot.rootId = id;
  };
  useId('original');
  await save({ cards: ['k1'] });
  const [name = ''] = readdirSync(world.profile).filter((file) => file.startsWith('kanban-'));
  const before = readFileSync(join(world.profile, name), 'utf8');
  await service.rebasa('/old', '/new', true);
  // The folder is the same but the name of the last save is now another, so the next question
  // opens a new store. The load comes first because the save has to name the generation it builds
  // on.
  useId('copy');
  const { gen, value } = (await call('kb:load-sync')) as { gen: number; value: object };
  expect(await call('kb:save-sync', { baseGen: gen, value: JSON.stringify(value) })).toMatchObject({ ok: true });
  expect(readFileSync(join(world.profile, name), 'utf8')).toBe(before);
});

test('it is found after a move, and never taken for that of another root at the former path', async () => {
  const world = createWorld();
  const saves = () => readdirSync(world.profile).filter((name) => name.startsWith('kanban-'));
  // Each start shares the profile of the one world, where the last saves lie, while the root may
  // differ.
  const start = (id: string, root = world.root) => {
    const started = startBoard({ world: { ...world, root } });
    writeFileSync(join(zuvPaths(root).data, 'root-id'), id);
    dataRoot.rootId = id;
    return started;
  };
  /** What is left of the board once its files have been damaged for ten minutes. */
  async function afterDamage(id: string, root?: string) {
    const { call, clock, world } = start(id, root);
    for (const copy of COPIES) writeFileSync(join(zuvPaths(world.root).data, copy), 'torn');
    await call('kb:load-sync');
    // The first load meets the damage, and the second asks again once more than ten minutes have
    // passed on the clock.
    await clock.advance(11 * MINUTE);
    return call('kb:load-sync');
  }
  await start('own').save({ cards: ['k1'] });
  // An earlier version named it by the path.
  const [name = ''] = saves();
  // Built as the store builds it: the first 12 hex digits of the SHA-256 of the data folder's
  // path.
  const former = `kanban-${sha256Hex(zuvPaths(world.root).data).slice(0, 12)}.json`;
  renameSync(join(world.profile, name), join(world.profile, former));
  // Opening the root under its id brings the file from the path's name to the id's name, and
  // leaves no second one.
  await start('own').call('kb:load-sync');
  expect(saves()).toEqual([name]);

  renameSync(join(world.profile, name), join(world.profile, former));
  const moved = join(world.home, 'Moved');
  renameSync(world.root, moved);
  // Another root now lies at the former path, so the path's name fits it although the save is not
  // its own. It must get null, not the card k1.
  mkdirSync(world.root);
  expect(await afterDamage('other')).toEqual({ ok: true, gen: 0, value: null });
  // The rename also shows that the other root left the file where it was. The moved root has a new
  // path, so only its id can lead to the save.
  renameSync(join(world.profile, former), join(world.profile, name));
  expect(await afterDamage('own', moved)).toMatchObject({ ok: true, value: boardWith({ cards: ['k1'] }) });
});
