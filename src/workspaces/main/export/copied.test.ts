import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../../test/faults.ts';
import { filesIn, put } from '../../../../test/files.ts';
import { createWorld, type World } from '../../../../test/world.ts';
import { sealEnvelope } from '../../../base/main/two-copy-envelope.ts';
import { createBoardService } from '../../../board/main/index.ts';
import { assignZuvRoot } from '../adopt.ts';
import { createKnown } from '../known/index.ts';
import { clearConvMove, finishUiMove } from '../moves.ts';
import { resolveDataRoot } from '../resolve.ts';
import { dataRoot, type RootPorts } from '../root.ts';

const ID = 'zuv-original';

const CHANGES = ['writeFile', 'rename', 'copyFile', 'unlink', 'rm'];

/** What a root holds whose workspaces have these folders. */
function stores(folders: string[]) {
  const workspaces = folders.map((folder, index) => ({ id: `w${index}`, folder }));
  const keys = { workspaces: JSON.stringify(workspaces) };
  const [folder] = folders;
  return {
    '.zuv/root-id': ID,
    '.zuv/ui-keys.json': String(sealEnvelope(3, { keys, docId: 'original' })),
    '.zuv/loops.json': JSON.stringify([{ gate: `cd '${folder}' && make` }]),
  };
}

/** One computer, on which a root with the workspaces "uno" and "dos" is in use. */
function computer(world = createWorld()) {
  const contextWith = (see: (operation: FileOperation) => void) =>
    testContext({ world, services: { fs: watchedFs(see) } });

  /** A start as far as the first words of the page, with the root that the user has chosen in the menu. */
  async function open(root?: string, see: (operation: FileOperation) => void = () => {}) {
    const context = contextWith(see);
    const ports = { ensureGlobalSkills() {}, rebasa: createBoardService(context).rebasa } as unknown as RootPorts;
    if (root) assignZuvRoot(context, ports, root);
    await resolveDataRoot(context, ports, {});
    const chatsFrom = dataRoot.zuvRootMovedConv;
    await finishUiMove(context, ports);
    clearConvMove(context);
    return { id: dataRoot.rootId, root: dataRoot.zuvRootPath, chatsFrom, known: createKnown(context) };
  }
  return { world, open, at: (name: string) => join(world.home, name), ...world };
}

function layoutIn(root: string) {
  const { value } = JSON.parse(fs.readFileSync(join(root, '.zuv/ui-keys.json'), 'utf8'));
  const workspaces: { folder: string }[] = JSON.parse(value.keys.workspaces);
  return { docId: value.docId, folders: workspaces.map(({ folder }) => folder) };
}

const copy = (from: string, to: string) => fs.cpSync(from, to, { recursive: true, verbatimSymlinks: true });

async function inUse(world?: World) {
  const app = computer(world);
  const { root } = app;
  put(root, { 'uno/x': '', 'dos/x': '', ...stores([join(root, 'uno'), join(root, 'dos')]) });
  const first = await app.open(root);
  first.known.meet([
    { id: 'w0', folder: join(root, 'uno') },
    { id: 'w1', folder: join(root, 'dos') },
  ]);
  first.known.decide(['', 'w0'], true);
  return app;
}

test('a copy works in its own folders, with the user’s word on the original, which stays as it was', async () => {
  const { open, root, at } = await inUse();
  const before = filesIn(root);
  const other = at('Copias/Telvano');
  copy(root, other);
  const opened = await open(other);
  expect(opened).toMatchObject({ id: expect.stringMatching(/^zuv-[0-9a-f]{24}$/), root: other, chatsFrom: root });
  expect(layoutIn(other)).toEqual({
    docId: expect.not.stringMatching('original'),
    folders: [`${other}/uno`, `${other}/dos`],
  });
  expect(filesIn(other)['.zuv/loops.json']).toContain(`cd '${other}/uno'`);
  const known = ['', 'uno', 'dos'].map((name) => opened.known.isKnown(join(other, name)));
  expect(known).toEqual([true, true, false]);

  expect(await open()).toMatchObject({ id: opened.id, chatsFrom: '' });
  expect(await open(root)).toMatchObject({ id: ID, chatsFrom: '' });
  expect(filesIn(root)).toEqual(before);
  expect(await open(other)).toMatchObject({ id: opened.id, chatsFrom: '' });

  // Weeks later.
  copy(other, at('second'));
  const second = await open(at('second'));
  expect([second.chatsFrom, layoutIn(at('second')).folders[0]]).toEqual([other, `${at('second')}/uno`]);
  expect(new Set([ID, opened.id, second.id]).size).toBe(3);
});

test.each([true, false])(
  'what was unfinished in the original waits in the copy for the user’s word (%s)',
  async (word) => {
    const { open, root, at } = await inUse();
    const metIn = (place: string) =>
      ['uno', 'dos'].map((name, index) => ({ id: `w${index}`, folder: join(place, name) }));
    const original = (await open()).known;
    original.meet(metIn(root));
    original.decide(['w1'], null);
    copy(root, at('copy'));
    await open(at('copy'));
    // Its data root has not been met before the next start.
    const { known } = await open();
    const met = metIn(at('copy'));
    expect([known.isRootKnown(), known.meet(met).map(({ id }) => id)]).toEqual([false, ['', 'w0', 'w1']]);
    known.decide(['', 'w0', 'w1'], word);
    const next = (await open()).known;
    expect([next.isRootKnown(), next.meet(met), next.isKnown(at('copy/uno'))]).toEqual([true, [], true]);
    // Nobody was asked about what may have reached a folder since.
    expect(next.clean()).toMatchObject([{ id: 'w1', isRefused: false }]);
    expect((await open(root)).known.isRootKnown()).toBe(true);
  },
);

test('a backup from before a move works in its own folders, too, and the moved root in its', async () => {
  const { open, root, at, folder } = await inUse();
  const [backup, moved] = [join(folder, 'usb/backup'), at('Documents/Nuevo')];
  copy(root, backup);
  fs.renameSync(root, moved);
  expect((await open()).root).toBe(moved);
  for (const place of [backup, moved]) {
    await open(place);
    expect(layoutIn(place).folders).toEqual([join(place, 'uno'), join(place, 'dos')]);
  }
});

test('a workspace by which a link leads from the copy back into the original is asked about anew', async () => {
  const { open, root, at } = await inUse();
  put(root, { link: `-> ${root}/uno` });
  const { known } = await open();
  known.meet([{ id: 'linked', folder: join(root, 'link') }]);
  known.decide(['linked'], true);
  copy(root, at('copy'));
  const opened = await open(at('copy'));
  expect(opened.known.mayWorkIn(at('copy/link'))).toBe(false);
});

test('a copy is told by its layout alone where the profile knows neither', async () => {
  const { open, root, at, profile } = await inUse();
  copy(root, at('copy'));
  fs.rmSync(profile, { recursive: true });
  const { id, chatsFrom } = await open(at('copy'));
  // Page storage may hold changes of that very document, from an earlier version.
  const layout = { docId: 'original', folders: [at('copy/uno'), at('copy/dos')] };
  expect([id === ID, chatsFrom, layoutIn(at('copy'))]).toEqual([false, root, layout]);
});

test('a copy without workspaces is told by the place where the user has worked before', async () => {
  const { open, root, at } = computer();
  put(root, stores([]));
  await open(root);
  copy(root, at('copy'));
  expect((await open(at('copy'))).id).not.toBe(ID);
  expect((await open(root)).id).toBe(ID);
});

test.each<[what: string, arrange: (root: string, at: (name: string) => string) => string]>([
  [
    'has moved while another was in use',
    (root, at) => {
      fs.renameSync(root, at('moved'));
      return at('moved');
    },
  ],
  [
    'is reached by a link',
    (root, at) => {
      fs.symlinkSync(root, at('link'));
      return at('link');
    },
  ],
  [
    'has the same data by a link',
    (root, at) => {
      copy(root, at('other'));
      fs.rmSync(at('other/.zuv'), { recursive: true });
      fs.symlinkSync(join(root, '.zuv'), at('other/.zuv'));
      return at('other');
    },
  ],
])('a root that %s keeps its id, and its workspaces follow', async (_what, arrange) => {
  const { open, root, at } = await inUse();
  put(at('free'), { x: '' });
  await open(at('free'));
  const place = arrange(root, at);
  expect(await open(place)).toMatchObject({ id: ID, root: place, chatsFrom: root });
  expect(layoutIn(place)).toEqual({ docId: 'original', folders: [`${place}/uno`, `${place}/dos`] });
});

test('a workspace outside the data root is no sign of a copy', async () => {
  const { open, root, at } = computer();
  put(at('drive/project'), { x: '' });
  put(at('drive'), { '.zuv/root-id': 'zuv-another' });
  put(root, stores([at('drive/project'), at('gone/project')]));
  expect(await open(root)).toMatchObject({ id: ID, chatsFrom: '' });
  expect(layoutIn(root).folders).toEqual([at('drive/project'), at('gone/project')]);
  // A drive that does not answer would hold up every start.
  const asked: string[] = [];
  await open(undefined, ({ path }) => asked.push(path));
  expect(asked.filter((path) => path.startsWith(at('drive')))).toEqual([]);
});

test('a workspace that is gone from elsewhere, with a namesake in the copy, does not lead the others astray', async () => {
  const { open, root, at } = computer();
  put(root, { 'uno/x': '', ...stores([at('gone/uno'), join(root, 'uno')]) });
  await open(root);
  copy(root, at('copy'));
  expect(await open(at('copy'))).toMatchObject({ chatsFrom: root });
  expect(layoutIn(at('copy')).folders).toEqual([at('gone/uno'), at('copy/uno')]);
});

test('cut short at any write, a copy is settled by the next start', async () => {
  for (let at = 0, wasCut = true; wasCut; at++) {
    const app = await inUse();
    const { root } = app;
    const other = app.at('copy');
    copy(root, other);
    assignZuvRoot(testContext({ world: app.world }), { ensureGlobalSkills() {} }, other);
    let left = at;
    wasCut = false;
    await app
      .open(undefined, ({ name }) => {
        if (!CHANGES.includes(name) || left-- > 0) return;
        wasCut = true;
        throw systemError('EIO');
      })
      .catch(() => {});
    const { id, chatsFrom, known } = await app.open();
    expect([at, known.isRootKnown()]).toEqual([at, false]);
    expect([at, layoutIn(other).folders]).toEqual([at, [`${other}/uno`, `${other}/dos`]]);
    expect([at, id === ID, filesIn(root)['.zuv/root-id']]).toEqual([at, false, ID]);
    expect([at, chatsFrom]).toEqual([at, wasCut ? root : '']);
    if (!wasCut) expect(at).toBeGreaterThan(20);
  }
}, 120_000);

test.each([
  ['ENOSPC', 'a full disk leaves them at the old place for one run'],
  ['EACCES', 'those of somebody else keep no move open'],
])('the loops of a moved root after %s: %s', async (code) => {
  const { open, root, at, profile } = await inUse();
  const other = at('Telvano movida');
  fs.renameSync(root, other);
  await open(other, ({ path }) => {
    if (path.includes('loops.json.')) throw systemError(code);
  });
  const isOpen = fs.existsSync(join(profile, 'zuv-root-moved'));
  expect([isOpen, filesIn(other)['.zuv/loops.json']]).toEqual([
    code === 'ENOSPC',
    expect.stringContaining(`cd '${root}/uno'`),
  ]);
  if (!isOpen) return;
  await open();
  expect(filesIn(other)['.zuv/loops.json']).toContain(`cd '${other}/uno'`);
});
