import * as fs from 'node:fs';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../test/faults.ts';
import { useRoot } from '../../test/profile.ts';
import { readStored, writeStored } from '../base/storage.ts';
import { createApi } from '../bridge/api.ts';
import { registerExport } from './main/export/index.ts';
import { dataRoot, type RootPorts, register } from './main/index.ts';
import { exportedStateFile } from './main/root-id.ts';
import { settle } from './settle.ts';
import { createStartState } from './start-state.ts';
import { waits } from './waits.ts';

type Texts = Record<string, string>;

const LONG = 'm'.repeat(6000);
/** Page storage holds the state of one root and a little more. */
const ROOM = 10_000;

const OWN = {
  loops: '["own"]',
  zuvHistory: `["own ${LONG}"]`,
  'zuvHistory:recent': '["own"]',
  zuvPendingContinue: '{}',
  begunHere: '["own __zuv_manager__"]',
};
const COPIED = { loops: '["copied"]', zuvHistory: `["copied ${LONG}"]`, panelQueues: '["copied"]' };
const COPY = 42;
const OTHER_COPY = 43;

/** A profile, and the pages that start in it one after the other. */
function setUp(stored: Texts) {
  const items = new Map(Object.entries(stored));
  const disk = { isFull: false };
  let steps = 0;
  let fails = (_step: number) => false;
  const step = () => {
    if (fails(steps++)) throw new Error('failed');
  };
  const see = ({ name, path }: FileOperation) => {
    // A copy whose state cannot be read begins without one.
    if (!path.endsWith('zuv-state.json')) step();
    if (disk.isFull && name === 'writeFile') throw systemError('ENOSPC');
  };
  const context = testContext({ services: { fs: watchedFs(see) } });
  useRoot(context);
  const ports = { rebasa: () => ({ ok: true }) } as Partial<RootPorts> as RootPorts;
  register(context, ports);
  registerExport(context, { caughtUp: async () => true }, ports);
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

  /** Answers the storage of a page that starts in an ordinary root, or in an export copy. */
  function start(exportedAt?: number, exported: Texts | undefined = exportedAt === COPY ? COPIED : undefined) {
    dataRoot.exportedAt = exportedAt;
    const state = exported && { root: dataRoot.zuvRootPath, at: exportedAt, state: exported };
    fs.writeFileSync(exportedStateFile(context.world.root), JSON.stringify(state) ?? 'damaged');
    return settle({ api, storage, clock: context.clock, showToast }, createStartState());
  }

  function stateAt(...where: Parameters<typeof start>): Texts {
    const page = start(...where);
    const texts = Object.keys({ ...OWN, ...COPIED }).map((name) => [name, readStored(page, name)]);
    return Object.fromEntries(texts.filter(([, text]) => text !== null));
  }

  return {
    ...context,
    items,
    showToast,
    start,
    stateAt,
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

test('waits while an export copy is open, and each side finds its own again, however long both are', async () => {
  const { start, stateAt, items, clock, showToast } = setUp({ ...OWN, lang: 'es' });
  expect(stateAt(COPY, { ...COPIED, lang: 'en', begunHere: OWN.begunHere })).toEqual(COPIED);
  expect(items.get('lang')).toBe('es');
  await clock.advance(waits.restoredNotice);
  expect(showToast.mock.calls).toEqual([['Copia de Telvano restaurada']]);

  writeStored(start(COPY), 'loops', '["later"]');
  expect(stateAt(COPY)).toEqual({ ...COPIED, loops: '["later"]' });
  expect(stateAt()).toEqual(OWN);
  for (const [at, exported] of [
    [43, {}],
    [44, undefined],
  ] as const)
    expect(stateAt(at, exported)).toEqual({});
  expect(stateAt(COPY)).toEqual({ ...COPIED, loops: '["later"]' });
  expect(stateAt()).toEqual(OWN);
});

test.each([
  ['into a copy', undefined, COPY],
  ['out of a copy', COPY, undefined],
  ['from copy to copy', COPY, OTHER_COPY],
])('a kill or a failure at any step of the way %s loses nothing of either side', (_way, from, to) => {
  const stateOf = (root?: number) => (root === COPY ? COPIED : root ? {} : OWN);
  for (const isKill of [true, false]) {
    for (let at = 0, wasHit = true; wasHit; at++) {
      const { start, stateAt, disturb } = setUp(OWN);
      start(from);
      wasHit = disturb(
        (step) => step === at || (isKill && step > at),
        () => {
          const shown = stateAt(to);
          if (!isKill && Object.keys(shown).length > 0) expect([at, shown]).toEqual([at, stateOf(to)]);
        },
      );
      for (const root of at % 2 ? [from, to] : [to, from]) expect([at, stateAt(root)]).toEqual([at, stateOf(root)]);
    }
  }
});

test('what finds no place on the disk stays where it is, and the page neither sees nor changes it', async () => {
  const { start, stateAt, disk, items, clock, showToast } = setUp({ ...OWN, lang: 'es' });
  disk.isFull = true;
  const page = start(COPY);
  const names = Array.from({ length: page.length }, (_, index) => page.key(index));
  expect([names, page.getItem('loops'), writeStored(page, 'loops', '[]'), writeStored(page, 'lang', 'en')]).toEqual([
    ['lang'],
    null,
    false,
    true,
  ]);
  writeStored(page, 'zuvHistory', null);
  expect(Object.fromEntries(items)).toEqual({ ...OWN, lang: 'en' });
  await clock.advance(waits.restoredNotice);
  expect(showToast.mock.calls).toEqual([[expect.stringContaining('siguen guardados'), waits.deletionNotice]]);
  expect(stateAt()).toEqual(OWN);

  disk.isFull = false;
  expect(stateAt(COPY)).toEqual(COPIED);
  expect(stateAt()).toEqual(OWN);
});

test('a state that page storage has no room for is not shown in part, and comes when there is room', () => {
  const { stateAt, items } = setUp({ loops: '["own"]', draft: 'd'.repeat(5000) });
  expect(stateAt(COPY)).toEqual({});
  expect(stateAt()).toEqual({ loops: '["own"]' });
  items.delete('draft');
  expect(stateAt(COPY)).toEqual(COPIED);
});

test('a profile in which an older version kept the states in page storage gives them back', () => {
  const short = { loops: '["own"]', zuvHistory: '["own"]' };
  const place = (of: string) => ({
    zuvRootState: JSON.stringify({ of, aside: { '': { ...short, panelQueues: null } } }),
  });
  const waiting = setUp({ ...COPIED, ...place('42') });
  expect([waiting.stateAt(), waiting.stateAt(COPY, {})]).toEqual([short, COPIED]);
  const cutShort = () => setUp({ ...short, panelQueues: '["copied"]', ...place('') });
  expect([cutShort().stateAt(), cutShort().stateAt(COPY)]).toEqual([short, COPIED]);
});

test('goes along to another ordinary root, and stays with a profile that began with the copy', () => {
  expect(setUp(OWN).stateAt()).toEqual(OWN);
  // The copy was made in a profile that had opened one itself.
  const exported = { ...COPIED, zuvRootState: '{"of":"","aside":{"7":true}}', begunHere: '["chat a"]' };
  const { start, stateAt } = setUp({});
  writeStored(start(COPY, exported), 'loops', '["later"]');
  const later = { ...COPIED, loops: '["later"]' };
  expect([stateAt(COPY, exported), stateAt()]).toEqual([later, later]);
});
