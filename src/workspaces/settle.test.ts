import { describe, expect, test, vi } from 'vitest';
import { manualClock } from '../../test/clock.ts';
import type { KeyValueStorage } from '../base/storage.ts';
import { settle } from './settle.ts';
import type { StartContext } from './start-context.ts';
import { createStartState, type StartState } from './start-state.ts';
import { gatherTombstones } from './tombstones.ts';
import { waits } from './waits.ts';

type Texts = Record<string, string>;

interface Scene {
  cache?: Texts;
  /** The key that the storage has no room for. */
  refuses?: string;
  movedFrom?: string;
  wasPutBack?: boolean;
  exported?: unknown;
  disk?: unknown;
}

function startPage({
  cache,
  refuses,
  movedFrom = '',
  wasPutBack,
  exported = null,
  disk = { ok: true, gen: 0 },
}: Scene) {
  const items = new Map(Object.entries(cache ?? {}));
  const storage: KeyValueStorage = {
    get length() {
      return items.size;
    },
    key: (index) => [...items.keys()][index] ?? null,
    getItem: (key) => items.get(key) ?? null,
    setItem(key, value) {
      if (key === refuses) throw new Error('full');
      items.set(key, value);
    },
    removeItem: (key) => void items.delete(key),
    clear: () => items.clear(),
  };
  const kept = new Map<string, unknown>();
  const api = {
    zuvRootSync: () => ({ root: '/b/Root/', id: exported ? 'b' : undefined, skills: '', movedFrom, wasPutBack }),
    zuvRootRebased: vi.fn(),
    zuvRestoreStateSync: () => exported,
    zuvStateRestored: vi.fn(),
    zuvKeepRootState: (of: string, state: unknown) => Boolean(kept.set(of, state)),
    zuvKeptRootState: (of: string) => kept.get(of) ?? null,
    uiLoadSync() {
      if (disk instanceof Error) throw disk;
      return disk;
    },
  };
  const context = { storage, clock: manualClock(), showToast: vi.fn() };
  const state = createStartState();
  settle({ ...context, api: api as StartContext['api'] }, state);
  return { ...context, api, state, stored: Object.fromEntries(items) };
}

const list = (id: string, root = '/b/Root') => JSON.stringify([{ id, folder: `${root}/${id}` }]);

describe('a moved root', () => {
  const cache = { workspaces: list('w', '/a/Root'), loops: '["/a/Root","/a/Roots"]', other: '"/a/Root"' };
  const rebased = { ...cache, workspaces: list('w'), loops: '["/b/Root","/a/Roots"]' };

  test('rewrites the keys that hold paths and confirms', () => {
    const { stored, state, api } = startPage({ cache, movedFrom: '/a/Root/' });
    expect(stored).toEqual(rebased);
    expect(state).toMatchObject({ _zuvRootCached: '/b/Root', _rootMovedTo: '/b/Root' });
    expect(api.zuvRootRebased).toHaveBeenCalledOnce();
  });

  test('is not confirmed while a key still holds old paths', () => {
    const { stored, api } = startPage({ cache, movedFrom: '/a/Root', refuses: 'workspaces' });
    expect(stored).toEqual({ ...rebased, workspaces: cache.workspaces });
    expect(api.zuvRootRebased).not.toHaveBeenCalled();
  });

  test.each(['', '/b/Root'])('from "%s" is no move', (movedFrom) => {
    const { stored, state, api } = startPage({ cache, movedFrom });
    expect(stored).toEqual(cache);
    expect(state).toMatchObject({ _zuvRootCached: '/b/Root', _rootMovedTo: '', _zuvRebase: null });
    expect(api.zuvRootRebased).not.toHaveBeenCalled();
  });
});

test('in a backup that was put back, nothing counts as begun here', () => {
  const cache = { begunHere: '["chat a"]', loopsBegunHere: '[]', copiasContadas: '["k1"]', loops: '[]' };
  expect([false, true].map((wasPutBack) => startPage({ cache, wasPutBack }).stored)).toEqual([cache, { loops: '[]' }]);
});

describe('an export copy', () => {
  const exported = { root: '/a/Root/', at: 42, state: { workspaces: list('w', '/a/Root'), junk: 5, lang: 'es' } };
  const zuvRootState = JSON.stringify({ id: 'b', of: '', aside: {} });

  test('fills an empty storage with its paths rebased, before the layout is chosen', async () => {
    const { stored, state, api, clock, showToast } = startPage({ exported });
    expect(stored).toEqual({ workspaces: list('w'), lang: 'es', zuvStateRestoredAt: '42', zuvRootState });
    expect(state).toMatchObject({ _kbUiMigrar: true, _wsDelArranque: new Set(['w']) });
    expect(api.zuvStateRestored.mock.calls).toEqual([['/a/Root']]);
    await clock.advance(waits.restoredNotice);
    expect(showToast.mock.calls).toEqual([['Copia de Telvano restaurada']]);
  });

  test('whose layout on disk is newer than its cache still gets workspaces under the new root', () => {
    const disk = { ok: true, gen: 9, value: { keys: { workspaces: list('d', '/a/Root') } } };
    const { stored, state } = startPage({ exported, disk });
    expect(stored.workspaces).toBe(list('d'));
    expect(state).toMatchObject({ _kbUiElegida: { workspaces: list('d') }, _kbUiMigrar: true, _rootMovedTo: '' });
  });

  test('made at this very root reports no old root', () => {
    const { stored, api, clock } = startPage({ exported: { root: '/b/Root', state: { lang: 'es' } } });
    expect(stored).toEqual({ lang: 'es', zuvStateRestoredAt: String(clock.now()), zuvRootState });
    expect(api.zuvStateRestored).not.toHaveBeenCalled();
  });

  test.each([[['x']], [{}], [undefined]])('with the state %j is a root like any other', async (state) => {
    const { stored, api, clock, showToast } = startPage({ exported: { ...exported, state } });
    await clock.advance(waits.restoredNotice);
    expect([stored, api.zuvStateRestored.mock.calls, showToast.mock.calls]).toEqual([{ zuvRootState }, [], []]);
  });
});

describe('the layout choice', () => {
  const DISK = { workspaces: list('d'), activeWorkspace: 'd' };
  const OWN = { workspaces: list('c'), activeWorkspace: 'c' };
  const OLD = { ...DISK, workspaces: list('d', '/a/Root') };
  const onDisk = (gen: number, keys: object = DISK) => ({ ok: true, gen, hash: 'h', value: { keys, docId: 'doc' } });
  const mirror = (gen: number | string) => ({ zuvUiRev: String(gen), zuvUiHash: `${gen}:h`, zuvUiDoc: 'doc' });
  const readOnly = { ...onDisk(9), ok: false, readOnly: true };
  const chosen = { _kbUiElegida: DISK, _kbUiDocElegido: 'doc' };
  const diskWins = { ...chosen, _kbUiElegidaEnDisco: true };
  const lost = (docId: string | null = 'doc') => ({ _kbUiDescartada: { _zuvUi: true as const, docId, keys: OWN } });
  const migrate = { _kbUiMigrar: true };
  const failed = { _kbUiLecturaFallida: true };

  // A case without `stored` leaves the storage as it was.
  test.each<Scene & { name: string; state: Partial<StartState>; stored?: Texts }>([
    { name: 'nothing anywhere', state: {} },
    { name: 'no file yet', cache: OWN, state: migrate },
    { name: 'no root yet', cache: OWN, disk: { ok: false, pending: true }, state: { ...failed, ...migrate } },
    { name: 'no answer', cache: OWN, disk: null, state: failed },
    { name: 'a failing bridge', cache: OWN, disk: new Error('closed'), state: failed },
    { name: 'an unreadable copy and a cache', cache: OWN, disk: readOnly, state: failed },
    { name: 'an unreadable copy and no cache', disk: readOnly, state: { ...failed, ...chosen } },
    { name: 'a document without a list', cache: OWN, disk: onDisk(9, { workspaces: 5 }), state: migrate },
    { name: 'an empty cache', disk: onDisk(9), state: diskWins, stored: { ...DISK, ...mirror(9) } },
    { name: 'the cache is ahead', cache: { ...OWN, ...mirror(9) }, disk: onDisk(7), state: migrate },
    { name: 'both are equal', cache: { ...DISK, ...mirror(9) }, disk: onDisk(9), state: diskWins },
    { name: 'later edits at the same generation', cache: { ...OWN, ...mirror(9) }, disk: onDisk(9), state: migrate },
    {
      name: 'other bytes at the same generation',
      cache: { ...OWN, ...mirror(9), zuvUiHash: '9:other' },
      disk: onDisk(9),
      state: { ...diskWins, ...lost() },
      stored: { ...DISK, ...mirror(9) },
    },
    {
      name: 'the disk is ahead and has no active workspace',
      cache: { ...OWN, ...mirror(8), wsBorrados: '{}' },
      disk: onDisk(9, { workspaces: DISK.workspaces }),
      state: { ...diskWins, ...lost(), _kbUiElegida: { workspaces: DISK.workspaces } },
      stored: { workspaces: DISK.workspaces, ...mirror(9), wsBorrados: '{}' },
    },
    {
      name: 'the cache of another root',
      cache: { ...OWN, ...mirror(50), zuvUiDoc: 'foreign' },
      disk: onDisk(1),
      state: { ...diskWins, ...lost('foreign') },
      stored: { ...DISK, ...mirror(1) },
    },
    {
      name: 'a mirror that is no number',
      cache: { ...OWN, ...mirror('x') },
      disk: onDisk(1),
      state: { ...diskWins, ...lost() },
      stored: { ...DISK, ...mirror(1), zuvUiRev: 'x' },
    },
    {
      name: 'a damaged cache that claims to be ahead',
      cache: { workspaces: '[null]', ...mirror(50) },
      disk: onDisk(9),
      state: {
        ...diskWins,
        _kbUiDescartada: { _zuvUi: true, docId: 'doc', keys: { workspaces: '[null]', activeWorkspace: '' } },
      },
      stored: { ...DISK, ...mirror(9), zuvUiRev: '50' },
    },
    {
      name: 'a cache ahead without an active workspace',
      cache: { workspaces: OWN.workspaces, ...mirror(9) },
      disk: onDisk(7),
      state: { ...migrate, _kbUiRelleno: { activeWorkspace: 'd' } },
      stored: { ...OWN, ...mirror(9), activeWorkspace: 'd' },
    },
    {
      name: 'an equal cache with no room for the key it lacks',
      cache: { workspaces: DISK.workspaces, ...mirror(9) },
      refuses: 'activeWorkspace',
      disk: onDisk(9),
      state: { ...diskWins, _kbUiRelleno: { activeWorkspace: 'd' } },
    },
    {
      name: 'no room for the whole winning document',
      cache: OWN,
      refuses: 'wsBorrados',
      disk: onDisk(9, { ...DISK, wsBorrados: '{}' }),
      state: { ...diskWins, ...lost(null), _kbUiElegida: { ...DISK, wsBorrados: '{}' } },
    },
    {
      name: 'a winning document from before the move',
      movedFrom: '/a/Root',
      cache: { ...OLD, ...mirror(8) },
      disk: onDisk(9, OLD),
      state: { ...chosen, ...migrate },
      stored: { ...DISK, ...mirror(9) },
    },
    {
      name: 'a winning cache with no room for its new paths',
      movedFrom: '/a/Root',
      cache: { ...OLD, ...mirror(9) },
      refuses: 'workspaces',
      disk: onDisk(9, OLD),
      state: { ...chosen, ...migrate },
    },
  ])('$name', (scene) => {
    const { state, stored } = startPage(scene);
    const choiceOf = (all: object) => Object.fromEntries(Object.entries(all).filter(([key]) => /^_kbUi/.test(key)));
    expect(choiceOf(state)).toEqual(choiceOf({ ...createStartState(), ...scene.state }));
    expect(stored).toEqual(scene.stored ?? scene.cache ?? {});
  });

  test('the workspaces of the start are those of the winner', () => {
    expect(startPage({ cache: OWN, disk: onDisk(9) }).state._wsDelArranque).toEqual(new Set(['d']));
  });
});

describe('tombstones', () => {
  const start = manualClock().now();
  const daysAgo = (days: number) => start - days * 86_400_000;

  test('keep the later time and drop what is a year old or no time', () => {
    const cached = { a: daysAgo(5), b: daysAgo(1), kept: daysAgo(365), old: daysAgo(366), junk: String(start) };
    const page = startPage({ cache: { wsBorrados: JSON.stringify(cached) } });
    const extra = { a: daysAgo(2), b: daysAgo(3) };
    for (const given of [extra, JSON.stringify(extra)]) {
      expect(gatherTombstones(page, page.state, given)).toEqual({ a: daysAgo(2), b: daysAgo(1), kept: daysAgo(365) });
    }
  });

  test('give a deletion of this page the time of its load, whatever the clock does', async () => {
    const page = startPage({ cache: { wsBorrados: '{broken' } });
    page.state._wsBorradosSesion.add('w');
    await page.clock.advance(5000);
    page.clock.setNow(start + 3_600_000);
    expect(gatherTombstones(page, page.state, `[${start}]`)).toEqual({ w: start });
  });
});
