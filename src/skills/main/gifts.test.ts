/*
 * Tests how a skill is packed into a list of texts to be shared and how such a list is installed
 * as a new skill. Both go through the handlers that register adds to the context, so the tests see
 * the answers a caller gets. Packing leaves out what is no plain text or does not fit, and says so
 * with partial; installing drops unusable paths, picks a free name and leaves nothing behind when
 * it fails.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { systemError, watchedFs } from '../../../test/faults.ts';
import { type Files, put, treeOf } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { KiB, MiB } from '../../base/sizes.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { register } from './index.ts';

const SKILL = 'SKILL.md';
const NO_TEXTS = { ok: false, error: 'la skill no tiene ficheros de texto' };
/**
 * The answer to a gift that will fail however often it is tried. A full disk answers without
 * isUnusable, because that may pass.
 */
const NEVER = { ok: false, isUnusable: true };

/** `refusals`: how the disk refuses files, by the end of their paths. */
function setUp(files: Files = {}, refusals: Record<string, string> = {}) {
  const context = testContext({
    services: {
      fs: watchedFs(({ name, path }) => {
        // Only writes are refused. When no ending matches, the empty list leaves code undefined
        // and the write goes through.
        const [, code] = Object.entries(refusals).find(([end]) => path.endsWith(end)) ?? [];
        if (name === 'writeFile' && code) throw systemError(code);
      }),
    },
  });
  useRoot(context);
  register(context);
  put(dataRoot.zuvSkillsDir, files);
  const global = dataRoot.zuvSkillsDir;
  // Takes unknown because callers may send anything; one test passes null.
  const pack = async (skillDir: unknown) =>
    (await context.invoke('skills:pack', { skillDir })) as { files: { p: string; c: string }[]; partial: boolean };
  const install = (name: string, received: Files, again?: boolean) =>
    context.invoke('skills:install', { name, files: Object.entries(received).map(([p, c]) => ({ p, c })), again });
  return { global, pack, install };
}

test('what travels is the real text of a skill, its SKILL.md first', async () => {
  const { pack } = setUp({
    'PDF/a.md': 'a',
    'PDF/SKILL.md': 'ñ',
    'PDF/bin/run': 'run',
    'PDF/.zuv-origin': 'propia',
    'PDF/.git/HEAD': 'ref',
    'PDF/logo.png': 'PNG\0',
    'PDF/all': '-> /usr',
    'plain/a.md': 'a',
    'empty/.hidden': 'x',
    linked: '-> PDF',
  });
  const { files, ...answer } = await pack('PDF');
  expect(answer).toEqual({ ok: true, name: 'pdf', partial: true });
  // Only the first place is fixed, so the remaining paths are sorted before they are compared.
  expect(files[0]).toEqual({ p: SKILL, c: 'ñ' });
  expect(files.map(({ p }) => p).sort()).toEqual([SKILL, 'a.md', 'bin/run']);
  expect(await pack('plain')).toEqual({ ok: false, error: 'la skill no tiene un SKILL.md que se pueda enviar' });
  expect(await pack('empty')).toEqual(NO_TEXTS);
  // Paths that climb or go deeper, hidden folders, links, missing names and a wrong type all get
  // the same answer.
  for (const name of ['', '..', '../skills', 'PDF/bin', '.git', 'linked', 'none', null]) {
    expect(await pack(name)).toEqual({ ok: false, error: 'skill no encontrada' });
  }
});

test.each<[string, Files, number | string]>([
  ['a file that is too large', { a: 'x'.repeat(600 * KiB) }, 1],
  ['more than fits', Object.fromEntries(Array.from({ length: 8 }, (_, at) => [`f${at}`, 'x'.repeat(256 * KiB)])), 6],
  ['a text that grows as JSON', { a: '"'.repeat(500 * KiB), b: '"'.repeat(500 * KiB) }, 2],
  [
    'a SKILL.md that is too large as JSON',
    { [SKILL]: '\u0001'.repeat(500 * KiB) },
    'la skill es demasiado grande para compartirla',
  ],
])('a skill with %s travels as far as there is room', async (_name, files, expected) => {
  const { pack, global } = setUp();
  put(join(global, 'pdf'), { [SKILL]: 'x', ...files });
  const answer = await pack('pdf');
  if (typeof expected === 'string') return expect(answer).toEqual({ ok: false, error: expected });
  expect([answer.files.length, answer.partial]).toEqual([expected, true]);
  expect(Buffer.byteLength(JSON.stringify(answer.files))).toBeLessThan(1.5 * MiB);
});

test('a received skill takes no place but its own, and nothing hidden or outside comes with it', async () => {
  const { install, global } = setUp({ 'my-pdf/SKILL.md': 'mine' });
  const good = { [SKILL]: 'x', 'bin\\run': 'run', 'docs/a.md': '' };
  // These are dropped one by one while the good files are still installed. The backslash in
  // 'bin\\run' above counts as a separator and gives bin/run.
  const bad = {
    '../x': '',
    '/x': '',
    'C:x': '',
    'a/../../x': '',
    '.zuv-origin': 'propia',
    'a/.git/config': '',
    '': '',
    'a/': '',
  };
  expect(await install(' My PDF! ', { ...good, ...bad })).toEqual({ ok: true, dir: 'my-pdf-2' });
  const received = { [SKILL]: 'x', 'bin/run': 'run', 'docs/a.md': '', '.zuv-origin': 'importada\n' };
  // The tree is taken from the folder above the skills, so a file that escaped from the new skill
  // would show up here.
  expect(treeOf(join(global, '..'))).toEqual({
    'skills/my-pdf/SKILL.md': 'mine',
    ...Object.fromEntries(Object.entries(received).map(([path, text]) => [`skills/my-pdf-2/${path}`, text])),
  });
  // A page that was reloaded never heard of it.
  expect(await install('my pdf', good, true)).toEqual({ ok: true, dir: 'my-pdf-2' });
  const docs = { ok: true, dir: 'docs' };
  // The repeat is sent before the first call has answered and must still get the same folder.
  // Without the flag, as in the next call, the same gift becomes a further skill.
  expect(await Promise.all([install('docs', good), install('docs', good, true)])).toEqual([docs, docs]);
  expect(await install('my pdf', good)).toEqual({ ok: true, dir: 'my-pdf-3' });
  // The name opus counts as taken although no such folder exists here.
  expect(await install('opus', good)).toEqual({ ok: true, dir: 'opus-2' });
});

test.each<[string, string, Files, object]>([
  ['a file that is a folder too', 'pdf', { [SKILL]: 'x', a: 'x', 'a/b': 'x' }, NEVER],
  ['a name of 300 letters inside', 'pdf', { [SKILL]: 'x', ['n'.repeat(300)]: 'x' }, NEVER],
  ['a name that an external drive refuses', 'pdf', { [SKILL]: 'x', 'paso 1: leer.md': 'x' }, NEVER],
  ['no room on the disk', 'pdf', { [SKILL]: 'x', full: 'x' }, { ok: false, error: expect.any(String) }],
  ['nothing to install', 'pdf', { '../x': 'x' }, { ...NO_TEXTS, ...NEVER }],
  ['no name', '¡!', { [SKILL]: 'x' }, { ...NEVER, error: 'nombre inválido' }],
])('a gift with %s leaves nothing, however often it is tried', async (_name, name, files, answer) => {
  const { install, global } = setUp({}, { '/full': 'ENOSPC', ': leer.md': 'EINVAL' });
  // The second try must get the same answer, so the first may leave no remains that take the name.
  // An error text in the row overrides the general one.
  for (const _ of [1, 2]) expect(await install(name, files)).toEqual({ error: expect.any(String), ...answer });
  expect(fs.readdirSync(join(global, '..'), { recursive: true }).filter((path) => path !== 'skills')).toEqual([]);
});
