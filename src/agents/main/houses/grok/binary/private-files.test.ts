/*
 * Checks the private writes, the folder check beneath them, the choice of the trusted root and the
 * decision about the tool-server file. Most tests start from `openFiles`, which builds a world
 * with a profile and the private folders, then spoil something on the disk and look at what a
 * write does. Faults come in through the watched file system, whose callback sees an operation by
 * name and may throw in its place. The tool-server test works on texts alone and touches no file.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testServices } from '../../../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../../../test/faults.ts';
import { createWorld } from '../../../../../../test/world.ts';
import { createGrokHome } from '../home.ts';
import { grokMacJson } from './mac-tools.ts';
import { createPrivateFiles, unsafeFolder } from './private-files.ts';

/**
 * `_privateDir` makes one level and refuses a missing parent, so the profile is created first.
 */
function openFiles(see: Parameters<typeof watchedFs>[0] = () => {}) {
  const world = createWorld();
  fs.mkdirSync(world.profile);
  const services = testServices(world, { fs: watchedFs(see) });
  const folders = { userDataDir: world.profile, runtimeDir: join(world.profile, 'runtime'), baseEnv: {} };
  const home = createGrokHome(services, folders);
  const files = createPrivateFiles(services, home);
  for (const folder of [home.home, home.grokHome]) files._privateDir(folder);
  return { world, home, files, file: home.authFile };
}

/**
 * The mask drops the file type: 0o100600 becomes 0o600.
 */
const modeOf = (path: string) => fs.statSync(path).mode & 0o777;

test('a private file is the owner’s alone, and a failed write leaves the old one', () => {
  let isFull = false;
  const { home, files, file } = openFiles(({ name }) => {
    // `fsync` comes after the draft is written and before the rename, so a failure here must leave
    // the old file untouched.
    if (isFull && name === 'fsync') throw systemError('ENOSPC');
  });
  // File and folder start out readable by others, 0o644 and 0o755, to show that a write tightens
  // both.
  fs.writeFileSync(file, 'old', { mode: 0o644 });
  fs.chmodSync(home.grokHome, 0o755);
  // Two characters but three bytes in UTF-8: the size check after writing has to count bytes.
  files._writePrivateFile(file, 'né');
  expect([modeOf(home.grokHome), modeOf(file)]).toEqual([0o700, 0o600]);
  isFull = true;
  expect(() => files._writePrivateFile(file, 'new')).toThrow('ENOSPC');
  expect(files.readPrivateFile(file).toString()).toBe('né');
  // The draft of the failed write is gone too.
  expect(fs.readdirSync(home.grokHome)).toEqual(['auth.json']);
});

test('a write clears what a crash has left of an earlier one, and nothing else', () => {
  const { home, files, file } = openFiles();
  // Only the first name has the prefix `.auth.json.` that belongs to the file being written.
  for (const name of ['.auth.json.1.tmp', '.other.json.1.tmp']) fs.writeFileSync(join(home.grokHome, name), 'secret');
  files._writePrivateFile(file, 'new');
  expect(fs.readdirSync(home.grokHome).sort()).toEqual(['.other.json.1.tmp', 'auth.json']);
});

test('the home folder may be a link to another disk, and none below it', () => {
  const world = createWorld();
  const home = join(world.folder, 'link');
  fs.symlinkSync(world.home, home);
  fs.mkdirSync(join(home, 'real'));
  fs.symlinkSync('real', join(home, 'inner'));
  // The root is examined through its link, everything below it as the link itself. So `real`
  // passes, while `inner` is reported although it leads to the same folder.
  expect(unsafeFolder(fs, home, join(home, 'real'))).toBeUndefined();
  expect(unsafeFolder(fs, home, join(home, 'inner'))).toBe(join(home, 'inner'));
});

// Each row names the fault, the words expected in the error and a step that spoils a sound setup.
test.each<[string, string, (open: ReturnType<typeof openFiles>) => void]>([
  ['a link', 'destination', ({ file, world }) => fs.symlinkSync(join(world.home, 'other'), file)],
  ['a folder', 'destination', ({ file }) => fs.mkdirSync(file)],
  [
    'in a folder that is a link',
    'directory',
    ({ home, world }) => {
      // The folder is still empty, so it can be removed and replaced by a link.
      fs.rmdirSync(home.grokHome);
      fs.symlinkSync(world.root, home.grokHome);
    },
  ],
  ['below a folder where others write', 'directory parent', ({ world }) => fs.chmodSync(world.profile, 0o777)],
])('nothing is written over a file that is %s', (_, what, spoil) => {
  const open = openFiles();
  spoil(open);
  expect(() => open.files._writePrivateFile(open.file, 'secret')).toThrow(`Unsafe Grok private ${what}`);
  // In the first row the link points to this missing file; a write that followed the link would
  // have created it.
  expect(fs.existsSync(join(open.world.home, 'other'))).toBe(false);
});

test('trust begins at the home folder, or where the two folders part', () => {
  const { world } = openFiles();
  const rootOf = (userDataDir: string, runtimeDir: string) =>
    createGrokHome(testServices(world), { userDataDir, runtimeDir, baseEnv: {} }).trustedRoot;
  // A profile inside the home folder gives the home folder. Outside it, the root is the folder
  // above the profile, or `/` where the two paths share nothing else.
  expect(rootOf(world.profile, join(world.profile, 'runtime'))).toBe(world.home);
  expect(rootOf('/srv/app/profile', '/srv/app/profile/runtime')).toBe('/srv/app');
  expect(rootOf('/srv/a/profile', join(world.home, 'runtime'))).toBe('/');
});

test('the tool-server file follows the owner’s Mac, and stays as it is when it holds anything else', () => {
  const server = { command: '/opt/mac', args: ['serve'] };
  const text = grokMacJson(null, server).text as string;
  expect(JSON.parse(text)).toEqual({ mcpServers: { mac: { type: 'stdio', ...server } } });
  const [moved, leftAlone] = [
    { ...server, args: [] },
    { text: null, remove: false, mac: false },
  ];
  expect(grokMacJson(text, server)).toEqual({ text: null, remove: false, mac: true });
  expect(grokMacJson(text, moved)).toEqual({ text: grokMacJson(null, moved).text, remove: false, mac: true });
  expect(grokMacJson(text, null)).toEqual({ text: null, remove: true, mac: false });
  expect(grokMacJson(null, null)).toEqual(leftAlone);
  // A second server beside `mac`, the same keys in another order, and text that is not JSON all
  // count as foreign, so the file is left alone and the Mac is reported as absent.
  const more = JSON.stringify({ mcpServers: { ...JSON.parse(text).mcpServers, other: {} } });
  const otherOrder = '{"mcpServers":{"mac":{"command":"/opt/mac","type":"stdio","args":[]}}}';
  for (const foreign of [more, otherOrder, 'broken']) expect(grokMacJson(foreign, server)).toEqual(leftAlone);
});
