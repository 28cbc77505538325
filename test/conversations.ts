import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { systemClock } from '../src/base/clock.ts';
import type { AnswerOf, Invokes } from '../src/bridge/channels.ts';
import type { MergedChats } from '../src/conversations/channels.ts';
import { type ChatThreads, createConversationStore, type PurgeFilter } from '../src/conversations/main/index.ts';
import { isChat } from '../src/conversations/merge.ts';
import type { ChatMessage, Conversation } from '../src/conversations/records.ts';
import { zuvPaths } from '../src/workspaces/main/index.ts';
import { testContext } from './context.ts';
import { type FileOperation, systemError, watchedFs } from './faults.ts';
import { useRoot } from './profile.ts';
import type { World } from './world.ts';

type TestContext = ReturnType<typeof testContext>;

export const said = (content: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  role: 'user',
  content,
  ...more,
});

export const chatOf = (id: string, ...contents: string[]): Conversation => ({
  id,
  title: id.toUpperCase(),
  messages: contents.map((content) => said(content)),
});

/** The store's file in a world, as another program sees it. */
export function chatFile(world: World) {
  const { conv: path, data } = zuvPaths(world.root);
  const text = () => readFileSync(path, 'utf8');
  return {
    path,
    text,
    chats: (): Conversation[] => JSON.parse(text()),
    put: (content: unknown) => writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content)),
    /** The texts of the files that stand beside it, by what follows its name. */
    beside: () =>
      Object.fromEntries(
        readdirSync(data)
          .flatMap((name) => /^conversations\.json\.(.+)/.exec(name)?.[1] ?? [])
          .map((ending) => [ending, readFileSync(`${path}.${ending}`, 'utf8')]),
      ),
  };
}

/** What waits in the profile for the next start, by the name of its file. */
export function unsavedChats({ profile }: World): Conversation[] {
  const names = readdirSync(profile).filter((name) => /^unsaved-chats-\w+\.json$/.test(name));
  return names.flatMap((name) => JSON.parse(readFileSync(join(profile, name), 'utf8')).filter(isChat));
}

/** Another computer or profile on the same data root. */
export const besideWorld = (world: World): World => ({ ...world, profile: `${world.profile}-beside` });

/** A store on a context whose data root is set. `ask` copies its arguments, as the bridge does. */
export function storeOn(context: TestContext, purgeFilter: PurgeFilter = { current: async () => undefined }) {
  const threads = new Map<string, unknown>();
  const port: ChatThreads = {
    take(id) {
      const thread = threads.get(id);
      threads.delete(id);
      return thread;
    },
    put: (id, thread) => void threads.set(id, thread),
  };
  const store = createConversationStore(context, { purgeFilter, threads: port });
  store.register();
  const ask = <C extends keyof Invokes>(channel: C, ...args: unknown[]) =>
    context.invoke(channel, ...structuredClone(args)) as Promise<AnswerOf<Invokes[C]>>;
  return { store, threads, ask };
}

interface StoreOptions {
  /** What the file holds at the start. */
  stored?: unknown;
  world?: World;
  web?: boolean;
  purgeFilter?: PurgeFilter;
}

/** A new start of the store, with nothing loaded yet. Its long work pauses at every chance. */
export function startStore({ stored, world, web = false, purgeFilter }: StoreOptions = {}) {
  const operations: FileOperation[] = [];
  const disk = {
    see: (_: FileOperation): void => {},
    count: (name: string, within = '') =>
      operations.filter((operation) => operation.name === name && operation.path.includes(within)).length,
    /** Lets an operation fail from now on, for every path that holds `within`. */
    refuse(name: string, code = 'EIO', within = '') {
      disk.see = (operation) => {
        if (operation.name === name && operation.path.includes(within)) throw systemError(code);
      };
    },
    /** Runs `step` just before the next operation of that name. */
    once(name: string, step: (operation: FileOperation) => void) {
      disk.see = (operation) => {
        if (operation.name !== name) return;
        disk.mend();
        step(operation);
      };
    },
    mend() {
      disk.see = () => {};
    },
  };
  const fs = watchedFs((operation) => {
    operations.push(operation);
    disk.see(operation);
  });
  const context = testContext({ world, modes: { ZUV_WEB_MODE: web }, services: { fs } });
  let elapsed = 0;
  context.clock.monotonic = () => (elapsed += 1000);
  // There a save waits for others.
  if (web) context.clock.after = systemClock.after;
  useRoot(context);
  const file = chatFile(context.world);
  if (stored !== undefined) file.put(stored);
  const sent = () => context.window.send.mock.calls;
  return {
    ...storeOn(context, purgeFilter),
    context,
    disk,
    file,
    /** The troubles that the page heard of. */
    told: () =>
      sent()
        .filter(([channel]) => channel !== 'zuv:chats-merged')
        .map(([, value]) => Object.values(value as object)[0]),
    merged: () => sent().flatMap(([channel, value]) => (channel === 'zuv:chats-merged' ? [value as MergedChats] : [])),
    logged: () => context.logError.mock.calls.map(([line]) => String(line)),
  };
}
