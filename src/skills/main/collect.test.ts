/*
 * Brings skills from a workspace or an imported project into the global skills folder, on real
 * folders, through a file system whose operations a test can watch and make fail. setUp lays the
 * folders out from maps of path to text; a test then runs the migration or the import and compares
 * both the returned lists and the trees that are left. The migration empties the old place, while
 * the import leaves it as it was. Several tests run a second time, because a skill that has
 * arrived must not come again under another name.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../test/faults.ts';
import { type Files, put, treeOf } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { ensureWorkspaceSkills, importaSkillsAGlobal } from './index.ts';
import { migraSkillsAGlobal } from './migrate.ts';

/**
 * The name inside the text matters: a skill that lands as pdf-my-app is expected to say name:
 * pdf-my-app there too, so tests compare with skill() of the new name.
 */
const skill = (name: string) => `---\nname: ${name}\n---\n`;

/**
 * Builds one workspace with its two skill folders and the global one. The callback sees the file
 * operations of the code under test, and a test throws from it to make one fail. dataRoot is read
 * only after useRoot has been called for this context.
 */
function setUp(
  files: { own?: Files; claude?: Files; global?: Files },
  see: (operation: FileOperation) => void = () => {},
) {
  const context = testContext({ services: { fs: watchedFs(see) } });
  useRoot(context);
  const { root } = context.world;
  // The folder's name ends up in new skill names: from "My App" comes the suffix my-app, so a
  // second pdf becomes pdf-my-app.
  const [app, global] = [join(root, 'My App'), dataRoot.zuvSkillsDir];
  const [own, claude] = [join(app, '.zuv/skills'), join(app, '.claude/skills')];
  for (const folder of [app, global]) fs.mkdirSync(folder, { recursive: true });
  put(own, files.own ?? {});
  put(claude, files.claude ?? {});
  put(global, files.global ?? {});
  return { context, root, app, global, own, claude, migrate: () => migraSkillsAGlobal(context, app, global) };
}

/**
 * A result with nothing in it. Tests spread it and fill in only the lists they expect, so toEqual
 * also proves that the other lists stayed empty.
 */
const NOTHING = { movidas: [], renombradas: [], iguales: [], falladas: [] };
/**
 * How a rename is reported when the skills folder has a different pdf already: de is the old name,
 * a the new one.
 */
const TAKEN = { de: 'pdf', a: 'pdf-my-app' };

describe("a workspace's own skills", () => {
  // Each row gives the starting folders, the lists that must not be empty, and the final skills
  // folder. In the last row .zuv/skills comes first and takes pdf-my-app; the pdf of
  // .claude/skills finds both names in use and gets pdf-my-app-2. Its text 'y' has no name line,
  // so it arrives unchanged.
  test.each<[string, Parameters<typeof setUp>[0], object, Files]>([
    [
      'move, from both of its folders',
      { own: { 'pdf/SKILL.md': 'x', 'pdf/bin/run': 'y' }, claude: { 'git/a': '1' } },
      { movidas: ['pdf', 'git'] },
      { 'pdf/SKILL.md': 'x', 'pdf/bin/run': 'y', 'git/a': '1' },
    ],
    [
      'go when the skills folder has the same, whatever their origins',
      {
        own: { 'pdf/a': 'x', 'pdf/.zuv-origin': 'propia', 'pdf/in/l': '-> ../a' },
        global: { 'pdf/a': 'x', 'pdf/in/l': '-> ../a' },
      },
      { iguales: ['pdf'] },
      { 'pdf/a': 'x', 'pdf/in/l': '-> ../a' },
    ],
    [
      'get a name of their own when it has others',
      { own: { 'pdf/SKILL.md': skill('pdf') }, claude: { 'pdf/SKILL.md': 'y' }, global: { 'pdf/a': 'x' } },
      { renombradas: [TAKEN, { de: 'pdf', a: 'pdf-my-app-2' }] },
      { 'pdf/a': 'x', 'pdf-my-app/SKILL.md': skill('pdf-my-app'), 'pdf-my-app-2/SKILL.md': 'y' },
    ],
  ])('%s', async (_, files, result, expected) => {
    const { context, app, own, claude, global, migrate } = setUp(files);
    expect(await migrate()).toEqual({ ...NOTHING, ...result });
    expect(treeOf(global)).toEqual(expected);
    // The emptied .claude/skills is removed, while .zuv/skills stays as an empty folder. treeOf
    // shows no empty folders, hence the separate checks for existence.
    expect([treeOf(app), fs.existsSync(claude), fs.existsSync(own)]).toEqual([{}, false, files.own !== undefined]);
    // A later pass must find nothing left to do: the old folder stays empty and no skill gets a
    // second copy.
    await ensureWorkspaceSkills(context, app);
    expect([fs.readdirSync(own), treeOf(global)]).toEqual([[], expected]);
  });

  // Links are compared by their text, not by where they lead: './b' and 'b' reach the same file
  // and still count as different.
  test.each<[string, string, string]>([
    ['a byte', 'x', 'y'],
    ['a link, though it leads to the same', '-> ./b', '-> b'],
    ['a link instead of a file', 'x', '-> b'],
  ])('%s makes two skills differ', async (_, own, global) => {
    // Both sides hold the same pdf/b, so pdf/a is the only difference and the links have something
    // to lead to.
    const both = { 'pdf/b': 'x' };
    const { migrate } = setUp({ own: { ...both, 'pdf/a': own }, global: { ...both, 'pdf/a': global } });
    expect(await migrate()).toEqual({ ...NOTHING, renombradas: [TAKEN] });
  });

  test('files, links and the history of a folder under git stay with it', async () => {
    // Only real folders with a skill's name are taken. README.md is a file, linked is a link, and
    // .git is a folder that must stay, so .claude/skills is not empty afterwards and is kept.
    const staying = { 'README.md': 'x', linked: '-> /elsewhere', '.git/HEAD': 'ref' };
    const { migrate, claude, global } = setUp({ claude: { ...staying, 'pdf/a': 'x' } });
    expect(await migrate()).toEqual({ ...NOTHING, movidas: ['pdf'] });
    expect([treeOf(claude), treeOf(global)]).toEqual([staying, { 'pdf/a': 'x' }]);
  });

  test('of a linked folder only the link goes, and none that leads to the skills folder', async () => {
    const { migrate, own, claude, root, global } = setUp({ global: { 'pdf/a': 'x' } });
    put(root, { 'shared/git/a': 'y' });
    // A link cannot be made where a folder stands, so the place is cleared first; force accepts
    // that there may be none. The key '' below means the folder itself, which turns own and claude
    // into links.
    fs.rmSync(own, { recursive: true, force: true });
    put(own, { '': `-> ${global}` });
    put(claude, { '': `-> ${root}/shared` });
    expect(await migrate()).toEqual(NOTHING);
    // The link to the skills folder survives: following it would treat the global skills as the
    // workspace's own. The other link is gone, yet its skill was neither moved nor deleted from
    // the shared folder.
    expect([treeOf(own), treeOf(claude), treeOf(global)]).toEqual([{ '': `-> ${global}` }, {}, { 'pdf/a': 'x' }]);
    expect(treeOf(join(root, 'shared'))).toEqual({ 'git/a': 'y' });
  });

  test("another project's are no skills of a folder that links to them", async () => {
    for (const take of [migraSkillsAGlobal, importaSkillsAGlobal]) {
      const { context, app, global, root } = setUp({});
      const theirs = { '.claude/skills/git/a': 'x', '.claude/skills/shared': '-> git' };
      put(join(root, 'other'), theirs);
      // Both skill folders of the workspace now resolve into the other project, so neither way in
      // may take its skills.
      put(app, { '.claude': '-> ../other/.claude', '.zuv': '-> ../other/.claude' });
      const stranger = { ...context, known: { ...context.known, isKnown: () => false } };
      // The two functions name the list of arrivals differently, movidas and copiadas, so only the
      // lists they share are matched. The empty skills folder below shows that nothing arrived.
      expect(await take(stranger, app, global)).toMatchObject({ renombradas: [], iguales: [], falladas: [] });
      await ensureWorkspaceSkills(stranger, app);
      expect([treeOf(join(root, 'other')), treeOf(global)]).toEqual([theirs, {}]);
    }
  });

  test('a skill that a backup brings back is no new one', async () => {
    const own = { 'pdf/SKILL.md': skill('pdf') };
    const started = setUp({ own, global: { 'pdf/a': 'x' } });
    expect(await started.migrate()).toEqual({ ...NOTHING, renombradas: [TAKEN] });
    // The restored skill says name: pdf again, while the one that arrived says name: pdf-my-app.
    // Compared byte by byte they differ, so without allowing for the new name each restore would
    // add another copy.
    put(started.own, own);
    expect(await started.migrate()).toEqual({ ...NOTHING, iguales: ['pdf'] });
    expect(fs.readdirSync(started.global)).toEqual(['pdf', 'pdf-my-app']);
  });

  test('a skill to which the skills folder has a link is no second one', async () => {
    const { migrate, own, global } = setUp({ own: { 'pdf/a': 'x' } });
    // Here the global pdf is only a link to the workspace's skill. Moving that skill away would
    // leave the link leading nowhere, so it is reported as failed and stays readable through the
    // link.
    put(global, { pdf: `-> ${own}/pdf` });
    expect(await migrate()).toEqual({ ...NOTHING, falladas: ['pdf'] });
    expect(fs.readFileSync(join(global, 'pdf/a'), 'utf8')).toBe('x');
  });

  test("a skill's links to its project lead there from its new place too, and the others stay as they are", async () => {
    // Read from .zuv/skills/pdf, '../../../docs' climbs over skills and .zuv to the workspace and
    // gives its docs folder. './a' stays within the skill, '../git/a' leads to a skill that comes
    // along, and '../../../gone' leads to nothing.
    const [docs, inside, beside, away] = ['../../../docs', './a', '../git/a', '../../../gone'];
    const links = {
      'pdf/docs': docs,
      'pdf/in/side': inside,
      'pdf/git': beside,
      'pdf/away': away,
      'pdf/all': '../all.md',
    };
    const skills = Object.fromEntries(Object.entries(links).map(([name, to]) => [name, `-> ${to}`]));
    for (const take of [migraSkillsAGlobal, importaSkillsAGlobal]) {
      // all.md lies beside the skills and is none itself, so it stays behind and the link to it
      // has to become absolute.
      const { context, app, global, own } = setUp({ own: { ...skills, 'git/a': 'x', 'all.md': 'stays' } });
      put(app, { 'docs/a': 'y' });
      await take(context, app, global);
      // Only docs and all are rewritten to absolute paths; the other three keep their relative
      // text. A partial match is needed because git arrives too, and the import also adds its
      // origin marks.
      expect(treeOf(global)).toMatchObject({
        ...skills,
        'pdf/docs': `-> ${app}/docs`,
        'pdf/all': `-> ${own}/all.md`,
      });
    }
  });

  test('the library of a home that is a workspace is left to the link that takes its place', async () => {
    const { context, global } = setUp({});
    const { home } = context.world;
    // For the home folder, .claude/skills is at once the skills folder of a workspace and the
    // user's own library. The migration must not empty it.
    put(home, { '.claude/skills/pdf/a': 'x' });
    expect(await migraSkillsAGlobal(context, home, global)).toEqual(NOTHING);
    expect(treeOf(join(home, '.claude'))).toEqual({ 'skills/pdf/a': 'x' });
  });
});

describe('when something goes wrong', () => {
  /** The skills folder is on another device than the workspace. */
  function refuseCrossing({ name, path, to = '' }: FileOperation): void {
    // Only a rename with exactly one end in the workspace is refused. Renames within either side
    // still work, so the code can set folders aside while it has to copy between the two.
    if (name === 'rename' && path.includes('My App') !== to.includes('My App')) throw systemError('EXDEV');
  }

  // A text, a file in a subfolder and a relative link, so that a copy has to carry all three kinds
  // over unchanged.
  const FILES = { 'pdf/SKILL.md': skill('pdf'), 'pdf/bin/run': 'y', 'pdf/link': '-> bin/run' };

  test('on another device a skill is copied, and gone from its old place', async () => {
    const { migrate, app, global } = setUp({ own: FILES }, refuseCrossing);
    expect(await migrate()).toEqual({ ...NOTHING, movidas: ['pdf'] });
    expect([treeOf(global), treeOf(app)]).toEqual([FILES, {}]);
  });

  test('a skill that some tool made read-only moves, and can be marked', async () => {
    // Moving a folder under another parent changes its '..' entry, which systems may refuse when
    // the folder lacks its owner's write bit, 0o200. A new name under the same parent is still
    // allowed here.
    const started = setUp({ own: FILES }, ({ name, path, to = '' }) => {
      const isReadOnly = name === 'rename' && !(fs.statSync(path).mode & 0o200);
      if (isReadOnly && join(path, '..') !== join(to, '..')) throw systemError('EACCES');
    });
    fs.chmodSync(join(started.own, 'pdf'), 0o555);
    expect(await started.migrate()).toEqual({ ...NOTHING, movidas: ['pdf'] });
    // The write bit must be back on, or no origin mark could be written into the skill later.
    expect(fs.statSync(join(started.global, 'pdf')).mode & 0o777).toBe(0o755);
  });

  test.each(['unlink', 'rmdir'])('a copy stays whole though the old skill cannot be deleted: %s', async (step) => {
    const { migrate, global, own } = setUp({ own: FILES }, (operation) => {
      // Crossing is refused first, so the skill has to be copied. With a plain rename there would
      // be no old skill left to delete, and the second refusal would never be met.
      refuseCrossing(operation);
      if (operation.name === step && operation.path.includes('My App')) throw systemError('EACCES');
    });
    expect(await migrate()).toEqual({ ...NOTHING, movidas: ['pdf'] });
    // What is left of it is no skill any more, so it does not come back as a second one.
    for (const _time of [1, 2]) expect(await migrate()).toEqual(NOTHING);
    expect([treeOf(global), fs.existsSync(join(own, 'pdf'))]).toEqual([FILES, false]);
  });

  test('a skill that is edited during its copy or its comparison stays', async () => {
    const edited = { ...FILES, 'pdf/SKILL.md': 'edited' };
    // An empty skills folder leads to a copy, one with the same skill to a comparison. Both end in
    // the deletion of the old skill, which is where an edit could be lost.
    for (const global of [{}, FILES]) {
      let done = false;
      const started = setUp({ own: FILES, global }, (operation) => {
        refuseCrossing(operation);
        const { name, path, to } = operation;
        // The old skill is about to be deleted.
        if (done || name !== 'rename' || !path.endsWith('/pdf') || !to?.includes('.borrada-')) return;
        // One edit only: the second migration sets the skill aside again and must then be left
        // alone.
        done = true;
        fs.writeFileSync(join(path, 'SKILL.md'), 'edited');
      });
      // File times advance in ticks of some milliseconds.
      await new Promise((resolve) => setTimeout(resolve, 20));
      await started.migrate();
      expect(treeOf(started.own)).toEqual(edited);
      // The edited text now differs from the pdf that is already in the skills folder, so it comes
      // as a skill of its own and neither version is lost.
      expect(await started.migrate()).toEqual({ ...NOTHING, renombradas: [TAKEN] });
      expect(treeOf(started.global)).toMatchObject({ ...FILES, 'pdf-my-app/SKILL.md': 'edited' });
    }
  });

  test('a full disk and a folder that may not be changed leave everything where it is', async () => {
    // Refusing 'open' stops the writing of the draft copy, refusing 'access' stops at the
    // workspace before anything has changed. The outcome must be the same, with no draft beside
    // the skills folder.
    for (const refused of ['open', 'access']) {
      const { migrate, own, global, root } = setUp({ own: FILES }, (operation) => {
        refuseCrossing(operation);
        const { name, path } = operation;
        if (name === refused && path.includes(refused === 'open' ? '.partial-' : 'My App')) throw systemError('ENOSPC');
      });
      expect(await migrate()).toEqual({ ...NOTHING, falladas: ['pdf'] });
      expect([treeOf(own), treeOf(global), fs.readdirSync(join(root, '.zuv'))]).toEqual([FILES, {}, ['skills']]);
    }
  });

  test('nothing moves while the data root is away', async () => {
    const { context, migrate, own, root, app } = setUp({ own: FILES });
    // An empty folder takes the root's path, so the path exists though its contents are elsewhere.
    // The workspace is put back into it to have something that could wrongly move. The root must
    // not gain a new skills folder either.
    fs.renameSync(root, `${root} elsewhere`);
    fs.mkdirSync(root);
    dataRoot.rootId = 'own';
    put(own, FILES);
    expect(await migrate()).toEqual(NOTHING);
    await ensureWorkspaceSkills(context, app);
    expect([treeOf(own), fs.readdirSync(root)]).toEqual([FILES, ['My App']]);
  });
});

describe('the skills of an imported project', () => {
  // The import's counterpart of NOTHING: copiadas stands in for movidas, and sinMarcar names
  // skills that arrived but could not be given their origin mark.
  const COPIED = { copiadas: [], renombradas: [], iguales: [], falladas: [], sinMarcar: [] };
  const take = ({ context, app, global }: ReturnType<typeof setUp>) => importaSkillsAGlobal(context, app, global);

  test('are copied and marked, unless the same one is there', async () => {
    const own = { 'pdf/SKILL.md': skill('pdf'), 'git/a': 'x', 'git/.zuv-origin': 'propia', 'same/a': 'x' };
    const started = setUp({ own, global: { 'pdf/a': 'other', 'same/a': 'x' } });
    expect(await take(started)).toEqual({ ...COPIED, copiadas: ['git'], renombradas: [TAKEN], iguales: ['same'] });
    // git brought the mark 'propia' and arrives as 'importada'. The skill named same was there
    // already, so it gets no mark.
    expect(treeOf(started.global)).toEqual({
      'pdf/a': 'other',
      'same/a': 'x',
      'git/a': 'x',
      'git/.zuv-origin': 'importada\n',
      'pdf-my-app/SKILL.md': skill('pdf-my-app'),
      'pdf-my-app/.zuv-origin': 'importada\n',
    });
    expect(treeOf(started.own)).toEqual(own);
  });

  test('write nothing through the links that they bring', async () => {
    const started = setUp({ global: { 'pdf/a': 'other' } });
    const { app, root, global } = started;
    // Both files of the skill lead to notes. The new name has to be written into SKILL.md and the
    // origin into .zuv-origin, and writing through either link would change a file outside the
    // skill. The result is a real SKILL.md with the text of notes under the new name.
    put(root, { notes: skill('notes') });
    put(app, {
      '.claude/skills/pdf/SKILL.md': `-> ${root}/notes`,
      '.claude/skills/pdf/.zuv-origin': `-> ${root}/notes`,
    });
    expect(await take(started)).toEqual({ ...COPIED, renombradas: [TAKEN] });
    expect(fs.readFileSync(join(root, 'notes'), 'utf8')).toBe(skill('notes'));
    expect(fs.readFileSync(join(global, 'pdf-my-app/SKILL.md'), 'utf8')).toBe(skill('pdf-my-app'));
  });

  // Marking is tried twice: after one failure the second attempt succeeds, after two the skill is
  // listed in sinMarcar. It counts as copied both times.
  test.each([
    [1, []],
    [2, ['pdf']],
  ])('are told when %i attempts to mark them fail', async (failures, sinMarcar) => {
    let left = failures;
    const started = setUp({ own: { 'pdf/a': 'x' } }, ({ name, path }) => {
      // The count goes down only for writes of the mark, because the conditions before it must
      // hold first.
      if (name === 'writeFile' && path.includes('.zuv-origin') && left-- > 0) throw systemError('EIO');
    });
    expect(await take(started)).toEqual({ ...COPIED, copiadas: ['pdf'], sinMarcar });
  });

  test('leave nothing behind when a copy fails', async () => {
    const started = setUp({ own: { 'pdf/a': 'x', 'pdf/b/c': 'y' } }, ({ name, path }) => {
      // The failure comes in the middle of the copy, when a subfolder is made. The listing below
      // also covers the folder above the skills, where a draft could be left.
      if (name === 'mkdir' && path.endsWith('/b')) throw systemError('ENOSPC');
    });
    expect(await take(started)).toEqual({ ...COPIED, falladas: ['pdf'] });
    expect(fs.readdirSync(join(started.global, '..'), { recursive: true })).toEqual(['skills']);
  });
});
