// Two computers on one data root, in any order of what users, agents and workspaces do. No loop may get lost or double.
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { openLoopFolders } from '../../../test/loop-folders.ts';
import { openLoops } from '../../../test/loops.ts';
import { randomFrom } from '../../../test/random.ts';
import { createLoopFiles } from '../main/files.ts';

/**
 * The seed stands in the name of its test, so a walk that fails can be told from the others.
 */
const SEEDS = Array.from({ length: 5 }, (_, at) => at + 1);
const STEPS = 40;

test.each(SEEDS)('walk %i', async (seed) => {
  const { below, pick } = randomFrom(seed);
  const { world, uno, dos } = openLoopFolders();
  const folders = [uno, dos];
  // One counter serves both computers, so no name is given twice. After three creations the names
  // are `n0`, `n1` and `n2`, and the end of the test counts on that.
  let made = 0;
  const deleted = new Set<string>();
  const trail: string[] = [];

  async function open() {
    const files = createLoopFiles(testContext({ world }));
    const away = { now: false };
    // Refuses before the files are touched. `away` is an object, so that a later step can change
    // what these closures see.
    const guarded = <T>(step: () => Promise<T>) => (away.now ? Promise.reject(new Error('away')) : step());
    const opened = await openLoops({
      folders,
      api: {
        loopsLoad: (asked) => guarded(() => files.load(asked)),
        loopsSave: (all) => guarded(() => files.save(all)),
      },
    });
    return { ...opened, away };
  }
  const pages = [await open(), await open()];

  for (let step = 0; step < STEPS; step++) {
    const at = below(2);
    // Looked up anew at each step, since a restart puts another page in this place.
    const page = pages[at] as Awaited<ReturnType<typeof open>>;
    const { list, LOOPS, away } = page;
    const loop = pick(LOOPS);
    // `save` has no branch of its own: such a step does nothing but the save that may follow at
    // its end.
    const what = pick(['create', 'create', 'edit', 'delete', 'undo', 'move', 'away', 'restart', 'save', 'load']);
    trail.push(`${at} ${what} ${loop?.name ?? ''}`);
    if (what === 'create') list.createLoop({ name: `n${made++}`, task: 'x', folder: pick([null, ...folders]) });
    else if (what === 'edit' && loop) list.editLoop(loop, { task: `t${step}` });
    else if (what === 'delete' && loop) {
      // The undo that this returns is dropped here. The `undo` branch calls it at once and notes
      // no name, so that loop must still be there in the end.
      list.deleteLoops([loop]);
      deleted.add(loop.name);
    } else if (what === 'undo' && loop) list.deleteLoops([loop])();
    else if (what === 'move') {
      const moved = join(world.root, `moved${step}`);
      fs.renameSync(folders[0] as string, moved);
      folders[0] = moved;
      // The other computer hears of it too.
      for (const one of pages) one.loopTick();
    } else if (what === 'away') away.now = !away.now;
    else if (what === 'restart') {
      away.now = false;
      // The other computer may write at the same moment.
      await expect.poll(() => list.saveLoops()).toEqual({ ok: true });
      pages[at] = await open();
    } else if (what === 'load') await list.load();
    // The answer goes unchecked, since a save may fail while the files are away. Steps that skip
    // it let unsaved changes pile up.
    if (below(10) < 7) await list.saveLoops();
  }

  for (const { away } of pages) away.now = false;
  // What is still under way at one computer may come between a load and a save of the other.
  for (const { list } of pages) await list.load();
  // Two rounds, because what the second page writes in the first round may be new to the first
  // page.
  for (const { list } of [...pages, ...pages]) expect(await list.saveLoops(), trail.join('\n')).toEqual({ ok: true });
  // A page opened only now knows nothing but what lies on disk.
  const all = (await open()).LOOPS;
  const names = all.map(({ name }) => name);
  const told = `${trail.join('\n')}\n${names}`;
  expect(new Set(names).size, told).toBe(names.length);
  expect(new Set(all.map(({ id }) => id)).size, told).toBe(all.length);
  const lost = Array.from({ length: made }, (_, at) => `n${at}`).filter(
    (name) => !deleted.has(name) && !names.includes(name),
  );
  expect(lost, told).toEqual([]);
});
