import * as fs from 'node:fs';
import { describe, expect, test, vi } from 'vitest';
import { testContext } from '../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../test/faults.ts';
import { useRoot } from '../../test/profile.ts';
import { readStored, writeStored } from '../base/storage.ts';
import { createApi } from '../bridge/api.ts';
import { registerExport } from './main/export/index.ts';
import { dataRoot, type RootPorts } from './main/index.ts';
import { registerRoot } from './main/root-channels.ts';
import { exportedStateFile } from './main/root-id.ts';
import { isOfRoot } from './root-place.ts';
import { settle } from './settle.ts';
import { createStartState } from './start-state.ts';
import { waits } from './waits.ts';

type Texts = Record<string, string>;

const LONG = 'm'.repeat(6000);
/** Page storage holds the state of one root and a little more. */
const ROOM = 10_000;

const OWN = {
  workspaces: '[{"id":"own"}]',
  kanban: '{"docId":"own"}',
  'halfView:own': '{}',
  loops: '["own"]',
  zuvHistory: `["own ${LONG}"]`,
  begunHere: '["own __zuv_manager__"]',
};
const COPIED = { loops: '["copied"]', zuvHistory: `["copied ${LONG}"]`, panelQueues: '["copied"]' };
/** What page storage holds of the user's own. */
const SETTINGS = { lang: 'es', selectedModel: 'm' };

/** The roots by their ids. Those that were exported go by the time of that, too, and bring a state along. */
const EXPORTED_AT: Record<string, number> = { copy: 42, 'other copy': 43 };

/** A profile, and the pages that start in it one after the other. */
function setUp(stored: Texts) {
  const items = new Map(Object.entries(stored));
  const disk = { isFull: false };
  /** The file that came with each copy. */
  const exported = new Map<string, string>();
  /** The roots that have a layout on disk. */
  const inUse = new Set(['own', 'copy', 'other copy']);
  let steps = 0;
  let fails = (_step: number) => false;
  const step = () => {
    if (fails(steps++)) throw new Error('failed');
  };
  const see = ({ name, path }: FileOperation) => {
    // A copy whose state cannot be read begins without one.
    if (['read', 'writeFile', 'rename'].includes(name) && !path.endsWith('zuv-state.json')) step();
    if (disk.isFull && name === 'writeFile') throw systemError('ENOSPC');
  };
  const context = testContext({ services: { fs: watchedFs(see) } });
  useRoot(context);
  const ports = { rebasa: () => ({ ok: true }) } as Partial<RootPorts> as RootPorts;
  registerRoot(context, ports);
  registerExport(context, { caughtUp: async () => true }, ports);
  context.registry.handleSync('ui:load-sync', () => {
    return { ok: true, gen: 0, value: inUse.has(dataRoot.rootId) ? { keys: {} } : null } as never;
  });
  const line = { arguments: [], invoke: vi.fn(), send: vi.fn(), listen: vi.fn() };
  const api = createApi({ ...line, call: (channel, args) => context.call(channel, ...args) }, context.clock);
  const showToast = vi.fn();

  const storage = {
    get length() {
      return items.size;
    },
    key: (index: number) => [...items.keys()][index] ?? null,
    getItem: (key: string) => items.get(key) ?? null,
    setItem(key: string, value: string) {
      step();
      const used = [...items].reduce((sum, [name, text]) => sum + (name === key ? 0 : name.length + text.length), 0);
      if (used + key.length + value.length > ROOM) throw new Error('full');
      items.set(key, value);
    },
    removeItem(key: string) {
      step();
      items.delete(key);
    },
    clear: () => items.clear(),
  };

  /** Puts a state beside a copy, as the export has left it. */
  function bring(id: string, state: Texts = COPIED): void {
    exported.set(id, JSON.stringify({ root: dataRoot.zuvRootPath, at: EXPORTED_AT[id], state }));
  }
  bring('copy');
  bring('other copy', {});

  /** Answers the storage of a page that starts in the root. */
  function start(id: string) {
    Object.assign(dataRoot, { rootId: id, exportedAt: EXPORTED_AT[id] });
    const file = exportedStateFile(context.world.root);
    fs.rmSync(file, { force: true });
    const brought = exported.get(id);
    if (brought !== undefined) fs.writeFileSync(file, brought);
    const page = settle({ api, storage, clock: context.clock, showToast }, createStartState());
    if (brought !== undefined) exported.set(id, fs.readFileSync(file, 'utf8'));
    return page;
  }

  /** What the page sees of the root in which it starts. */
  function stateAt(id: string): Texts {
    const page = start(id);
    const keys = Array.from({ length: page.length }, (_, index) => page.key(index) ?? '');
    const isShown = (key: string) => isOfRoot(key) && key !== 'zuvStateRestoredAt';
    return Object.fromEntries(keys.filter(isShown).map((key) => [key, readStored(page, key) ?? '']));
  }

  return {
    ...context,
    items,
    showToast,
    start,
    stateAt,
    bring,
    exported,
    disk,
    /** Whether the run came to a step that fails. */
    disturb(isHit: (step: number) => boolean, run: () => void): boolean {
      let wasHit = false;
      steps = 0;
      fails = (at) => {
        wasHit ||= isHit(at);
        return isHit(at);
      };
      run();
      fails = () => false;
      return wasHit;
    },
  };
}

test('each data root finds its own again, a new one nothing, and the settings stay', async () => {
  const { start, stateAt, items, clock, showToast } = setUp({ ...OWN, ...SETTINGS });
  expect(stateAt('own')).toEqual(OWN);
  expect(stateAt('new')).toEqual({});
  const page = start('new');
  writeStored(page, 'zuvQueue', '["new"]');
  writeStored(page, 'lang', 'en');
  expect(stateAt('own')).toEqual(OWN);
  expect(stateAt('copy')).toEqual(COPIED);
  await clock.advance(waits.restoredNotice);
  expect(showToast.mock.calls).toEqual([['Copia de Telvano restaurada']]);
  expect([stateAt('new'), stateAt('copy'), stateAt('own')]).toEqual([{ zuvQueue: '["new"]' }, COPIED, OWN]);
  expect(Object.fromEntries(items)).toMatchObject({ ...SETTINGS, lang: 'en' });
});

test('a root that could be given no id shows nothing of another one', () => {
  const { start, stateAt } = setUp(OWN);
  start('own');
  expect([stateAt(''), stateAt('own')]).toEqual([{}, OWN]);
});

test('a new profile knows its first root, too', () => {
  const { start, stateAt } = setUp({});
  writeStored(start('own'), 'loops', '["own"]');
  expect([stateAt('new'), stateAt('own')]).toEqual([{}, { loops: '["own"]' }]);
});

test('what came with an export copy is taken over at its first opening alone', () => {
  const first = setUp({ ...OWN, ...SETTINGS });
  first.bring('copy', { ...COPIED, lang: 'en', kanban: '{}', zuvRootState: '{"id":"copy"}', begunHere: '["a"]' });
  writeStored(first.start('copy'), 'panelQueues', null);
  const { panelQueues: _done, ...rest } = COPIED;
  expect([first.stateAt('own'), first.stateAt('copy')]).toEqual([OWN, rest]);

  // The folder is copied again, or opened in another profile.
  const again = String(first.exported.get('copy'));
  expect(JSON.parse(again)).toMatchObject({ at: 42, state: {} });
  for (const stored of [{}, OWN]) {
    const next = setUp(stored);
    next.exported.set('copy', again);
    if ('loops' in stored) next.start('own');
    expect(next.stateAt('copy')).toEqual({});
  }
});

test('a new profile gets the settings of the export copy that it begins with', () => {
  const { start, stateAt, items, bring } = setUp({});
  bring('copy', { ...COPIED, ...SETTINGS, workspaces: '[]' });
  expect(stateAt('copy')).toEqual({ ...COPIED, workspaces: '[]' });
  start('own');
  expect(Object.fromEntries(items)).toMatchObject(SETTINGS);
});

test.each([
  ['into a copy', 'own', 'copy'],
  ['out of a copy', 'copy', 'own'],
  ['to a new root', 'own', 'new'],
  ['into the first copy of a new profile', '', 'copy'],
])('a kill or a failure at any step of the way %s loses nothing of either side', (_way, from, to) => {
  const states: Record<string, Texts> = { own: OWN, copy: COPIED };
  for (const isKill of [true, false]) {
    for (let at = 0, wasHit = true; wasHit; at++) {
      const { start, stateAt, disturb } = setUp(from ? OWN : {});
      if (from) for (const id of ['own', from]) start(id);
      wasHit = disturb(
        (step) => step === at || (isKill && step > at),
        () => {
          const shown = stateAt(to);
          if (!isKill && Object.keys(shown).length > 0) expect([at, shown]).toEqual([at, states[to]]);
        },
      );
      const roots = (at % 2 ? [from, to] : [to, from]).filter(Boolean);
      for (const id of roots) expect([at, id, stateAt(id)]).toEqual([at, id, states[id] ?? {}]);
    }
  }
});

test('what finds no place on the disk stays where it is, and the page neither sees nor changes it', async () => {
  const { start, stateAt, disk, items, clock, showToast } = setUp({ ...OWN, lang: 'es' });
  start('own');
  disk.isFull = true;
  const page = start('copy');
  const names = Array.from({ length: page.length }, (_, index) => page.key(index));
  expect([names, page.getItem('loops'), writeStored(page, 'loops', '[]'), writeStored(page, 'lang', 'en')]).toEqual([
    ['lang', 'zuvRootState'],
    null,
    false,
    true,
  ]);
  writeStored(page, 'zuvHistory', null);
  expect(Object.fromEntries(items)).toMatchObject({ ...OWN, lang: 'en' });
  await clock.advance(waits.restoredNotice);
  expect(showToast.mock.calls).toEqual([[expect.stringContaining('siguen guardados'), waits.deletionNotice]]);
  expect(stateAt('own')).toEqual(OWN);

  disk.isFull = false;
  expect([stateAt('copy'), stateAt('own')]).toEqual([COPIED, OWN]);
});

test('a state that page storage has no room for is not shown in part, and comes when there is room', () => {
  const { start, stateAt, items } = setUp({ loops: '["own"]', nonneg: 'd'.repeat(5000) });
  start('own');
  expect(stateAt('copy')).toEqual({});
  expect(stateAt('own')).toEqual({ loops: '["own"]' });
  items.delete('nonneg');
  expect(stateAt('copy')).toEqual(COPIED);
});

describe('what an earlier version has left', () => {
  const keep = ({ profile }: { profile: string }, name: string, state: Record<string, string | null>) =>
    fs.writeFileSync(`${profile}/zuv-root-state${name}.json`, JSON.stringify(state));
  /** An earlier version knew these of all roots alike. */
  const COMMON = { reviewedLines: '["own|1"]', shareUnitProjectV1: '1' };
  const BOARD = { workspaces: '[]', kanban: '{}', zuvUiRev: '3' };
  const place = (of: string, aside: object) => ({ zuvRootState: JSON.stringify({ of, aside }) });

  test('in the data root belongs to that, and what waits beside it to the copy', () => {
    const scene = setUp({ ...OWN, ...COMMON, ...place('', { 42: true }) });
    keep(scene, '-42', { ...COPIED, begunHere: null });
    expect([scene.stateAt('own'), scene.stateAt('new')]).toEqual([{ ...OWN, ...COMMON }, {}]);
    const waited = { ...COPIED, ...COMMON, 'halfView:own': '{}' };
    expect([scene.stateAt('copy'), scene.stateAt('own')]).toEqual([waited, { ...OWN, ...COMMON }]);
  });

  test('in a copy belongs to that, and what waits beside it to the first root that was in use', () => {
    const scene = setUp({ ...COPIED, ...COMMON, ...BOARD, ...place('42', { '': true }) });
    keep(scene, '', { loops: '["own"]', zuvHistory: '[]', panelQueues: null });
    expect(scene.stateAt('copy')).toEqual({ ...COPIED, ...COMMON, ...BOARD });
    expect(JSON.parse(String(scene.exported.get('copy')))).toMatchObject({ at: 42, state: {} });
    expect(scene.stateAt('new')).toEqual({});
    expect(scene.stateAt('own')).toEqual({ loops: '["own"]', zuvHistory: '[]', ...COMMON });
  });

  test('where the states themselves stood in page storage is found, too', () => {
    const short = { loops: '["own"]', zuvHistory: '["own"]' };
    const aside = { '': { ...short, panelQueues: null } };
    const waiting = setUp({ ...COPIED, ...place('42', aside) });
    expect([waiting.stateAt('own'), waiting.stateAt('copy')]).toEqual([short, COPIED]);
    const cutShort = setUp({ ...short, panelQueues: '["copied"]', ...place('', aside) });
    expect([cutShort.stateAt('own'), cutShort.stateAt('copy')]).toEqual([short, COPIED]);
  });

  test('and that goes on working in between finds its own', () => {
    const { start, stateAt, items } = setUp(OWN);
    start('own');
    const { of } = JSON.parse(String(items.get('zuvRootState')));
    items.set('zuvRootState', JSON.stringify({ of, aside: { own: true } }));
    expect([stateAt('own'), stateAt('new'), stateAt('own')]).toEqual([OWN, {}, OWN]);
  });
});
