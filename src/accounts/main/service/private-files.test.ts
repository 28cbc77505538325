/*
 * Tries the writing and removal of credential files against a real folder tree, and compares the
 * whole tree afterwards, so that a stray draft or a touched neighbour shows up too. `open` lays
 * out `BEFORE` anew for each case and can make one named file operation fail.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { put, treeOf } from '../../../../test/files.ts';
import { createPrivateFiles } from './private-files.ts';

const BEFORE = {
  'outside/secret': 'kept',
  'subscriptions-runtime/codex/config.toml': 'old',
  'subscriptions-runtime/linked': '-> ../outside',
};

function open(failing?: string) {
  const fs = watchedFs(({ name, tear }) => {
    if (name !== failing) return;
    tear?.();
    throw systemError('ENOSPC');
  });
  const context = testContext({ services: { fs } });
  put(context.profile, BEFORE);
  // Joined by hand, because `join` would resolve the `..` before the code under test sees it.
  const at = (path: string) => `${join(context.profile, 'subscriptions-runtime')}/${path}`;
  return { ...createPrivateFiles(context), at, tree: () => treeOf(context.profile) };
}

// The cap of 5 counts bytes: `ñññ` has 3 characters but 6 bytes. `linked/secret` passes the path
// check and fails because its folder is a link.
test.each([
  ['../outside/secret', 'x', 'unsafe_subscription_credential_path'],
  ['../subscriptions-runtime-2/x', 'x', 'unsafe_subscription_credential_path'],
  ['linked/secret', 'x', 'unsafe_subscription_credential_directory'],
  ['x', '', 'invalid_subscription_credential'],
  ['x', 'ñññ', 'invalid_subscription_credential'],
])('refuses to write %s with "%s"', (path, content, error) => {
  const { writeSubscriptionFile, at, tree } = open();
  expect(() => writeSubscriptionFile(at(path), content, 5)).toThrow(error);
  expect(tree()).toEqual(BEFORE);
});

test.each(['writeFile', 'fsync', 'rename'])('a failed %s leaves the old file and no draft', (operation) => {
  const { writeSubscriptionFile, at, tree } = open(operation);
  expect(() => writeSubscriptionFile(at('codex/config.toml'), 'new text')).toThrow('ENOSPC');
  expect(tree()).toEqual(BEFORE);
});

test('removes a file or a link, but no folder and nothing outside', () => {
  const { unlinkSubscriptionFile, at, tree } = open();
  // `linked` goes while `outside/secret` behind it stays; `missing` makes `lstatSync` throw, which
  // is answered as false.
  const removed = ['codex', '../outside/secret', 'missing', 'linked', 'codex/config.toml'].map(at);
  expect(removed.map(unlinkSubscriptionFile)).toEqual([false, false, false, true, true]);
  expect(tree()).toEqual({ 'outside/secret': 'kept' });
});
