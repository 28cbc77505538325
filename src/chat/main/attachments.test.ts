/*
 * Runs the attachment handlers against real files in a temporary world, and checks what they
 * answer and what is left in the folder. Each test calls them through the context's invoke, as the
 * page would. A watcher sees the file operations and can throw to make one fail. Registering a
 * second time on the same world plays the next start of the program.
 */
import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../test/faults.ts';
import { MiB } from '../../base/sizes.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import type { Attachment } from '../records.ts';
import { registerAttachments } from './attachments.ts';

function setUp(see: (operation: FileOperation) => void = () => {}) {
  const context = testContext({ services: { fs: watchedFs(see) } });
  // The name holds "%25", so a plain path that was decoded like a URL, or a URL decoded twice,
  // would miss the folder.
  const folder = join(context.world.root, '100%25', 'attachments');
  dataRoot.attachmentsDir = folder;
  registerAttachments(context);
  const { invoke } = context;
  return {
    ...context,
    folder,
    save: async (name?: string) => (await invoke('attach:save', { name, data: Buffer.from('abc') })) as Attachment,
    own(name: string) {
      const path = join(context.world.home, name);
      fs.writeFileSync(path, 'mine');
      return path;
    },
  };
}

// Slashes are replaced, so a name cannot lead out of the folder, and a run of other unfit
// characters becomes one "_". A long name keeps its extension: 76 letters and ".png" make 80
// characters.
test.each([
  ['mi informe (2).pdf', 'mi_informe_2_.pdf'],
  ['../../a', '.._.._a'],
  [`${'a'.repeat(200)}.png`, `${'a'.repeat(76)}.png`],
  ['ñ ñ', '_'],
  ['', 'file'],
  [undefined, 'file'],
])('bytes named %j are saved as %j', async (given, name) => {
  const { save, folder, clock } = setUp();
  // Both saves have the same name and the same time, so only the random part keeps them apart.
  const [first, second] = await Promise.all([save(given), save(given)]);
  expect(first).toMatchObject({ ok: true, name });
  // Replaces the six random characters in the last part of the path, which leaves the time and the
  // name to compare.
  expect(first.path.replace(/-[a-z\d]{6}-(?=[^/]*$)/, '|')).toBe(join(folder, `${clock.now()}|${name}`));
  expect(fs.readFileSync(first.path, 'utf8')).toBe('abc');
  expect(fs.readdirSync(folder).sort()).toEqual([basename(first.path), basename(second.path)].sort());
});

test('without a data root, copies go to the profile', async () => {
  const { save, profile } = setUp();
  // Set after the handlers were registered, so the folder has to be looked up at the time of the
  // save.
  dataRoot.attachmentsDir = null;
  expect(dirname((await save('a')).path)).toBe(join(profile, 'attachments'));
});

test('nobody else reads what is attached, nor what an older version copied', async () => {
  const { invoke, save, own, folder, world } = setUp();
  const program = own('programa');
  fs.chmodSync(program, 0o775);
  const modeOf = (path: string) => (fs.statSync(path).mode & 0o777).toString(8);
  const paths = [(await save()).path, ((await invoke('attach:from-path', program)) as Attachment).path, folder];
  // The program's 775 becomes 700: the owner may still run it, and the rights of group and others
  // are gone.
  expect(paths.map(modeOf)).toEqual(['600', '700', '700']);

  // Opens the folder to others, as if left so earlier; the next registration closes it again, but
  // not at once, hence the poll.
  fs.chmodSync(folder, 0o755);
  registerAttachments(testContext({ world }));
  await expect.poll(() => modeOf(folder)).toBe('700');
});

test('a file is copied by its content and keeps its own name; what is no file is refused', async () => {
  const { invoke, own, world, folder } = setUp();
  const [link, fifo] = [join(world.home, 'mi nota.txt'), join(world.home, 'fifo')];
  // The copy takes its name from the link and its content from the file behind it.
  fs.symlinkSync(own('a'), link);
  execFileSync('mkfifo', [fifo]);

  const copy = (await invoke('attach:from-path', link)) as Attachment;
  expect(copy).toEqual({ ok: true, name: 'mi nota.txt', path: expect.stringMatching(/-mi_nota\.txt$/) });
  // With the original gone, the content can only come from the copy. The link now leads nowhere,
  // and so is one of the refused paths below.
  fs.rmSync(join(world.home, 'a'));
  expect(fs.readFileSync(copy.path, 'utf8')).toBe('mine');

  for (const path of [link, fifo, world.home, '', undefined]) {
    expect(await invoke('attach:from-path', path)).toEqual({ ok: false, error: expect.any(String) });
  }
  expect(await invoke('attach:from-path', world.home)).toEqual({ ok: false, error: 'IS_FOLDER' });
  expect(fs.readdirSync(folder)).toHaveLength(1);
});

test.each([
  ['writeFile', systemError('ENOSPC'), 'NO_SPACE'],
  ['fsync', new Error('No Space left'), 'NO_SPACE'],
  ['rename', new Error('broken'), 'broken'],
  ['writeFile', new Error(''), 'save failed'],
])('a %s that fails with %s leaves nothing behind', async (step, failure, error) => {
  const { save, invoke, own, folder } = setUp(({ name, tear }) => {
    // Without copyFile, attaching by path also has to go through the step that fails here.
    if (name === 'copyFile') throw systemError('ENOTSUP');
    if (name !== step) return;
    tear?.();
    throw failure;
  });
  expect(await save('a')).toEqual({ ok: false, error });
  // Attaching by path passes the failure's own message on, also for a full disk.
  expect(await invoke('attach:from-path', own('a'))).toEqual({ ok: false, error: failure.message || 'attach failed' });
  expect(fs.readdirSync(folder)).toEqual([]);
});

test('the next start clears what a killed run was copying, and nothing else', async () => {
  let killed = false;
  const { save, folder, world } = setUp(({ name }) => {
    // Neither moving the draft nor removing it works any more, so it stays behind as after a kill.
    if (killed && (name === 'rename' || name === 'rm')) throw new Error('killed');
  });
  // A name with "partial" in it, to show that the clearing does not take a finished copy for a
  // draft.
  const kept = await save('.partial-a.partial');
  killed = true;
  await save('b');
  expect(fs.readdirSync(folder)).toHaveLength(2);

  registerAttachments(testContext({ world }));
  await expect.poll(() => fs.readdirSync(folder)).toEqual([basename(kept.path)]);
});

test('only a copy is shown or deleted', async () => {
  const { save, invoke, own, folder } = setUp();
  const { path } = await save('a.JPG');
  const mine = own('mine.png');
  fs.symlinkSync(mine, join(folder, 'link.png'));
  fs.symlinkSync(dirname(mine), join(folder, 'way'));
  fs.mkdirSync(join(folder, 'folder.png'));
  // A neighbour whose path begins with the same characters, which a mere comparison of beginnings
  // would let in.
  fs.mkdirSync(`${folder}2`);
  fs.writeFileSync(`${folder}2/a.png`, '');

  // The last, empty name gives the attachments folder itself.
  const inside = ['link.png', 'way/mine.png', 'folder.png', '../attachments2/a.png', 'gone.png', ''];
  for (const other of [mine, '', undefined, ...inside.map((name) => `${folder}/${name}`)]) {
    expect(await invoke('attach:dataurl', other)).toEqual({ ok: false });
    expect(await invoke('attach:delete', other)).toEqual({ ok: false, skipped: true });
  }
  expect(fs.existsSync(mine)).toBe(true);
  expect(await invoke('attach:dataurl', (await save('a.txt')).path)).toEqual({ ok: false });

  // A copy is found by its path and by its file URL; the type comes from ".JPG" in any letter
  // case.
  for (const form of [path, pathToFileURL(path).href]) {
    expect(await invoke('attach:dataurl', form)).toEqual({ ok: true, url: 'data:image/jpeg;base64,YWJj' });
  }
  expect(await invoke('attach:delete', path)).toEqual({ ok: true });
  expect(fs.existsSync(path)).toBe(false);
});

test('a copy is one also when the way to its folder leads through a link', async () => {
  const { save, invoke, world } = setUp();
  // The link leads to the home folder itself, so one file has two paths, and the check has to see
  // them as the same.
  fs.symlinkSync(world.home, join(world.home, 'way'));
  dataRoot.attachmentsDir = join(world.home, 'way', 'attachments');
  const { path } = await save('a.png');
  expect(await invoke('attach:dataurl', path)).toMatchObject({ ok: true });
  expect(await invoke('attach:delete', path)).toEqual({ ok: true });
});

test('nothing is read of an image over 64 MiB', async () => {
  const steps: string[] = [];
  const { save, invoke } = setUp(({ name }) => void steps.push(name));
  const { path } = await save('a.png');
  // Lengthens the three bytes to one more than the limit, without writing the content.
  fs.truncateSync(path, 64 * MiB + 1);
  expect(await invoke('attach:dataurl', path)).toEqual({ ok: false, tooBig: true });
  expect(steps).not.toContain('read');
});
