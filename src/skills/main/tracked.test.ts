/*
 * Checks which skills a migration may take out of a workspace, depending on what git tracks there.
 * Indexes are built byte by byte with `gitIndex`, so no git has to run and damaged or unusual ones
 * can be made as well. `setUp` puts files and one index on disk, and returns the migration
 * together with a log of index reads. The tests then compare the reported names with what is left
 * in the workspace.
 */
import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { watchedFs } from '../../../test/faults.ts';
import { type Files, put, treeOf } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { migraSkillsAGlobal } from './migrate.ts';

const EXTENDED = 0x4000;

/** Paths in the order of their bytes, as a git of that index version lists them. */
function gitIndex(paths: string[], version = 2, extension = ''): Buffer {
  // The header takes 12 bytes: the signature, the version at 4 and the number of entries at 8,
  // both big-endian.
  const head = Buffer.from('DIRC'.padEnd(12, '\0'));
  head.writeUInt32BE(version, 4);
  head.writeUInt32BE(paths.length, 8);
  let last = Buffer.alloc(0);
  const entries = paths.map((text) => {
    const path = Buffer.from(text);
    // An entry has 62 fixed bytes before its path, and version 3 adds two more for the extended
    // flags, which stay zero. The 7s are filler in fields that these tests do not depend on.
    const fields = Buffer.alloc(version === 3 ? 64 : 62, 7).fill(0, 62);
    fields.writeUInt16BE(path.length | (version === 3 ? EXTENDED : 0), 60);
    if (version < 4) {
      const length = fields.length + path.length;
      // Pads with one to eight NULs up to a multiple of 8, so a path always ends in one. For
      // `src/a` in version 2 that is 62 + 5 = 67 bytes, padded to 72.
      return Buffer.concat([fields, path], length + 8 - (length % 8));
    }
    // Version 4 stores how many bytes to drop from the end of the previous path, and then only the
    // rest of the new one.
    const shared = path.findIndex((byte, at) => byte !== last[at]);
    const dropped = last.length - shared;
    // The first of two bytes holds one less than its value. From the 241 bytes of the long name to
    // `src/a` all are dropped: 241 >> 7 is 1, stored as 0x80, and then 113. A reader gets (0 + 1)
    // * 128 + 113 = 241.
    const number = dropped < 0x80 ? [dropped] : [0x80 | ((dropped >> 7) - 1), dropped & 0x7f];
    last = path;
    return Buffer.concat([fields, Buffer.from(number), path.subarray(shared), Buffer.alloc(1)]);
  });
  // An extension is its four-letter name, a length of 2 in four bytes, and two bytes of content.
  const extensions = extension && `${extension}\0\0\0\x02ab`;
  return Buffer.concat([head, ...entries, Buffer.from(extensions), Buffer.alloc(20, 7)]);
}

/**
 * `team/ignored` is not in the index, but a skill that is tracked in part stays as a whole.
 */
const TEAM = { '.claude/skills/team/SKILL.md': 'x', '.claude/skills/team/ignored': 'x', '.claude/skills/ñu/a': 'x' };
/**
 * `tea` begins like the tracked `team`, so comparing names by their beginning alone would wrongly
 * keep it.
 */
const OWN = { '.claude/skills/tea/a': 'x', '.zuv/skills/old/a': 'x' };
/**
 * The long name makes version 4 need a number of two bytes.
 */
const TRACKED = [`.${'long'.repeat(60)}`, '.claude/skills/team/SKILL.md', '.claude/skills/ñu/a', 'src/a'].sort();
const below = (folder: string) => TRACKED.map((path) => folder + path);

/** A workspace in a folder of its own, with files and one git index by their paths below it. */
function setUp(files: Files, [place, index]: [string, Buffer]) {
  const reads: string[] = [];
  // Logs each opening of an index, so that the tests can count the reads.
  const watched = watchedFs(({ name, path }) => void (name === 'open' && path.endsWith('index') && reads.push(path)));
  const context = testContext({ services: { fs: watched } });
  useRoot(context);
  const app = join(context.world.root, 'mono/app');
  const global = dataRoot.zuvSkillsDir;
  put(app, files);
  // The index may lie above the workspace or beside it, where `put` has made no folder.
  fs.mkdirSync(dirname(join(app, place)), { recursive: true });
  fs.writeFileSync(join(app, place), index);
  return { app, global, reads, migrate: () => migraSkillsAGlobal(context, app, global) };
}

const skillsOf = (app: string) => ({ ...treeOf(app, '.claude'), ...treeOf(app, '.zuv') });

test.each<[string, Files, [string, Buffer]]>([
  ['of the workspace', {}, ['.git/index', gitIndex(TRACKED)]],
  ['in version 3', {}, ['.git/index', gitIndex(TRACKED, 3, 'TREE')]],
  ['in version 4', {}, ['.git/index', gitIndex(TRACKED, 4)]],
  ['with folders left out', {}, ['.git/index', gitIndex([...TRACKED, 'web/'], 3, 'sdir')]],
  ['above it', {}, ['../.git/index', gitIndex(below('app/'))]],
  ['above an unused one', { '.git/HEAD': 'ref' }, ['../.git/index', gitIndex(below('app/'))]],
  ['elsewhere', { '.git': 'gitdir: ../modules/app\n' }, ['../modules/app/index', gitIndex(TRACKED)]],
  ['written in other capitals', {}, ['../.git/index', gitIndex(below('App/'))]],
])('skills that a repository tracks stay, and the others move: %s', async (_, files, index) => {
  const { app, global, reads, migrate } = setUp({ ...TEAM, ...OWN, ...files }, index);
  // The skills folder already has the same `team`, which must not lead to the tracked one being
  // dropped as a duplicate.
  put(global, { 'team/SKILL.md': 'x', 'team/ignored': 'x' });
  expect(await migrate()).toMatchObject({ movidas: ['old', 'tea'], iguales: [], falladas: [] });
  // Both skills folders lie in one repository, so its index is read once for the two.
  expect([skillsOf(app), reads.length]).toEqual([TEAM, 1]);
});

// Each index is one that cannot be relied on, so nothing may move. With a lock in place, `indexIn`
// throws before it notices that the workspace has no index, and so never falls back to the one
// above.
test.each<[string, Files, [string, Buffer]]>([
  ['is split', {}, ['.git/index', gitIndex(['src/a'], 2, 'link')]],
  ['is cut short', {}, ['.git/index', gitIndex(TRACKED).subarray(0, -30)]],
  ['leaves their folder out', {}, ['.git/index', gitIndex(['.claude/', '.zuv/'], 3, 'sdir')]],
  ['is about to be replaced', { '.git/index.lock': '' }, ['.git/index', gitIndex(['src/a'])]],
  ['is about to be written', { '.git/index.lock': '' }, ['../.git/index', gitIndex(['src/a'])]],
  ['is out of reach', { '.git': 'gitdir: /media/drive/app\n' }, ['../.git/index', gitIndex(['src/a'])]],
])('all skills stay while the list of what git tracks %s', async (_, files, index) => {
  const { app, migrate } = setUp({ ...OWN, ...files }, index);
  expect(await migrate()).toMatchObject({ movidas: [], falladas: [] });
  expect(skillsOf(app)).toEqual(OWN);
});

test('a link that git tracks stays, and so does a skill that git tracks behind one, or that was cloned', async () => {
  const staying = {
    'team/skills/pdf/a': 'x',
    '.claude': '-> team',
    '.zuv/skills': '-> ../common',
  };
  // `.claude/skills` really lies in `team/skills`, and git lists paths by their real place. `pdf`
  // is found only because the folder is resolved before its prefix is made.
  const { app, migrate } = setUp({ ...staying, 'team/skills/cloned/.git/HEAD': 'ref', 'team/skills/own/a': 'x' }, [
    '.git/index',
    gitIndex(['.claude', '.zuv/skills', 'team/skills/pdf/a']),
  ]);
  expect(await migrate()).toMatchObject({ movidas: ['own'] });
  expect(treeOf(app)).toMatchObject({ ...staying, 'team/skills/cloned/.git/HEAD': 'ref' });
});

test('no list is read for a workspace without skills', async () => {
  // A loose file is no skill, and `untracked` drops a folder without names before it looks for a
  // repository.
  const { reads, migrate } = setUp({ '.claude/skills/README.md': 'x' }, ['.git/index', gitIndex(TRACKED)]);
  await migrate();
  expect(reads).toEqual([]);
});
