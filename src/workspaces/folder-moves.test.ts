import { expect, test } from 'vitest';
import { movesBeside, renameFolder, retagChats } from './folder-moves.ts';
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

test.each<[what: string, from: string, to: string, others: string[], found: string[]]>([
  [
    'on another computer',
    '/h/ana/T/uno',
    '/h/eva/T/uno',
    ['/h/ana/T/dos', '/h/ana/T/x/tres', '/srv/z'],
    ['/h/eva/T/dos', '/h/eva/T/x/tres'],
  ],
  [
    'far inside',
    '/h/ana/T/x/uno',
    '/h/eva/T/x/uno/',
    ['/h/ana/T/dos/', '/h/ana/T/x/uno/in'],
    ['/h/eva/T/dos', '/h/eva/T/x/uno/in'],
  ],
  ['in a root of another name', '/a/T/uno', '/a/T2/uno', ['/a/T/dos', '/a/U/dos'], ['/a/T2/dos']],
  ['under another name', '/a/T/uno', '/a/T/one', ['/a/T/dos', '/a/T/uno/in'], ['/a/T/one/in']],
  ['where another workspace is', '/a/T/uno', '/b/T/uno', ['/a/T/dos', '/b/T/dos/'], []],
])('a folder that was found %s shows where those beside it may be', (_what, from, to, others, found) => {
  const list = [to, undefined, ...others].map((folder) => on(folder));
  expect(movesBeside(list, { from, to }).map((move) => move.to)).toEqual(found);
});
