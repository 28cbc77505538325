import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { crashMatrix } from '../../../../test/crash.ts';
import { type FileOperation, systemError, watchedFs } from '../../../../test/faults.ts';
import { type Files, put, treeOf as wholeTreeOf } from '../../../../test/files.ts';
import { useRoot } from '../../../../test/profile.ts';
import { createWorld, type World } from '../../../../test/world.ts';
import {
  cleanupBrokenProjectLinks,
  encodeProj,
  linkProjectDir,
  projectsLinked,
  registerProjectLinks,
} from './index.ts';

/** The files below a folder, without what keeps transcripts out of commits, which has tests of its own. */
const treeOf = (folder: string): Files =>
  Object.fromEntries(Object.entries(wholeTreeOf(folder)).filter(([name]) => !name.endsWith('.gitignore')));

const TRANSCRIPTS = { 'one.jsonl': 'first', 'memory/notes.md': 'second' };

function placesOf({ home, root }: World) {
  const projects = join(home, '.claude/projects');
  const app = join(root, 'app');
  return { projects, app, place: join(projects, encodeProj(app)), target: join(app, '.zuv') };
}

function start(
  world = createWorld(),
  see: (operation: FileOperation) => void = () => {},
  linksAllowed?: Promise<void>,
) {
  const context = testContext({ world, services: { fs: watchedFs(see) } });
  useRoot(context);
  const places = placesOf(world);
  fs.mkdirSync(places.app, { recursive: true });
  const calls: string[] = [];
  registerProjectLinks(context, {
    linksAllowed: () => linksAllowed,
    ensurePromptFile: (folder) => void calls.push(`prompt ${folder}`),
    ensureWorkspaceSkills(folder) {
      calls.push(`skills ${folder}`);
      throw new Error('no skills');
    },
  });
  const linkAll = (folders: unknown = [places.app]) => context.invoke('link:projects', folders);
  return { context, calls, linkAll, ...world, ...places, aside: `${places.place}.pre-zuv-${context.clock.now()}` };
}

describe('link:projects', () => {
  test('links the manager and each workspace, and brings no missing folder back', async () => {
    const { linkAll, calls, root, app, projects, target } = start();
    const missing = join(root, 'renamed');
    expect(await linkAll([null, missing, undefined, '', app])).toEqual({ ok: true });
    expect(treeOf(projects)).toEqual({
      [encodeProj(root)]: `-> ${root}/.zuv/agent`,
      [`${encodeProj(root)}-app`]: `-> ${target}`,
    });
    expect(calls).toEqual([`prompt ${root}`, `skills ${app}`, `prompt ${app}`]);
    expect(fs.existsSync(missing)).toBe(false);
    expect(await linkAll(null)).toEqual({ ok: true });
  });

  test('waits until projects may be linked', async () => {
    let allow = () => {};
    const allowed = new Promise<void>((resolve) => {
      allow = resolve;
    });
    const { context, linkAll, calls } = start(undefined, undefined, allowed);
    const linked = linkAll();
    await projectsLinked(context);
    expect(calls).toEqual([]);
    allow();
    await linked;
    expect(calls).toHaveLength(3);
  });

  test('writes nothing in a folder outside the data root that nobody has let in', async () => {
    const { context, linkAll, home, projects } = start();
    const keys = join(home, '.ssh');
    put(keys, { id: 'KEY' });
    Object.assign(context.known, { mayWorkIn: (folder: string) => folder !== keys });
    await linkAll([keys]);
    expect([treeOf(keys), fs.existsSync(join(projects, encodeProj(keys)))]).toEqual([{ id: 'KEY' }, false]);
  });

  test('calls that overlap merge a real folder once, overwrite nothing, and set it aside whole', async () => {
    const { context, linkAll, app, place, target, aside } = start();
    put(place, { ...TRANSCRIPTS, 'two.jsonl': 'third' });
    put(target, { 'one.jsonl': 'newer' });
    await Promise.all([linkAll(), linkProjectDir(context, app), linkAll()]);
    expect(fs.readlinkSync(place)).toBe(target);
    expect(treeOf(target)).toEqual({ ...TRANSCRIPTS, 'one.jsonl': 'newer', 'two.jsonl': 'third' });
    expect(treeOf(aside)).toEqual({ ...TRANSCRIPTS, 'two.jsonl': 'third' });
  });

  test.each([false, true])('across devices the source goes, unless an agent wrote meanwhile: %s', async (writes) => {
    const { linkAll, place, target, aside } = start(undefined, ({ name, path, to }) => {
      if (name !== 'rename' || to !== target) return;
      if (path === place) throw systemError('EXDEV');
      if (writes) fs.appendFileSync(join(place, 'one.jsonl'), ' late');
    });
    put(place, TRANSCRIPTS);
    await linkAll();
    expect(fs.readlinkSync(place)).toBe(target);
    expect(treeOf(target)).toEqual(TRANSCRIPTS);
    expect(treeOf(aside)).toEqual(writes ? { ...TRANSCRIPTS, 'one.jsonl': 'first late' } : {});
  });

  test.each<[Files, Files]>([
    [{}, TRANSCRIPTS],
    [{ own: 'x' }, { own: 'x' }],
  ])('a link to another folder is turned, and copied only into a new target: %j', async (before, after) => {
    const { linkAll, home, place, target } = start();
    put(join(home, 'earlier'), TRANSCRIPTS);
    put(place, { '': `-> ${home}/earlier` });
    put(target, before);
    await linkAll();
    expect([fs.readlinkSync(place), treeOf(target)]).toEqual([target, after]);
    expect(treeOf(join(home, 'earlier'))).toEqual(TRANSCRIPTS);
  });

  test('a folder to which the target itself leads stays where it is', async () => {
    const { linkAll, app, place } = start();
    put(place, TRANSCRIPTS);
    put(app, { '.zuv': `-> ${place}` });
    await linkAll();
    expect(treeOf(place)).toEqual(TRANSCRIPTS);
  });

  test('a dangling link waits for the sweep, which takes nothing else', async () => {
    const { context, app, projects, place, target } = start(undefined, ({ name, path }) => {
      if (name === 'realpath' && path.endsWith('unreadable')) throw systemError('EIO');
    });
    const staying = { 'real/a': 'x', working: '-> real', unreadable: '-> real' };
    put(projects, { ...staying, foreign: '-> /nowhere', loop: '-> loop', [encodeProj(app)]: '-> /moved/.zuv' });
    await linkProjectDir(context, app);
    expect(fs.readlinkSync(place)).toBe('/moved/.zuv');
    cleanupBrokenProjectLinks(context);
    expect(treeOf(projects)).toEqual(staying);
    await linkProjectDir(context, app);
    expect(fs.readlinkSync(place)).toBe(target);
  });
});

test.each([
  ['my app', 'my-app'],
  ['my-app', 'my_app'],
])('%s renamed to %s keeps its name there, and with it its transcripts', async (before, after) => {
  const { linkAll, root, projects } = start();
  const [old, app] = [join(root, before), join(root, after)];
  put(old, { 'notes.md': 'x' });
  put(join(projects, encodeProj(old)), TRANSCRIPTS);
  await linkAll([old]);
  fs.renameSync(old, app);
  await linkAll([app]);
  expect(treeOf(fs.realpathSync(join(projects, encodeProj(app))))).toEqual(TRANSCRIPTS);
});

const LONG = 'ñ'.repeat(63);

test.each([
  ['/tmp/casa/ñandú_x [uno] (dos).b 😀', '-tmp-casa--and--x--uno---dos--b---'],
  [`/tmp/casa/${LONG}/${LONG}/${LONG.slice(1)}`, `-tmp-casa-${'-'.repeat(190)}`],
  [`/tmp/casa/${LONG}/${LONG}/${LONG}`, `-tmp-casa-${'-'.repeat(190)}-2eutzt`],
])('the project of %s has the name that the CLI gives it', (cwd, name) => expect(encodeProj(cwd)).toBe(name));

describe('what older versions linked under a name of their own', () => {
  const asOlderVersion = (cwd: string) => cwd.replace(/[/ .]/g, '-');

  function startFormer() {
    const started = start();
    const app = join(started.root, 'mi_año');
    const former = join(started.projects, asOlderVersion(app));
    put(app, { '.zuv/memory/notes.md': 'second' });
    return { ...started, app, former, place: join(started.projects, encodeProj(app)), target: join(app, '.zuv') };
  }

  test('goes, and the transcripts that were never linked come in', async () => {
    const { linkAll, app, former, place, target } = startFormer();
    put(former, { '': `-> ${target}` });
    put(place, { 'one.jsonl': 'first' });
    for (const _time of [1, 2]) await linkAll([app]);
    expect([fs.readlinkSync(place), treeOf(target), fs.existsSync(former)]).toEqual([target, TRANSCRIPTS, false]);
  });

  test('is brought over from the old tree, which can go then', async () => {
    const { linkAll, root, app, former, target } = startFormer();
    const old = join(root, '.claude/projects/app');
    put(old, { 'one.jsonl': 'first' });
    put(former, { '': `-> ${old}` });
    await linkAll([app]);
    expect([treeOf(target), fs.existsSync(old), treeOf(former)]).toEqual([TRANSCRIPTS, false, {}]);
  });

  test("stays when it is another folder's", async () => {
    const { linkAll, root, app, former } = startFormer();
    const theirs = { '': `-> ${join(root, 'app')}` };
    put(former, theirs);
    await linkAll([app]);
    expect(treeOf(former)).toEqual(theirs);
  });
});

test('a folder behind a link is linked under its real name, as the CLI works there', async () => {
  const { linkAll, home, root, projects, target, place } = start();
  put(home, { alias: `-> ${root}` });
  const app = join(home, 'alias/app');
  const former = join(projects, encodeProj(app));
  put(former, { '': `-> ${target}` });
  put(place, TRANSCRIPTS);
  await linkAll([app]);
  expect([fs.readlinkSync(place), treeOf(target), fs.existsSync(former)]).toEqual([target, TRANSCRIPTS, false]);
});

test('an empty target gives way, so that nothing is copied and set aside', async () => {
  const { linkAll, projects, place, target } = start();
  put(place, TRANSCRIPTS);
  fs.mkdirSync(target);
  await linkAll();
  expect(treeOf(target)).toEqual(TRANSCRIPTS);
  expect(fs.readdirSync(projects).filter((name) => name.includes('pre-zuv'))).toEqual([]);
});

describe('the old tree in the root', () => {
  test('goes only once its transcripts have been brought over', async () => {
    let full = true;
    const { linkAll, root, place, target } = start(undefined, ({ name }) => {
      if (full && name === 'copyFile') throw systemError('ENOSPC');
    });
    const old = join(root, '.claude/projects/app');
    put(old, TRANSCRIPTS);
    put(place, { '': `-> ${old}` });
    await linkAll();
    expect([treeOf(old), treeOf(target)]).toEqual([TRANSCRIPTS, {}]);
    full = false;
    put(target, { own: 'x' });
    await linkAll();
    expect(treeOf(target)).toEqual({ ...TRANSCRIPTS, own: 'x' });
    expect(fs.readdirSync(join(root, '.claude'))).toEqual([]);
  });

  test.each<[string, (world: World) => string]>([
    ['the root is the home folder', (world) => Object.assign(world, { root: world.home }).home],
    ['it is a link to the CLI’s', ({ home, root }) => leading(root, home)],
    ['the CLI’s is a link to it', ({ home, root }) => leading(home, root)],
    ['it is a link out of the root', ({ home, root }) => leading(root, join(home, 'dotfiles'))],
  ])('stays when %s', async (_, arrange) => {
    const world = createWorld();
    const kept = join(arrange(world), '.claude/projects/kept');
    put(kept, TRANSCRIPTS);
    await start(world).linkAll();
    expect(treeOf(kept)).toEqual(TRANSCRIPTS);
  });

  function leading(from: string, to: string): string {
    put(from, { '.claude': `-> ${to}/.claude` });
    return to;
  }
});

test.each<[string, string, Files]>([
  ['a rename', 'linkTranscripts', {}],
  ['a merge', 'linkTranscripts', { own: 'x' }],
  ['a copy to another device', 'linkAcrossDevices', {}],
])('no transcript is lost when %s fails or is cut at any operation', { timeout: 300_000 }, (_, act, own) =>
  crashMatrix({
    script: 'workspace-purge',
    act,
    prepare(world) {
      const { app, place, target } = placesOf(world);
      fs.mkdirSync(app, { recursive: true });
      put(place, TRANSCRIPTS);
      put(target, own);
    },
    async check(world) {
      const { linkAll, place, target } = start(world);
      await linkAll();
      expect(fs.readlinkSync(place)).toBe(target);
      expect(treeOf(target)).toEqual({ ...TRANSCRIPTS, ...own });
    },
  }),
);
