import { describe, expect, test } from 'vitest';
import { manualClock } from '../../test/clock.ts';
import type { KeyValueStorage } from '../base/storage.ts';
import { readFirstList } from './first-list.ts';
import { type Places, parseWorkspaces, workspacesText } from './list.ts';
import { placesInView, placesOutOfView } from './places.ts';
import { createStartState, type StartState } from './start-state.ts';

const TWO = '[{"id":"w1","name":"Uno","panels":[null]},{"id":"w2","name":"Dos","panels":["a"]}]';

function firstList(
  stored: Record<string, string>,
  start: Partial<StartState> = {},
  makeFolder?: Parameters<typeof readFirstList>[2],
) {
  const storage = {
    getItem: (key) => stored[key] ?? null,
    setItem: (key, value) => void Object.assign(stored, { [key]: value }),
  } as KeyValueStorage;
  return readFirstList({ storage, clock: manualClock() }, { ...createStartState(), ...start }, makeFolder);
}

test('damaged records are repaired, and sound ones keep their bytes', () => {
  const sound = '[{"later":1,"panels":["a",null],"id":"w","folder":"/f","name":"n"}]';
  expect(workspacesText(parseWorkspaces(sound))).toBe(sound);
  const damaged = [null, 7, {}, { id: 3 }, { id: 'a', panels: 'x', folder: 1, _hydrated: false }];
  expect(parseWorkspaces(JSON.stringify([...damaged, { id: 'b', name: 'B', panels: [{}, '', 'c'] }]))).toStrictEqual([
    { id: 'a', name: 'Workspace 1', panels: [] },
    { id: 'b', name: 'B', panels: [null, null, 'c'] },
  ]);
});

describe('the first list', () => {
  test.each(['', '{', '{}', '[]', '[null]'])(
    'is the default workspace with the older layout after %j',
    (workspaces) => {
      const { WORKSPACES, activeWsId } = firstList({ workspaces, workspace: '["a",null]' });
      expect(WORKSPACES).toEqual([{ id: activeWsId, name: 'Workspace 1', panels: ['a', null], prompt: '' }]);
    },
  );

  test.each<[Record<string, string>, Partial<StartState>, string]>([
    [{ workspaces: '[]', activeWorkspace: 'w1' }, { _kbUiElegida: { workspaces: TWO, activeWorkspace: 'w2' } }, 'w2'],
    [{ workspaces: TWO, activeWorkspace: 'w2' }, { _kbUiRelleno: { activeWorkspace: 'w1' } }, 'w2'],
    [{ workspaces: TWO }, { _kbUiRelleno: { activeWorkspace: 'w2' } }, 'w2'],
    [{ workspaces: TWO, activeWorkspace: 'gone' }, {}, 'w1'],
  ])('finds its active workspace (%#)', (stored, start, active) => {
    expect(firstList(stored, start).activeWsId).toBe(active);
  });

  test.each<[what: string, stored: Record<string, string>, start: Partial<StartState>, folder?: string]>([
    ['is new', {}, {}, '/data/Workspace 2'],
    ['is there already', { workspaces: '[{"id":"w","name":"Workspace 1","panels":[]}]' }, {}],
    ['takes over chats that have worked elsewhere', { workspace: '["a"]' }, {}],
    ['may give way to a layout that could not be read', {}, { _kbUiLecturaFallida: true }],
  ])('gets a folder only for a workspace that is new: one that %s', (_, stored, start, folder) => {
    const made: string[] = [];
    const { WORKSPACES } = firstList(stored, start, () => {
      made.push('one');
      return { path: '/data/Workspace 2', name: 'Workspace 2' };
    });
    expect([WORKSPACES[0]?.folder, WORKSPACES[0]?.name, made.length]).toEqual(
      folder ? [folder, 'Workspace 2', 1] : [undefined, 'Workspace 1', 0],
    );
  });

  test('takes the older layout once, and only into a workspace without chats', () => {
    const stored = { workspaces: TWO, workspace: '["old"]' };
    expect(firstList({ ...stored, activeWorkspace: 'w2' }).recovered).toBe(false);
    expect(firstList(stored)).toMatchObject({ recovered: true, WORKSPACES: [{ panels: ['old'] }, { panels: ['a'] }] });
    expect(firstList(stored)).toMatchObject({ recovered: false, WORKSPACES: [{ panels: [null] }, {}] });
  });
});

describe('the chats of a record', () => {
  const places = (text: string): Places => [...text].map((id) => (id === '_' ? null : id));
  const mayExist = (id: string) => id !== 'x';

  test.each([
    ['reordered', 'ab', 'b_a', true, false, 'b_a'],
    ['fewer by itself', 'ab', 'a_', true, false, 'ab'],
    ['fewer by the user', 'ab', 'a', true, true, 'a'],
    ['one that was listed twice', 'aa', 'a_', true, false, 'a_'],
    ['not all mounted', 'a_xb', '_cb', false, true, 'abc'],
  ])('in view: %s', (_, saved, live, _hydrated, allowBlank, result) => {
    expect(placesInView({ panels: places(saved), _hydrated }, places(live), mayExist, allowBlank)).toEqual(
      places(result),
    );
  });

  test.each([
    ['one got its id', 'a_', 'a_', 'ab', true, 'ab'],
    ['one took the place of another', 'ab', 'ab', 'cb', true, 'cb'],
    ['one was closed, another moved here', 'abm', 'ab', 'b', true, 'bm'],
    ['a load failed', 'ab', 'ab', 'a_', false, 'ab'],
  ])('out of view: %s', (_, saved, held, live, _hydrated, result) => {
    const record = { panels: places(saved), _hydrated };
    expect(placesOutOfView(record, places(live), mayExist, places(held))).toEqual(places(result));
  });
});
