import { expect, test } from 'vitest';
import { unlistFolder } from './unlist.ts';

test('the workspaces on a deleted folder go, with tombstones, and no others', () => {
  const space = (id: string, folder?: string) => ({ id, name: id.toUpperCase(), folder, panels: [] });
  const others = [space('none'), space('inner', '/d/a/b'), space('sibling', '/d/ab')];
  const keys = {
    workspaces: JSON.stringify([space('a', '/d/a'), ...others, space('same', '/d/a/')]),
    activeWorkspace: 'a',
    wsBorrados: '{"old":1}',
  };
  const { keys: left, names } = unlistFolder(keys, '/d/a', 5);
  expect([names, JSON.parse(left.workspaces), JSON.parse(left.wsBorrados ?? '')]).toEqual([
    ['A', 'SAME'],
    JSON.parse(JSON.stringify(others)),
    { old: 1, a: 5, same: 5 },
  ]);
  expect(unlistFolder(keys, '/d/z', 5)).toEqual({ keys, names: [] });
});
