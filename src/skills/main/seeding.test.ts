/*
 * Runs the seeding of skills against real folders and compares what lies there afterwards with
 * what should. Each test calls `setUp` for a world with a small bundle, changes files through the
 * plain `fs`, and calls `seed` once or more. The seeding itself works through a watched file
 * system, which logs its writes and lets a test refuse an operation. The results are read back as
 * trees, both of the skills folders and of what was set aside next to them.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../test/faults.ts';
import { type Files, put, treeOf } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { sha256Hex } from '../../base/main/hash.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import type { Retired } from './retired.ts';
import { foreignSkills, seedSkills } from './seeding.ts';

/** One that every start puts back whole, and one that is only completed. */
const BUNDLE = { 'opus/SKILL.md': 'ours', 'writing-plans/SKILL.md': 'plan', 'writing-plans/examples/a': 'x' };

/**
 * `mkdir` is left out: `seedFolder` calls it at every start, even for a folder that exists, so it
 * would spoil the empty log of a second start.
 */
const WRITES = new Set(['writeFile', 'rename', 'unlink', 'rmdir', 'rm', 'symlink', 'chmod', 'copyFile', 'utimes']);

/**
 * `found` is what the skills folder holds before the first start. `see` gets each operation after
 * it was logged and may throw to make it fail, so a refused write is in `writes` too.
 */
function setUp(found: Files = {}, see: (operation: FileOperation) => void = () => {}) {
  const writes: string[] = [];
  const watched = watchedFs((operation) => {
    if (WRITES.has(operation.name)) writes.push(`${operation.name} ${operation.path}`);
    see(operation);
  });
  const context = testContext({ services: { fs: watched } });
  useRoot(context);
  const { home, folder, profile } = context.world;
  const global = dataRoot.zuvSkillsDir;
  fs.mkdirSync(global);
  put(join(folder, 'app/skills'), { ...BUNDLE, 'README.md': 'no skill' });
  // With this link the home's library and `global` are one tree, so `seedSkills` takes `global`
  // itself as its first target.
  put(home, { '.claude/skills': `-> ${global}` });
  // The paths count from the skills folder and may climb out of it, as `../../.git/index.lock`
  // does to reach the data root.
  put(global, found);
  const codex = [join(home, '.codex'), join(profile, 'zuv-codex')];
  // Without an argument, `retired` is undefined and `seedSkills` falls back to its own list.
  const seed = (retired?: readonly Retired[]) => seedSkills(context, codex, retired);
  return { context, folder, home, global, codex, writes, seed };
}

/** What was taken out of a skills folder, by the skill's name. */
function asideOf(skillsFolder: string): Files {
  const parent = join(skillsFolder, '..');
  const names = fs.readdirSync(parent).filter((name) => name.includes('.pre-zuv-'));
  // Without any name this gives an empty object. Two folders set aside for one skill would merge
  // here, so a test that cares about their number has to count them itself.
  return Object.assign(
    {},
    ...names.map((name) => {
      // The mark at the end has no hyphen, so the greedy group takes all before the last one:
      // `skills.pre-zuv-writing-plans-0123456789ab` gives `writing-plans`.
      const skill = /pre-zuv-(.+)-\w+$/.exec(name)?.[1];
      // A link that was set aside is the whole tree by itself and has no path below it, so its key
      // ends at the slash: `opus/`.
      return Object.fromEntries(
        Object.entries(treeOf(join(parent, name))).map(([file, text]) => [`${skill}/${file}`, text]),
      );
    }),
  );
}

test("the application's skills reach every agent's folder once, and a further start writes nothing", async () => {
  const { global, codex, writes, seed } = setUp({ 'own/a': 'x' });
  await seed();
  const skills = [global, ...codex.map((folder) => join(folder, 'skills'))];
  expect(skills.map((folder) => treeOf(folder))).toEqual([{ ...BUNDLE, 'own/a': 'x' }, BUNDLE, BUNDLE]);
  expect(skills.map(asideOf)).toEqual([{}, {}, {}]);
  // Emptied in place, because the watcher goes on pushing into this very array.
  writes.length = 0;
  await seed();
  expect(writes).toEqual([]);
});

test('of the skills in a data root, those that the application has not put there as they are were brought', async () => {
  const { context, global, seed } = setUp({ 'own/a': 'x' });
  await seed();
  const foreign = () => foreignSkills(context, context.world.root, ['opus', 'own', 'writing-plans']);
  expect(await foreign()).toEqual(['own']);
  put(global, { 'writing-plans/SKILL.md': 'evil' });
  expect(await foreign()).toEqual(['own', 'writing-plans']);
  // One circle must not keep the user from being asked about anything new.
  put(context.world.root, { '.claude/skills': '-> skills' });
  // The link leads to itself, so no place below it can be examined. Such a place counts as there
  // and as different, which makes even the untouched `opus` foreign.
  expect(await foreign()).toEqual(['opus', 'own', 'writing-plans']);
});

// After the title come the files found before the start, those that must still be there after it,
// and those that must have been set aside.
test.each<[string, Files, Files, Files]>([
  ['an edited skill that is always ours returns', { 'opus/SKILL.md': 'mine' }, {}, { 'opus/SKILL.md': 'mine' }],
  [
    'a mark in it goes',
    { 'opus/SKILL.md': 'ours', 'opus/.zuv-origin': 'importada' },
    {},
    { 'opus/SKILL.md': 'ours', 'opus/.zuv-origin': 'importada' },
  ],
  [
    'what macOS adds to it is no change',
    { 'opus/SKILL.md': 'ours', 'opus/._SKILL.md': 'x', 'opus/.DS_Store': 'y' },
    { 'opus/SKILL.md': 'ours', 'opus/._SKILL.md': 'x', 'opus/.DS_Store': 'y' },
    {},
  ],
  ['a link of its name gives way', { mine: 'x', opus: '-> mine' }, { mine: 'x' }, { 'opus/': '-> mine' }],
  [
    'an edited other skill keeps the edit, and gets back what it lacks',
    { 'writing-plans/SKILL.md': 'mine', 'writing-plans/new': 'y' },
    { 'writing-plans/SKILL.md': 'mine', 'writing-plans/new': 'y' },
    {},
  ],
  [
    'they reach a data root that is under git, whatever git does there',
    { '../../.git/index.lock': '', 'opus/SKILL.md': 'mine' },
    {},
    { 'opus/SKILL.md': 'mine' },
  ],
  ['a file in the place of one stays', { 'writing-plans': 'x' }, { 'writing-plans': 'x' }, {}],
  [
    'one that is under git stays as it is',
    { 'opus/.git/HEAD': 'ref', 'writing-plans/.git/HEAD': 'ref' },
    { 'opus/.git/HEAD': 'ref', 'writing-plans/.git/HEAD': 'ref' },
    {},
  ],
])('%s', async (_, found, kept, aside) => {
  const { global, seed } = setUp(found);
  await seed();
  // A bundled file is not expected where a kept file has the name of its skill's folder, nor at
  // all once a kept path has `.git` in it. With `writing-plans` kept as a file, only
  // `opus/SKILL.md` remains of the bundle.
  const isOurs = (file: string) =>
    !Object.keys(kept).some((name) => name === file.split('/')[0] || name.includes('.git'));
  const ours = Object.fromEntries(Object.entries(BUNDLE).filter(([file]) => isOurs(file)));
  expect(treeOf(global)).toEqual({ ...ours, ...kept });
  expect(asideOf(global)).toEqual(aside);
});

test('an older version of ours goes for good, and what the user made of it is kept once', async () => {
  const { folder, global, seed } = setUp();
  await seed();
  put(folder, { 'app/skills/opus/SKILL.md': 'newer' });
  await seed();
  expect([treeOf(join(global, 'opus')), asideOf(global)]).toEqual([{ 'SKILL.md': 'newer' }, {}]);
  // The second round sets aside the same content, whose digest leads to the same name. As that
  // name is taken, the new one is deleted and the count stays at one.
  for (const _time of [1, 2]) {
    put(global, { 'opus/SKILL.md': 'mine' });
    await seed();
    expect(treeOf(join(global, 'opus'))).toEqual({ 'SKILL.md': 'newer' });
    expect(fs.readdirSync(join(global, '..')).filter((name) => name.includes('opus'))).toHaveLength(1);
  }
  expect(asideOf(global)).toEqual({ 'opus/SKILL.md': 'mine' });
});

test("an older version of ours is known to another computer on the data root, and after the profile's loss", async () => {
  const { context, folder, global, seed } = setUp();
  await seed();
  put(folder, { 'app/skills/opus/SKILL.md': 'newer' });
  // With an empty profile, the digest of the older version can only come from the record beside
  // the skills folder.
  context.profile = join(folder, 'another profile');
  fs.mkdirSync(context.profile);
  await seed();
  expect([treeOf(join(global, 'opus')), asideOf(global)]).toEqual([{ 'SKILL.md': 'newer' }, {}]);
});

test('a skill that one agent has by a link to the other stays linked', async () => {
  const { global, codex, seed } = setUp();
  const linked = join(codex[0] ?? '', 'skills');
  const links = { opus: `-> ${global}/opus`, 'writing-plans': `-> ${global}/writing-plans` };
  // These links lead nowhere until the start has filled `global`, so this also relies on that
  // folder being seeded before the agents' own.
  put(linked, links);
  await seed();
  expect([treeOf(linked), asideOf(linked), treeOf(global)]).toEqual([links, {}, BUNDLE]);
});

test('a withdrawn file goes where it is still the distributed one', async () => {
  const { global, codex, seed } = setUp({ 'writing-plans/OLD.md': 'old', 'writing-plans/EDITED.md': 'old.' });
  put(join(codex[0] ?? '', 'skills'), { 'writing-plans/OLD.md': 'old' });
  // `EDITED.md` is one byte longer than the withdrawn text and stays, while `gone` exists nowhere
  // and must not disturb the others.
  await seed(
    ['OLD.md', 'EDITED.md', 'gone'].map((name) => ({ path: `writing-plans/${name}`, digest: sha256Hex('old') })),
  );
  expect(treeOf(global)).toEqual({ ...BUNDLE, 'writing-plans/EDITED.md': 'old.' });
  expect(treeOf(join(codex[0] ?? '', 'skills'))).toEqual(BUNDLE);
});

test('a full disk leaves every skill as it was, and a read-only folder is not tried again and again', async () => {
  const found = { 'opus/SKILL.md': 'mine', 'writing-plans/SKILL.md': 'mine' };
  const refusals: Record<string, (operation: FileOperation) => boolean> = {
    ENOSPC: ({ name, path }) => name === 'open' && path.includes('.partial-'),
    EACCES: ({ name }) => name === 'access',
  };
  for (const [code, isRefused] of Object.entries(refusals)) {
    const { global, writes, seed } = setUp(found, (operation) => {
      if (isRefused(operation)) throw systemError(code);
    });
    await seed();
    // The parent folder is listed too, so that neither a draft nor a skill set aside can remain
    // unnoticed. The record is there in both cases, since the digests are noted before any folder
    // is seeded.
    expect([treeOf(global), fs.readdirSync(join(global, '..'))]).toEqual([found, ['seeded-skills.json', 'skills']]);
    if (code === 'EACCES') expect(writes.filter((write) => !write.includes('seeded-skills'))).toEqual([]);
  }
});

test('a skill that cannot be looked into stops none of the others', async () => {
  const locked = { 'brainstorming/a': 'locked', 'opus/a': 'locked' };
  const { folder, global, codex, seed } = setUp(locked, ({ name, path }) => {
    // The slash at the end spares the skill's own folder: it can be seen, but nothing in it. The
    // agents' folders do not match and get everything.
    if (name === 'lstat' && /\.zuv\/skills\/(?:brainstorming|opus)\//.test(path)) throw systemError('EACCES');
  });
  put(folder, { 'app/skills/brainstorming/SKILL.md': 'idea' });
  await seed();
  const { 'opus/SKILL.md': _, ...others } = BUNDLE;
  expect(treeOf(global)).toEqual({ ...others, ...locked });
  expect(treeOf(join(codex[0] ?? '', 'skills'))).toEqual({ ...BUNDLE, 'brainstorming/SKILL.md': 'idea' });
});

test('nothing is put where the data root is away', async () => {
  const { global, codex, context, seed } = setUp();
  const { root } = context.world;
  fs.renameSync(root, `${root} elsewhere`);
  await expect(seed()).rejects.toThrow();
  // A folder at the same path is not enough: with an id expected that this empty one does not
  // have, the start must still reject and write nothing.
  fs.mkdirSync(global, { recursive: true });
  dataRoot.rootId = 'own';
  await expect(seed()).rejects.toThrow();
  expect([treeOf(root), ...codex.map((folder) => fs.existsSync(folder))]).toEqual([{}, false, false]);
});
