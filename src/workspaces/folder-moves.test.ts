import { expect, test } from 'vitest';
import { renameFolder, retagChats } from './folder-moves.ts';
import type { Workspace } from './records.ts';

const on = (folder?: string, formerFolders?: unknown) =>
  ({ id: 'w', name: 'w', panels: [], folder, formerFolders }) as Workspace;

test('a rename takes the workspaces and chats on the folder and inside it, and nobody else', () => {
  const before = ['/r/a', '/r/a/', '/r/a/in', '/r/a-copia', '/r', undefined, '/r/a/taken', '/r/b/taken'];
  const after = ['/r/b', '/r/b', '/r/b/in', ...before.slice(3)];
  const list = before.map((folder) => on(folder));
  const chats = before.map((folder) => ({ folder }));
  renameFolder(list, '/r/a', '/r/b');
  retagChats(list, chats);
  expect([list, chats].map((all) => all.map(({ folder }) => folder))).toEqual([after, after]);
});

test('chats catch up over several moves, but stay in a folder that is a workspace’s again', () => {
  const list = [on('/r/c', ['/r/a', 7, '/r/b', '/r/used']), on('/r/used', 'damaged')];
  const chats = ['/r/a', '/r/b', '/r/used', null].map((folder) => ({ folder }));
  retagChats(list, chats);
  expect(chats.map(({ folder }) => folder)).toEqual(['/r/c', '/r/c', '/r/used', null]);
});
