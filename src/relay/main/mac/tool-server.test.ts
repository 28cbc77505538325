/*
 * Writes a file of managed tools, reads it with `macMcp` and compares the server that comes out.
 * The table varies the entry under `mac`, the last test the file around it: its size, owner, mode
 * and syntax. Anything refused gives null, not an error.
 */
import * as fs from 'node:fs';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { macMcp } from './tool-server.ts';

const MAC = { type: 'stdio', command: '/opt/mac', args: ['serve', 'ñ "a"'] };

/**
 * The mode is set by a separate chmod, which the umask of whoever runs the tests does not change.
 */
function serverFrom(text: string, { uid = 0, mode = 0o644 } = {}) {
  const { services } = testContext();
  const { machine } = services;
  fs.writeFileSync(machine.ownersMac.managedTools, text);
  fs.chmodSync(machine.ownersMac.managedTools, mode);
  // Whoever runs the tests owns the file.
  const fstatSync = (fd: number) => Object.assign(fs.fstatSync(fd), { uid });
  return macMcp({ fs: { ...fs, fstatSync } as typeof fs, machine });
}

/**
 * The second server stands there to be passed over.
 */
const document = (mac: unknown) => JSON.stringify({ mcpServers: { other: { url: 'https://a.invalid' }, mac } });

test.each([
  ['as Claude Code runs it', MAC, { command: '/opt/mac', args: MAC.args }],
  ['without arguments', { command: '/opt/mac' }, { command: '/opt/mac', args: [] }],
  ['an environment, which others would drop', { ...MAC, env: {} }, null],
  ['another transport', { ...MAC, type: 'sse' }, null],
  ['a program from the PATH', { ...MAC, command: 'mac' }, null],
  ['a number among the arguments', { ...MAC, args: [1] }, null],
  ['a second line', { ...MAC, args: ['a\nb'] }, null],
  ['half a character', { ...MAC, command: '/opt/\ud800' }, null],
  ['a list', [MAC], null],
])("the tools of the owner's Mac: %s", (_, entry, server) => {
  expect(serverFrom(document(entry))).toEqual(server);
});

test('only the administrator names them', () => {
  const text = document(MAC);
  // One of its letters takes two bytes.
  const largest = text.padEnd(65_535);
  // 65,535 characters make 65,536 bytes, exactly the 64 KiB allowed. One space more is too much,
  // though the JSON stays valid.
  expect(serverFrom(largest)).not.toBeNull();
  expect(serverFrom(`${largest} `)).toBeNull();
  expect(serverFrom(text, { uid: 1000 })).toBeNull();
  // The group may write here: 0o664 & 0o022 leaves 0o020.
  expect(serverFrom(text, { mode: 0o664 })).toBeNull();
  expect(serverFrom('{')).toBeNull();
  // No file was written in this context.
  expect(macMcp(testContext().services)).toBeNull();
});
