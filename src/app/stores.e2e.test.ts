import { existsSync, mkdirSync, readdirSync, readFileSync, realpathSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from '../../test/app.ts';
import { filesIn, put } from '../../test/files.ts';
import { errorLog, pointAtRoot } from '../../test/profile.ts';
import { createWorld } from '../../test/world.ts';
import { zuvPaths } from '../workspaces/main/index.ts';

const SECRET = 'hunter2-contraseña';

/** One confirmed save in every store, each of them with a path inside the root. */
async function work({ page }: App, root: string): Promise<void> {
  const answers = await page.evaluate(
    async ([folder, data]) => {
      const { api } = window;
      const workspaces = JSON.stringify([{ id: 'w', name: 'Shop', folder, panels: ['c'] }]);
      localStorage.setItem('workspaces', workspaces);
      return [
        await api.convUpsertSync({ id: 'c', folder, messages: [{ role: 'user', content: 'Añade 🙂' }] }),
        api.kbSaveSync({ baseGen: 0, value: { boards: [{ id: 'b', cards: { k: { content: `${folder}/a.png` } } }] } }),
        api.uiSaveSync({ baseGen: 0, keys: { workspaces } }),
        await api.vaultSet('shop', 'admin', data),
      ];
    },
    [join(root, 'shop'), SECRET] as const,
  );
  expect(answers).toMatchObject([{ ok: true }, { ok: true }, { ok: true }, { ok: true }]);
}

async function expectWork({ page }: App, root: string): Promise<void> {
  const folder = join(root, 'shop');
  const found = await page.evaluate(async () => ({
    index: window.zuv.chatState.conversations,
    messages: await window.api.convGet('c'),
    board: window.api.kbLoadSync()?.value?.boards,
    layout: JSON.parse(window.api.uiLoadSync()?.value?.keys.workspaces ?? ''),
    cache: JSON.parse(localStorage.getItem('workspaces') ?? ''),
  }));
  expect(found).toMatchObject({
    index: [{ id: 'c', folder }],
    messages: [{ content: 'Añade 🙂' }],
    board: [{ cards: { k: { content: `${folder}/a.png` } } }],
    layout: [{ id: 'w', folder }],
    cache: [{ id: 'w', folder }],
  });
}

test('what the stores confirmed outlives a kill, and follows the data root when it is renamed', async () => {
  const first = await startApp();
  const { world } = first;
  await work(first, world.root);
  await first.kill();

  const moved = `${world.root} 2027`;
  renameSync(world.root, moved);
  const second = await startApp({ world });
  await expectWork(second, moved);
  const stored = second.main(({ context }) => context.stores.vault.loadVault().get('shop')?.get('admin')?.data);
  expect(await stored).toBe(SECRET);
  expect(JSON.stringify(filesIn(moved))).not.toContain(SECRET);
  expect(errorLog(world)).toEqual([]);
});

test('an export copy opens in another installation, at another path', async () => {
  const original = await startApp();
  await work(original, original.world.root);
  const world = createWorld();
  const answer = await original.page.evaluate(
    (folder) => window.api.zuvExport({ workspaces: localStorage.getItem('workspaces') ?? '' }, folder),
    world.home,
  );
  if (!answer.ok) expect.fail(answer.error);
  await original.kill();

  pointAtRoot({ ...world, root: answer.path });
  const copy = await startApp({ world });
  await expectWork(copy, answer.path);
  // The vault came with another installation's key.
  const vault = await copy.page.evaluate(() => window.api.vaultSurface());
  expect(vault).toMatchObject({ ok: false, locked: expect.stringContaining('.zuv-keyseed-anterior') });
  expect(errorLog(world)).toEqual([]);
});

test('a chat file that cannot be loaded is told of, and kept beside the new work', async () => {
  const world = createWorld();
  const { data, conv } = zuvPaths(world.root);
  pointAtRoot(world);
  mkdirSync(data);
  writeFileSync(conv, '[{"id":"c","mess');
  const app = await startApp({ world });
  await app.page.getByText('No he podido cargar el archivo de chats').waitFor();
  await app.page.evaluate(() => void window.api.convUpsert({ id: 'new' }).then(() => window.api.quit()));
  expect(await app.exitCode).toBe(0);
  expect(JSON.parse(readFileSync(conv, 'utf8'))).toEqual([{ id: 'new' }]);
  const copy = readdirSync(data).find((name) => name.startsWith('conversations.json.corrupt-'));
  expect(readFileSync(join(data, String(copy)), 'utf8')).toBe('[{"id":"c","mess');
});

test("a workspace's transcripts come into its folder, and go with it", async () => {
  const { page, world } = await startApp();
  const folder = join(world.root, 'shop');
  const project = join(world.home, '.claude', 'projects', folder.replace(/[^A-Za-z0-9]/g, '-'));
  put(folder, { 'notes.md': 'mine' });
  put(project, { 'one.jsonl': '{}\n' });

  await page.evaluate((path) => window.api.linkProjects([path]), folder);
  expect(realpathSync(project)).toBe(join(folder, '.zuv'));
  expect(filesIn(folder)).toEqual({
    'notes.md': 'mine',
    'PROMPT.md': '',
    '.zuv/.gitignore': expect.any(String),
    '.zuv/one.jsonl': '{}\n',
  });

  expect(await page.evaluate((path) => window.api.purgeWorkspace(path), folder)).toEqual({ ok: true, movida: true });
  expect([existsSync(folder), existsSync(project)]).toEqual([false, false]);
  expect(Object.values(filesIn(world.root))).not.toContain('mine');
});
