// Boards, layouts and their files for the tests of the store, and a folder that another program also writes to.
import * as fs from 'node:fs';
import { basename, join } from 'node:path';
import { cardIds } from '../src/board/document.ts';
import { idsEspacios } from '../src/board/layout.ts';
import { crearAlmacenKanban, type KanbanStore, type KanbanStoreOptions } from '../src/board/main/store/index.ts';
import type { StoredBoardDocument } from '../src/board/records.ts';
import type { LayoutDocument } from '../src/workspaces/records.ts';
import { type FileOperation, systemError, watchedFs } from './faults.ts';
import { createWorld, type World } from './world.ts';

export const BOARD = 'kanban.json';
export const LAYOUT = 'ui-keys.json';
export const PHOTOS = 'kanban-recuerdo.json';

/** One board. A card is its id, or "id=title". */
export function board(cards: string[], fields: Record<string, unknown> = {}): StoredBoardDocument {
  const records = cards.map((card) => card.split('=')).map(([id = '', title = id]) => ({ id, title }));
  const only = {
    id: 'b1',
    cols: [{ id: 'waiting' }, { id: 'done' }],
    cardOrder: { waiting: records.map(({ id }) => id), done: [] },
    cards: Object.fromEntries(records.map((card) => [card.id, card])),
  };
  return { boards: [only], docId: 'ours', ...fields };
}

/** A workspace is its id or its record. */
export function layout(workspaces: (string | object)[], keys: object = {}, docId = 'ours'): LayoutDocument {
  const list = workspaces.map((one) => (typeof one === 'string' ? { id: one } : one));
  return { keys: { workspaces: JSON.stringify(list), ...keys }, docId };
}

/** A file's text without what it tells of its own past. */
export const withoutLineage = (text: string) =>
  text.replace(/"_zuvTgLinaje":\{"vistos":\{[^}]*\},"cambios":\{[^}]*\}\},/, '');

export const cardsOf = (answer: { ok: boolean; value?: unknown }) => cardIds(answer.value);

export const workspacesOf = (answer: { ok: boolean; value?: LayoutDocument | null }) =>
  idsEspacios(answer.value ?? null);

export const photosOf = (store: KanbanStore) => store.leeRecuerdo()?.fotos.map(({ json }) => JSON.parse(json)) ?? [];

export function storeFolder(world: World = createWorld()) {
  const dir = join(world.root, '.zuv');
  const path = (name: string) => join(dir, name);
  for (const folder of [dir, world.profile]) fs.mkdirSync(folder, { recursive: true });
  let putAt = 0;

  const folder = {
    path,
    profile: world.profile,
    /** Slots age by the file system's own times, so the clock starts at the real one. */
    now: Date.now(),
    /** Sees every file operation of the stores, with the file's name as `path`. */
    see: (_operation: FileOperation): void => {},
    open(options?: Partial<KanbanStoreOptions>): KanbanStore {
      const watched = watchedFs((operation) => folder.see({ ...operation, path: basename(operation.path) }));
      return crearAlmacenKanban({ fs: watched, platform: 'linux', dir, now: () => folder.now, ...options });
    },
    /** Lets this operation fail on these files from now on, and nothing else. */
    refuse(name: string, files: string[], code = 'EACCES'): void {
      folder.see = (operation) => {
        if (operation.name === name && files.includes(operation.path)) throw systemError(code);
      };
    },
    heal(): void {
      folder.see = () => {};
    },
    /** Each file is put in place as a sync client does it, and is dated later than all before it. */
    putText(name: string, text: string | Buffer): void {
      fs.writeFileSync(path('incoming'), text);
      putAt = Math.max(putAt, Date.now() / 1000) + 1;
      fs.utimesSync(path('incoming'), putAt, putAt);
      fs.renameSync(path('incoming'), path(name));
    },
    put(name: string, gen: number, value: unknown, marks: object = {}): void {
      folder.putText(name, JSON.stringify({ _zuvTgGen: gen, ...marks, value }));
    },
    putBoth(name: string, gen: number, value: unknown, marks?: object): void {
      for (const copy of [name, `${name}.bak`]) folder.put(copy, gen, value, marks);
    },
    text: (name: string) => fs.readFileSync(path(name), 'utf8'),
    names: () => fs.readdirSync(dir).sort(),
  };
  return folder;
}

export type StoreFolder = ReturnType<typeof storeFolder>;
