/*
 * Drives the skill channels as a page would, through `invoke`, against real files in a test
 * profile. Each test lays out a skills folder, sends requests and compares both the answers and
 * what is then on disk. The file system handed to the handlers reports its operations to a
 * callback, so that a test can make one of them fail.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../test/faults.ts';
import { type Files, put, treeOf } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { MiB } from '../../base/sizes.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { register } from './index.ts';

/**
 * The one answer that the three changing channels give to a name that is no plain folder name.
 */
const INVALID = { ok: false, error: 'nombre de skill inválido' };

/**
 * `see` learns of the handlers' file operations, and an error that it throws stands for a failure
 * of the disk. By default it does nothing.
 */
function setUp(files: Files = {}, see: (operation: FileOperation) => void = () => {}) {
  const context = testContext({ services: { fs: watchedFs(see) } });
  useRoot(context);
  register(context);
  put(dataRoot.zuvSkillsDir, files);
  return { ...context, global: dataRoot.zuvSkillsDir };
}

/**
 * Wraps lines in a head with a short body, so the cases need to spell out only the keys.
 */
const head = (lines: string) => `---\n${lines}\n---\ntext`;

describe('skills:list', () => {
  test('tells names, texts and origins, of real folders only', async () => {
    // The marker files cover the ways to an origin: `theirs` is read despite blanks and capitals,
    // `odd` holds an unknown word and falls back to `propia`, `opus` stays `propia` against its
    // marker, and `ponytail` is `importada` without one. The link, the loose file and `.git` must
    // not be listed.
    const { invoke, global } = setUp({
      'pdf/SKILL.md': head('name: PDF\ndescription: "Reads"\nicon: 📄\ncategory: Docs'),
      'plain/notes': 'x',
      'opus/.zuv-origin': 'importada',
      'ponytail/SKILL.md': 'x',
      'caveman/.zuv-origin': 'propia',
      'theirs/.zuv-origin': ' IMPORTADA\n',
      'odd/.zuv-origin': 'bought',
      linked: '-> pdf',
      'README.md': 'x',
      '.git/HEAD': 'ref',
    });
    fs.mkdirSync(join(global, 'huge'));
    // The text is ASCII, so its padded length is also its size: one byte more than 8 MiB. Such a
    // skill is still listed, but under its folder's name, with nothing taken from its head.
    fs.writeFileSync(join(global, 'huge/SKILL.md'), head('name: Huge').padEnd(8 * MiB + 1));
    const plain = (dir: string, origin: string) => ({ name: dir, desc: '', dir, icon: '', category: '', origin });
    const listed = (await invoke('skills:list', null)) as { dir: string }[];
    // Sorted here so that the test does not depend on the order in which the folders are listed.
    expect(listed.sort((a, b) => a.dir.localeCompare(b.dir))).toEqual([
      plain('caveman', 'propia'),
      plain('huge', 'propia'),
      plain('odd', 'propia'),
      plain('opus', 'propia'),
      { name: 'PDF', desc: 'Reads', dir: 'pdf', icon: '📄', category: 'Docs', origin: 'propia' },
      plain('plain', 'propia'),
      plain('ponytail', 'importada'),
      plain('theirs', 'importada'),
    ]);
    expect(await invoke('skill:read', { skillDir: 'huge' })).toBe('');
    expect(await invoke('skill:setCategory', { name: 'huge', category: 'x' })).toEqual({ ok: false, error: 'too-big' });
    // With the skills folder itself gone, the list is empty and the request does not fail.
    fs.rmSync(global, { recursive: true });
    expect(await invoke('skills:list')).toEqual([]);
  });
});

// `pdf/` and `pdf/../pdf` would lead to an existing skill if they were resolved as paths; they are
// refused all the same, since a name must be a single folder's.
test.each(['', '.', '..', '../secret', 'pdf/', 'pdf/../pdf', '/etc', '.git', null, undefined])(
  'the name %j reaches nothing',
  async (name) => {
    // `.git` gets a `SKILL.md` too, so that its refusal can come only from its name and not from a
    // text that is absent.
    const files = { 'pdf/SKILL.md': 'x', '.git/SKILL.md': 'x' };
    const { invoke, global } = setUp(files);
    put(join(global, '..'), { 'secret/SKILL.md': 'x' });
    expect(await invoke('skill:delete', { name })).toEqual(INVALID);
    expect(await invoke('skill:setCategory', { name, category: 'x' })).toEqual(INVALID);
    expect(await invoke('skill:setOrigin', { name, origin: 'propia' })).toEqual(INVALID);
    // Reading answers a bare string, so a refused name looks like a text that cannot be read.
    expect(await invoke('skill:read', { skillDir: name })).toBe('');
    // Compares from the parent folder, which would also show a change to the neighbour `secret`.
    expect(treeOf(join(global, '..'))).toEqual({
      'secret/SKILL.md': 'x',
      'skills/pdf/SKILL.md': 'x',
      'skills/.git/SKILL.md': 'x',
    });
  },
);

describe('skill:create', () => {
  test('installs what the catalog holds, once, and takes no text from outside', async () => {
    const { invoke, global } = setUp();
    const install = (name: unknown) => invoke('skill:create', { name, content: 'mine' });
    // The name is trimmed and put in lower case before the lookup, so the second request meets the
    // folder that the first one made.
    expect(await install(' Code-Reviewer ')).toEqual({ ok: true, folder: 'code-reviewer' });
    expect(await install('code-reviewer')).toEqual({ ok: false, exists: true });
    expect(await install('../pdf')).toEqual({ ok: false, error: 'unknown skill' });
    expect(treeOf(global)).toEqual({
      'code-reviewer/.zuv-origin': 'importada\n',
      'code-reviewer/SKILL.md': `---
name: code-reviewer
description: Review a diff for bugs, security and style, ranked by severity.
category: Quality
icon: 🔍
---

# code-reviewer

Review a diff for bugs, security and style, ranked by severity.

Use this skill when the task calls for code reviewer. Be surgical, verify your work, and never fabricate results.
`,
    });
  });

  test('leaves no empty skill that would pass for an installed one', async () => {
    // The callback reads this flag at each operation, so clearing it later lets the second try
    // succeed in the same context.
    let isFull = true;
    const { invoke, global } = setUp({}, ({ name, path }) => {
      if (isFull && name === 'writeFile' && path.includes('SKILL.md')) throw systemError('ENOSPC');
    });
    expect(await invoke('skill:create', { name: 'debugger' })).toMatchObject({ ok: false, error: /ENOSPC/ });
    // The recursive listing of the parent shows that neither a half-made skill nor a temporary
    // folder beside it is left.
    expect(fs.readdirSync(join(global, '..'), { recursive: true })).toEqual(['skills']);
    isFull = false;
    expect(await invoke('skill:create', { name: 'debugger' })).toEqual({ ok: true, folder: 'debugger' });
  });
});

test('requests that are sent together take effect in their order', async () => {
  const { invoke } = setUp({ 'debugger/old': 'x' });
  // Nothing is awaited between the requests. Were they not queued, creation could meet the old
  // folder and answer `exists`, or the category could find no `SKILL.md`.
  const answers = await Promise.all([
    invoke('skill:delete', { name: 'debugger' }),
    invoke('skill:create', { name: 'debugger' }),
    invoke('skill:setCategory', { name: 'debugger', category: 'Mine' }),
    invoke('skill:setOrigin', { name: 'debugger', origin: ' PROPIA ' }),
    invoke('skills:list'),
    invoke('skill:delete', { name: 'nothing' }),
  ]);
  // The list shows `propia` although creation marks a skill `importada`: the origin set afterwards
  // counts. Deleting a skill that is not there succeeds.
  expect(answers).toEqual([
    { ok: true },
    { ok: true, folder: 'debugger' },
    { ok: true },
    { ok: true, origen: 'propia' },
    [expect.objectContaining({ dir: 'debugger', category: 'Mine', origin: 'propia' })],
    { ok: true },
  ]);
});

describe('skill:setCategory', () => {
  test('edits the text behind a link, and keeps its mode and every byte that is not UTF-8', async () => {
    const { invoke, global } = setUp({ 'pdf/in/text': '', 'pdf/SKILL.md': '-> in/text' });
    const text = join(global, 'pdf/in/text');
    // A lone `\xe9` is not valid UTF-8. Decoding the file as such and writing it back would turn
    // it into a replacement character.
    fs.writeFileSync(text, Buffer.from('---\nname: caf\xe9\n---\n\xa0', 'latin1'));
    fs.chmodSync(text, 0o600);
    expect(await invoke('skill:setCategory', { name: 'pdf', category: ' Añadas ' })).toEqual({ ok: true });
    // The new category is written as UTF-8 between the untouched bytes. Read as Latin-1, its "ñ"
    // shows as two characters, one for each byte.
    const expected = `---\nname: caf\xe9\ncategory: ${Buffer.from('Añadas').toString('latin1')}\n---\n\xa0`;
    expect([fs.readFileSync(text, 'latin1'), fs.statSync(text).mode & 0o777]).toEqual([expected, 0o600]);
    // The link is still a link, so the edit went to its target and did not put a new file in its
    // place.
    expect(fs.readlinkSync(join(global, 'pdf/SKILL.md'))).toBe('in/text');
  });

  test('needs a text', async () => {
    const { invoke } = setUp({ 'pdf/a': 'x' });
    const answer = { ok: false, error: 'SKILL.md not found' };
    expect(await invoke('skill:setCategory', { name: 'pdf', category: 'x' })).toEqual(answer);
  });
});

const MANAGED = 'esta skill viene de un proyecto de terceros y la repone el arranque: siempre es importada';

// `caveman` has no folder here and still gets the answer for third-party skills, so the rules
// about names come before the search for the folder. `PDF` finds `pdf`, as capitals do not matter.
test.each([
  ['PONYTAIL', 'propia', { ok: false, error: MANAGED }],
  ['caveman', 'propia', { ok: false, error: MANAGED }],
  ['opus', 'importada', { ok: false, error: 'esta skill se escribio para la app: siempre es propia' }],
  ['PDF', 'importada', { ok: true, origen: 'importada' }],
  ['pdf', 'mine', { ok: false, error: 'origen inválido' }],
  ['nothing', 'propia', { ok: false, error: 'skill no encontrada' }],
])('the origin of %s as %s', async (name, origin, answer) => {
  const { invoke, global } = setUp({ 'pdf/a': 'x', 'ponytail/a': 'x' });
  expect(await invoke('skill:setOrigin', { name, origin })).toEqual(answer);
  // Only the accepted change leaves a marker, so `answer.ok` also tells whether the file must
  // exist.
  expect(fs.existsSync(join(global, 'pdf/.zuv-origin'))).toBe(answer.ok);
});

test('while the data root is away nothing is reported as done, nor written', async () => {
  const { invoke, world } = setUp({ 'pdf/SKILL.md': 'x' });
  // An empty folder takes the root's place, as an unmounted disk may leave one. That the path
  // exists must not be enough.
  fs.renameSync(world.root, `${world.root} elsewhere`);
  fs.mkdirSync(world.root);
  dataRoot.rootId = 'own';
  const away = { ok: false, error: 'La carpeta de skills no está disponible.' };
  expect(await invoke('skill:delete', { name: 'pdf' })).toEqual(away);
  expect(await invoke('skill:create', { name: 'debugger' })).toEqual(away);
  // The list has no form for an error and is empty. The folder must be empty too: no request may
  // start a second skills folder there.
  expect([await invoke('skills:list'), fs.readdirSync(world.root)]).toEqual([[], []]);
});
