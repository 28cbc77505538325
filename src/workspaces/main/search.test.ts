/*
 * Checks on disk how a data root that is no longer at its place is found again by its id, and what
 * the next start then does. The first group calls the search directly, for its reach and its
 * limits. The second takes a root through a first start, a backup and a move, then starts again in
 * the same world and reads the question asked and the folder offered.
 */
import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { filesIn, put } from '../../../test/files.ts';
import { dataRoot, type RootPorts, resolveDataRoot } from './index.ts';
import { registerRoot } from './root-channels.ts';
import { findRoots } from './search.ts';

describe('the search for a moved root', () => {
  // Depth counts from each base, up to 3: below `disk`, `a/b/Root` is at 3 and is found, while
  // `a/b/c/Root` is at 4. `home/work/a/Root` is reached from the home folder itself, which is a
  // base too.
  test.each([
    ['disk/a/b/Root', true],
    ['disk/a/b/c/Root', false],
    ['home/Documents/a/b/Root', true],
    ['home/Documents/a/b/c/Root', false],
    ['home/Downloads/a/b/Root', true],
    ['home/work/a/Root', true],
    ['home/.hidden/Root', false],
    ['home/node_modules/Root', false],
    ['home/Library/Root', false],
    ['home/Mine.PhotosLibrary/Root', false],
    ['behind-a-link/Root', false],
  ])('%s is found: %s', (place, found) => {
    const context = testContext();
    const { folder, home } = context.world;
    // The neighbour's id begins with the one sought, so a comparison by prefix would wrongly find
    // it as well.
    put(folder, { [`${place}/.zuv/root-id`]: 'id\n', 'disk/Another/.zuv/root-id': 'id2' });
    // That folder lies outside all bases, so only following the link could lead there. In the
    // other rows the link points at nothing.
    fs.symlinkSync(join(folder, 'behind-a-link'), join(home, 'link'));
    expect(findRoots(context.services, join(folder, 'disk/Old'), 'id')).toEqual(found ? [join(folder, place)] : []);
  });

  test('gives each of its six bases 4,001 folders', () => {
    // Each folder seems to hold 100 others, so the limit of folders ends the walk long before the
    // depth does.
    const entries = Array.from({ length: 100 }, (_, n) => ({ name: `f${n}`, isDirectory: () => true }));
    let examined = 0;
    const openSync = () => {
      examined++;
      throw null;
    };
    const context = testContext({ services: { fs: { ...fs, readdirSync: () => entries, openSync } as never } });
    expect(findRoots(context.services, '/disk/Old', 'id')).toEqual([]);
    // The bases are `/disk`, four usual places and the home folder. Each has its own count, so a
    // large one takes nothing from the next: 24,006 in all.
    expect(examined).toBe(6 * 4001);
  });
});

describe('a root that was moved and has a backup', () => {
  // The second chat has no time. It must count as 0 and not spoil the search for the newest.
  const chats = (updatedAt: number) => JSON.stringify([{ id: 'a', updatedAt }, { id: 'b' }]);

  /** A root, its older backup, and the move of the root. Answers the next start, with what the user is asked. */
  function setUp(backup: string, moved: string) {
    const context = testContext();
    const { home, folder, root } = context.world;
    const ports = { ensureGlobalSkills: vi.fn(), rebasa: () => ({ ok: true }) } as Partial<RootPorts> as RootPorts;
    const { dialogs, lifecycle } = context.shell;
    const pickFolder = vi.spyOn(dialogs, 'pickFolder').mockResolvedValue(null);
    const asked: string[] = [];
    dialogs.message.mockImplementation(async ({ detail, buttons }) => {
      asked.push(detail ?? '');
      return buttons.indexOf('Elegir carpeta');
    });
    // A real exit does not come back. Throwing keeps a start that gives up from running on.
    lifecycle.exit.mockImplementation(() => {
      throw new Error('ended');
    });
    registerRoot(context, ports);
    const start = () => resolveDataRoot(context, ports, {});

    async function move(lastChat = Date.UTC(2026, 5, 9, 12)): Promise<void> {
      // The first start has to come before the copy, so that root and backup carry the same id.
      await start();
      put(root, { '.zuv/conversations.json': chats(Date.UTC(2026, 4, 1, 12)) });
      fs.cpSync(root, join(home, backup), { recursive: true });
      put(root, { '.zuv/conversations.json': chats(lastChat) });
      fs.mkdirSync(dirname(join(folder, moved)), { recursive: true });
      fs.renameSync(root, join(folder, moved));
    }
    return { context, start, move, asked, pickFolder, home, folder, root };
  }

  test('asks which of them it is, names each once, and begins with the latest', async () => {
    // Both folders can be reached from `Documents` and again from the home folder, so naming each
    // once is put to the test here.
    const { start, move, asked, pickFolder, home } = setUp('Documents/A copy', 'home/Documents/Work/Telvano');
    const moved = join(home, 'Documents/Work/Telvano');
    await move();
    pickFolder.mockResolvedValue(moved);
    expect(await start()).toBe(moved);
    const [detail = ''] = asked;
    expect(detail.match(/^• .*$/gm)).toEqual([
      expect.stringMatching(`^• ${moved} \\(último chat: 9 jun`),
      expect.stringMatching(`^• ${join(home, 'Documents/A copy')} \\(último chat: 1 may`),
    ]);
    expect(pickFolder.mock.lastCall).toMatchObject([{ defaultPath: moved }]);
    expect(dataRoot.zuvRootMovedFrom).not.toBe('');
  });

  test('is offered before a backup with the same chats', async () => {
    const { start, move, pickFolder, home } = setUp('Documents/A copy', 'home/Documents/Work/Telvano');
    const moved = join(home, 'Documents/Work/Telvano');
    // Both last chats are now of 1 May, so their times cannot settle the order.
    await move(Date.UTC(2026, 4, 1, 12));
    pickFolder.mockResolvedValue(moved);
    await start();
    expect(pickFolder.mock.lastCall).toMatchObject([{ defaultPath: moved }]);
  });

  test('is not replaced by that backup when it went where nobody looks', async () => {
    const { start, move, asked, pickFolder, folder } = setUp('Documents/A copy', 'drive/Telvano');
    await move();
    pickFolder.mockResolvedValue(join(folder, 'drive/Telvano'));
    expect(await start()).toBe(join(folder, 'drive/Telvano'));
    expect(asked).toEqual([expect.stringContaining('A copy (último chat: 1 may')]);
  });

  test('stops a server, which cannot ask', async () => {
    const { context, move, home } = setUp('Documents/A copy', 'home/Documents/Work/Telvano');
    await move();
    const server = testContext({ world: context.world, modes: { ZUV_WEB_MODE: true } });
    const before = filesIn(home);
    // The ports are empty, so a server that tried to use one would fail with another error than
    // this.
    await expect(resolveDataRoot(server, {} as RootPorts, {})).rejects.toThrow('Web data root is missing');
    expect(filesIn(home)).toEqual(before);
  });
});
