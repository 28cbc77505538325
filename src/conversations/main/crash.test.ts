import { once } from 'node:events';
import { existsSync, mkdirSync, renameSync, rmdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { chatFile, chatOf, startStore } from '../../../test/conversations.ts';
import { crashMatrix, startAct } from '../../../test/crash.ts';
import { createWorld, type World } from '../../../test/world.ts';
import type { Conversation } from '../records.ts';

vi.setConfig({ testTimeout: 300_000 });

const script = 'conversations';
const OTHER = chatOf('b', 'untouched');
const OLD = [chatOf('a', 'old'), OTHER];
const SAVED = [chatOf('a', 'old', 'new'), OTHER];

function plant(world: World, content: unknown): void {
  const file = chatFile(world);
  mkdirSync(dirname(file.path), { recursive: true });
  file.put(content);
}

/** Answers the chats that a new start finds, and proves that it can save and leaves no draft behind. */
async function restart(world: World, web = false): Promise<Conversation[]> {
  const { ask, file } = startStore({ world, web });
  await ask('conv:load');
  expect(await ask('conv:upsert-sync', chatOf('next'))).toEqual({ ok: true, error: '' });
  expect(Object.keys(file.beside()).filter((ending) => ending.endsWith('tmp'))).toEqual([]);
  return file.chats().slice(0, -1);
}

test.each([
  ['save', SAVED],
  ['verifiedSave', SAVED],
  ['verifiedWebSave', SAVED],
  ['verifiedDelete', [OTHER]],
])('%s leaves the old chats or the new, and the new once confirmed', (act, changed) =>
  crashMatrix({
    script,
    act,
    prepare: (world) => plant(world, OLD),
    async check(world, { confirmed }) {
      // A sync client may bring back the file from before a deletion, but not the chat.
      if (confirmed && act === 'verifiedDelete') plant(world, OLD);
      expect(confirmed ? [changed] : [OLD, changed]).toContainEqual(await restart(world, act === 'verifiedWebSave'));
    },
  }),
);

test("another program's chats and deletions outlast a save that meets them", () =>
  crashMatrix({
    script,
    act: 'saveOverForeign',
    prepare: (world) => plant(world, OLD),
    async check(world, { confirmed }) {
      const merged = [chatOf('a', 'old', 'new'), chatOf('foreign')];
      expect(confirmed ? [merged] : [[chatOf('a', 'old'), chatOf('foreign')], merged]).toContainEqual(
        await restart(world),
      );
    },
  }));

/** The chats' file cannot be read: a folder has its name. */
function hideFile(world: World): void {
  const { path } = chatFile(world);
  renameSync(path, `${path}-hidden`);
  mkdirSync(path);
}

function showFile(world: World): void {
  const { path } = chatFile(world);
  rmdirSync(path);
  renameSync(`${path}-hidden`, path);
}

test('new work that waits in the profile is whole there, or was not confirmed', () =>
  crashMatrix({
    script,
    act: 'saveAside',
    prepare(world) {
      plant(world, OLD);
      hideFile(world);
    },
    async check(world, { confirmed }) {
      showFile(world);
      expect(confirmed ? [SAVED] : [OLD, SAVED]).toContainEqual(await restart(world));
    },
  }));

test('what waits in the profile goes only once the file holds it', () =>
  crashMatrix({
    script,
    act: 'load',
    async prepare(world) {
      plant(world, OLD);
      hideFile(world);
      expect((await startStore({ world }).ask('conv:upsert-sync', SAVED[0])).ok).toBe(true);
      showFile(world);
    },
    check: async (world) => expect(await restart(world)).toEqual(SAVED),
  }));

test('a repair never costs the chats or the damaged original', () => {
  const damaged = `${JSON.stringify(OLD)}"stray"}]`;
  return crashMatrix({
    script,
    act: 'load',
    prepare: (world) => plant(world, damaged),
    async check(world, { confirmed }) {
      if (confirmed) expect(chatFile(world).chats()).toEqual(OLD);
      expect(await restart(world)).toEqual(OLD);
      expect(Object.values(chatFile(world).beside())).toContain(damaged);
    },
  });
});

test('what a sync client left beside the chats is in the list from the first start on', () =>
  crashMatrix({
    script,
    act: 'load',
    prepare(world) {
      plant(world, OLD);
      writeFileSync(join(dirname(chatFile(world).path), 'conversations (1).json'), JSON.stringify([SAVED[0]]));
    },
    async check(world) {
      expect(await restart(world)).toEqual(SAVED);
      expect(Object.values(chatFile(world).beside())).toEqual([JSON.stringify([SAVED[0]])]);
    },
  }));

test('the note of a moved root stays until the file has the new paths', () =>
  crashMatrix({
    script,
    act: 'loadMoved',
    prepare: (world) => plant(world, [{ ...OTHER, folder: join(world.home, 'Before', 'work') }]),
    async check(world, { confirmed }) {
      const under = (root: string) => [{ ...OTHER, folder: join(root, 'work') }];
      const pending = !confirmed && existsSync(join(world.profile, 'zuv-root-moved-convs'));
      const allowed = [world.root, ...(pending ? [join(world.home, 'Before')] : [])].map(under);
      expect(allowed).toContainEqual(await restart(world));
    },
  }));

test('200 kills under continuous saves lose no confirmed message', async () => {
  const WORLDS = 5;
  async function killAgainAndAgain(): Promise<void> {
    const world = createWorld();
    plant(world, [chatOf('ballast', 'x'.repeat(300_000))]);
    const confirmed: string[] = [];
    for (let kill = 0; kill < 200 / WORLDS; kill++) {
      const child = await startAct({ script, act: 'keepSaving', world });
      const output = child.stdout as Readable;
      let printed = '';
      output.on('data', (chunk) => {
        printed += chunk;
      });
      const closed = once(child, 'close');
      await Promise.race([once(output, 'data'), closed]);
      await pause(Math.random() * 30);
      child.kill('SIGKILL');
      expect(await closed).toEqual([null, 'SIGKILL']);
      confirmed.push(...printed.split('\n').slice(0, -1));
      const messages = chatFile(world)
        .chats()
        .flatMap((chat) => chat.messages ?? []);
      const stored = new Set(messages.map(({ _qid }) => _qid));
      expect(confirmed.filter((id) => !stored.has(id))).toEqual([]);
    }
    expect(confirmed.length).toBeGreaterThanOrEqual(200 / WORLDS);
  }
  await Promise.all(Array.from({ length: WORLDS }, killAgainAndAgain));
});
