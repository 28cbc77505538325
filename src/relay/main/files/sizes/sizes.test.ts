/*
 * Runs the measuring of folder sizes against real child processes, real files in a temporary
 * world, and a clock that moves only when a test moves it. A small shell script usually takes the
 * place of the system's program, and its exit code is read from a file that the test writes.
 * Listings both start measurements and report them, so the tests list, wait until nothing is
 * running, and compare the answer. The later tests go below the listing, to the cache file, the
 * limit on folders and the real commands.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import * as fs from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '../../../../../test/attach.ts';
import { type ManualClock, manualClock } from '../../../../../test/clock.ts';
import { testServices } from '../../../../../test/context.ts';
import { createWorld, type World } from '../../../../../test/world.ts';
import { MINUTE } from '../../../../base/durations.ts';
import type { FilesAnswer } from '../records.ts';
import { cacheFile, leeCache, writeSizes } from './cache.ts';
import { TAM_CMD } from './command.ts';
import { createFolderSizes } from './folders.ts';
import { tamanosCarpetas } from './index.ts';

/** Prints sizes for the root, "Web" and a hidden folder, and ends as the file "code" of the world says. */
const standIn = ({ folder }: World) => [
  '/bin/sh',
  '-c',
  `printf '7\\t%s/Web\\0008\\t%s/.zuv\\0009\\t%s\\000' "$1" "$1" "$1"; exit $(cat '${folder}/code')`,
  'sh',
];

/**
 * Two calls with the same world and clock act as two engines in a row: they share the cache file
 * but nothing in memory.
 */
function openSizes(options: { world?: World; clock?: ManualClock; command?: string[] } = {}) {
  const { world = createWorld(), clock = manualClock(), command = standIn(world) } = options;
  const children: ChildProcess[] = [];
  const keep = ((...args: Parameters<typeof spawn>) => {
    children.push(spawn(...args));
    return children.at(-1);
  }) as typeof spawn;
  const services = testServices(world, { clock, spawn: keep });
  const cacheFolder = join(world.folder, 'perfil');
  const sizes = tamanosCarpetas({ services, cacheFolder, command });
  const answer: FilesAnswer = { ok: true, cortada: false, items: ['Web', '.zuv', 'nota'].map(itemOf) };
  const list = (root = world.folder) =>
    sizes.pon({ op: 'list', root, p: '' }, answer) as Promise<Record<string, unknown>>;
  return {
    ...sizes,
    world,
    clock,
    children,
    list,
    endWith: (code: number) => fs.writeFileSync(join(world.folder, 'code'), String(code)),
    /** The first listing after a measurement has ended. */
    settled: () =>
      eventually('the sizes', async () => {
        // Each try is itself a listing, yet it starts no second measurement: even one that failed
        // sets the time of the last, and the clock stands still meanwhile.
        const listing = await list();
        return listing.tamCalculando ? undefined : listing;
      }),
  };
}

const itemOf = (name: string) => ({ name, dir: name !== 'nota' });
const NO_SIZES = { disco: 0, tamAt: 0, tamParcial: false, items: ['Web', '.zuv', 'nota'].map(itemOf) };
/**
 * The script prints 8 bytes for `.zuv` too, but hidden folders are dropped while its output is
 * read, so that item gets no `du`.
 */
const SIZES = [{ ...itemOf('Web'), du: 7 }, itemOf('.zuv'), itemOf('nota')];

test('a listing shows the last sizes that were measured whole, and has them measured anew every half an hour', async () => {
  const { clock, list, settled, endWith, children, pon, world } = openSizes();
  endWith(1);
  const begun = clock.now();
  expect(await list()).toMatchObject({ ...NO_SIZES, tamCalculando: true });
  const { bsize, blocks } = fs.statfsSync(world.folder);
  const measured = { items: SIZES, disco: bsize * blocks, tamAt: begun, tamParcial: true };
  expect(await settled()).toMatchObject(measured);
  await clock.advance(10 * MINUTE);
  expect(await list()).toMatchObject({ ...measured, tamCalculando: false });

  // Code 2 does not count, so the old sizes stay. At 10 minutes nothing was due; at 10 + 21 = 31
  // the half hour has passed.
  endWith(2);
  await clock.advance(21 * MINUTE);
  expect(await list()).toMatchObject({ ...measured, tamCalculando: true });
  expect(await settled()).toMatchObject(measured);
  endWith(0);
  // The failed run was noted at 31 minutes, so the age is now -32 minutes. A negative age also
  // starts a measurement, else a clock set back would hold up the next one for long.
  clock.setNow(begun - MINUTE);
  expect(await list()).toMatchObject({ ...measured, tamCalculando: true });
  expect(await settled()).toMatchObject({ items: SIZES, tamAt: begun - MINUTE, tamParcial: false });
  expect(children).toHaveLength(3);

  const other: FilesAnswer = { ok: false, error: 'no existe' };
  expect(await pon({ op: 'list', root: world.folder }, other)).toBe(other);
});

test('the next engine shows the sizes at once, unless their file is not what it left', async () => {
  const { world, clock, list, settled, endWith } = openSizes();
  const file = cacheFile(join(world.folder, 'perfil'), world.folder);
  const other = join(world.folder, 'otro');
  fs.mkdirSync(dirname(file));
  fs.writeFileSync(other, 'del usuario');
  fs.symlinkSync(other, `${file}.tmp`);
  endWith(0);
  await list();
  const measured = await settled();
  // The answer has the sizes before the file is written, so `settled` does not mean that the file
  // exists.
  await expect.poll(() => fs.existsSync(file)).toBe(true);
  expect(fs.statSync(file).mode & 0o777).toBe(0o600);
  expect([fs.readdirSync(dirname(file)), fs.readFileSync(other, 'utf8')]).toEqual([[basename(file)], 'del usuario']);
  const text = fs.readFileSync(file, 'utf8');
  expect(JSON.parse(text)).toMatchObject({
    root: world.folder,
    e: [
      ['', 9],
      ['Web', 7],
    ],
  });
  expect(await openSizes({ world, clock }).list()).toEqual(measured);

  // Each case breaks one condition for using the file. A 9 put before the time makes it later than
  // now, and cutting four characters removes the closing `]}`. Behind the link the text is intact,
  // so only the link itself can be the reason for refusal.
  const oddities: [string, () => void][] = [
    ['of another root', () => fs.writeFileSync(file, text.replace('"root":"', '"root":"/otra'))],
    ['from the future', () => fs.writeFileSync(file, text.replace('"at":', '"at":9'))],
    ['without the root', () => fs.writeFileSync(file, text.replace('["",9],', ''))],
    ['cut short', () => fs.writeFileSync(file, text.slice(0, -4))],
    ['too large', () => fs.truncateSync(file, 32 * 2 ** 20 + 1)],
    [
      'a link',
      () => {
        fs.writeFileSync(`${file}.bak`, text);
        fs.rmSync(file);
        fs.symlinkSync(`${file}.bak`, file);
      },
    ],
  ];
  for (const [what, damage] of oddities) {
    damage();
    const next = openSizes({ world, clock });
    expect([what, await next.list()]).toMatchObject([what, { ...NO_SIZES, tamCalculando: true }]);
    // Stops the measurement that this listing started, which could otherwise write a good file
    // over the next oddity.
    next.end();
    if (what !== 'a link') fs.writeFileSync(file, text);
  }
});

test('the sizes of very many folders are kept, whatever their names', async () => {
  const services = testServices(createWorld());
  const file = join(services.folders.home, 'tamanos.json');
  const sizes = createFolderSizes();
  sizes.add('', 9);
  // The names hold `],[`, which looks like the border between pairs. The list takes about 398,000
  // bytes, more than one piece of 256 KiB, so it is also cut and joined again.
  for (let n = 0; n < 20_000; n++) sizes.add(`${n} ],[`, n);
  await writeSizes(services, file, '/datos', { at: 0, total: 9, parcial: false, sizes });
  const kept = await leeCache(services, file, '/datos');
  expect(kept?.sizes.map.size).toBe(20_001);
  expect(kept?.sizes.map.get('19999 ],[')).toBe(19_999);
});

test('a measurement ends with the engine, after its time, and when it prints without end', async () => {
  const clock = manualClock();
  const openWith = (script: string) => openSizes({ clock, command: ['/bin/sh', '-c', script] });
  // With `exec` the kill reaches `sleep` itself. A shell's surviving child could hold the output
  // open, and `close` would come late.
  const { list, children, end, settled } = openWith('exec sleep 600');
  const killed = (child = children.at(-1)) => expect.poll(() => child?.signalCode).toBe('SIGKILL');
  await list();
  await clock.advance(15 * MINUTE);
  await killed();
  expect(await settled()).toMatchObject(NO_SIZES);
  await clock.advance(30 * MINUTE);
  expect(await list()).toMatchObject({ tamCalculando: true });
  end();
  await killed();
  expect(children).toHaveLength(2);

  // `yes` never prints a NUL, so its output is one record that outgrows 1 MiB. The clock does not
  // move here, so the time limit plays no part.
  const endless = openWith('exec yes');
  await endless.list();
  await killed(endless.children[0]);
});

test('at most four roots are ever measured', async () => {
  const { list, endWith, world } = openSizes();
  endWith(0);
  const measures = [];
  for (const name of ['a', 'b', 'c', 'd', 'e']) {
    const root = join(world.folder, name);
    fs.mkdirSync(root);
    measures.push((await list(root)).tamCalculando);
  }
  // The fifth root gets no state at all, and roots are not forgotten, so it stays without sizes
  // even when the others are done.
  expect(measures).toEqual([true, true, true, true, false]);
});

test('when there are too many folders, the deepest give way', () => {
  const { map, add, entries } = createFolderSizes(4);
  // With room for four, `a` pushes out `a/b/d`, `f/g/h` is refused because nothing deeper is left
  // to drop, `f` pushes out `a/b/c`, and the root pushes out `a/e`.
  for (const path of ['a/b/c', 'a/b/d', 'a/b', 'a/e', 'a', 'f/g/h', 'f', '']) add(path, 1);
  expect([...map.keys()].sort()).toEqual(['', 'a', 'a/b', 'f']);
  expect([...entries()].map(([path]) => path)).toEqual(['', 'a', 'f', 'a/b']);
});

test('the programs of both systems measure the same', () => {
  const root = join(createWorld().folder, 'datos');
  // One subfolder in each folder leaves a single possible order of records, so the outputs can be
  // compared as text. The hard link must count once, and the link to `/usr` must not be followed.
  fs.mkdirSync(join(root, 'a b\n', 'ñ'), { recursive: true });
  fs.writeFileSync(join(root, 'a b\n', 'ñ', 'x'), Buffer.alloc(100_000));
  fs.writeFileSync(join(root, 'a b\n', 'y'), Buffer.alloc(5000));
  fs.linkSync(join(root, 'a b\n', 'y'), join(root, 'a b\n', 'z'));
  fs.symlinkSync('/usr', join(root, 'usr'));
  const [linux, mac] = (['linux', 'darwin'] as const).map((platform) => {
    const [program = '', ...args] = TAM_CMD(platform);
    return execFileSync(program, [...args, root], { encoding: 'utf8', env: {} });
  });
  expect(mac).toBe(linux);
  // Three folders, each ended by a NUL, and the empty text after the last one.
  expect(linux?.split('\0')).toHaveLength(4);
});
