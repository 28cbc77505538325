/*
 * Checks which chats a list or a history shows, and in what order, by joining their ids into one
 * text. The cases include damaged entries and chats whose workspace has moved or is gone.
 */
import { expect, test } from 'vitest';
import type { Workspace } from '../../workspaces/records.ts';
import type { ConversationIndexEntry } from '../records.ts';
import { chatsOfHistory, isHomeless, listChats } from './listing.ts';

/**
 * The damaged entry counts as untitled and as of time 0, so it comes last and only an empty query
 * finds it. The twins share a time and keep their order, as the sort is stable.
 */
const CHATS = [
  { id: 'old', title: 'Informe (v1)', updatedAt: 1 },
  { id: 'damaged', title: 7, updatedAt: 'ayer' },
  { id: 'twin1', title: 'Otro INFORME', updatedAt: 5 },
  { id: 'twin2', updatedAt: 5 },
  { id: 'new', title: 'Plan', updatedAt: 9 },
] as ConversationIndexEntry[];

test.each([
  ['  ', 'new twin1 twin2 old damaged'],
  [' informe ', 'twin1 old'],
  ['(V', 'old'],
  ['twin', ''],
])('the text "%s" lists: %s', (filter, ids) => {
  // Frozen, so sorting the given list in place would throw.
  expect(
    listChats(Object.freeze(CHATS) as never, filter)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(ids);
});

test.each([
  ['/uno', 'own gone moved received'],
  ['/dos', 'other gone moved received'],
  [undefined, 'none gone moved received'],
])('the history of the workspace on %s lists its chats and those of no workspace: %s', (inView, ids) => {
  // A former folder is still a home, which keeps the chat on `/antes` out of each history.
  // `/dos/dentro` is no home although it lies in `/dos`, because folders are compared whole.
  const workspaces = [{ folder: '/uno' }, { folder: '/dos', formerFolders: ['/antes'] }, {}] as Workspace[];
  const chats = [
    { id: 'own', folder: '/uno' },
    { id: 'other', folder: '/dos' },
    { id: 'none', folder: null },
    { id: 'gone', folder: '/borrado' },
    { id: 'on its way', folder: '/antes' },
    { id: 'moved', folder: '/dos/dentro' },
    { id: 'received', folder: null, sharedClone: true as const },
  ];
  // For `undefined` this finds the third workspace, which has no folder, and not null.
  const workspace = workspaces.find(({ folder }) => folder === inView) ?? null;
  expect(
    chatsOfHistory(chats, workspace, workspaces)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(ids);
});

// A chat without a folder has the place null, which is a home only while some workspace has no
// folder either.
test('when the last workspace without a folder is gone, its chats belong to none', () => {
  const uno = { folder: '/uno' } as Workspace;
  expect([isHomeless({}, [uno]), isHomeless({}, [uno, {} as Workspace])]).toEqual([true, false]);
});
