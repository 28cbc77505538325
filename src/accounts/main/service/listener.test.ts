/*
 * Checks that a connection held at its other end by another person is refused before the key is
 * sent, first with made-up kernel tables, then with a real process. The table tests build rows in
 * the layout of `/proc/net/tcp`, hand them to `refuseStranger` through a fake file system and
 * reduce the outcome to one string. The test for root starts a listener under another account and
 * reads back what reached it. The last one follows the refusal through the service client.
 */
import { spawn } from 'node:child_process';
import { on } from 'node:events';
import type { Socket } from 'node:net';
import type { Readable } from 'node:stream';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { systemError } from '../../../../test/faults.ts';
import { codeOf } from '../../../base/answer.ts';
import { httpsClient } from '../../../base/main/https.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { createServiceClient } from './client.ts';
import { refuseStranger, STRANGER_LISTENS } from './listener.ts';

const KEY = 'zuv_0123456789abcdefghij';
const PORT = 8531;
const OWN = 1000;
const STRANGER = 1001;
const WWW_DATA = 33;

/**
 * `rowOf` splits at white space and reads by position: the two addresses and the state are fields
 * 1 to 3, the account is 7 and the inode 9, so the fillers between them must stay.
 */
const row = (local: string, peer: string, state: string, account: number, inode = 4711) =>
  `   7: ${local} ${peer} ${state} 00000000:00000000 00:00000000 00000000 ${String(account).padStart(5)}        0 ${inode} 1 0000000000000000 20 4 30 10 -1`;
/**
 * Ports stand in hexadecimal: 2153 is 8531, which is `PORT`, and D431 is 54321, the local port in
 * `ends`.
 */
const own = row('0100007F:D431', '0100007F:2153', '01', OWN);
const listening = (account: number, address = '0100007F') => row(`${address}:2153`, '00000000:0000', '0A', account);
/**
 * The connection of `own` seen from its other end, hence the swapped addresses. Its inode is not
 * 0, so it counts as held.
 */
const taken = (account: number, mapped = '') => row(`${mapped}0100007F:2153`, `${mapped}0100007F:D431`, '01', account);
/** The kernel gives no account with it. */
const queued = row('0100007F:2153', '0100007F:D431', '01', 0, 0);
const MAPPED = '0000000000000000FFFF0000';

/**
 * A null `tcp` or absent `settings` makes that read fail with ENOENT, while an empty `tcp6` is
 * still a readable, empty table.
 */
async function ends(tcp: string[] | null, tcp6: string[] = [], settings?: string): Promise<string | undefined> {
  const files = new Map([
    ['/proc/net/tcp', tcp?.join('\n')],
    ['/proc/net/tcp6', tcp6.join('\n')],
    ['/etc/login.defs', settings],
  ]);
  const readFile = async (file: string) => files.get(file) ?? Promise.reject(systemError('ENOENT'));
  const connection = { localPort: 0xd431, remotePort: PORT } as Socket;
  return refuseStranger({ promises: { readFile } } as unknown as FileSystem, connection).then(() => 'let in', codeOf);
}

// The row that holds the far end decides; the listener's row counts only when that one is absent
// or has inode 0. Accounts from 1000, or from UID_MIN, are persons, except 61184 to 65534. So 33
// and 61184 are let in, 1600000001 is refused, and 500 is refused only because the uncommented
// UID_MIN says 500.
test.each<[string, string, ...Parameters<typeof ends>]>([
  ["the user's own program", 'let in', [listening(OWN), own, taken(OWN)]],
  ['a system service, whose worker answers', 'let in', [listening(0), own, taken(WWW_DATA)]],
  ['a service of systemd without an account', 'let in', [listening(0), own, taken(61_184)]],
  ['whoever a container cannot name', 'let in', [listening(65_534), own, taken(65_534)]],
  ['another person', STRANGER_LISTENS, [listening(STRANGER), own, taken(STRANGER)]],
  ['another person of a large network', STRANGER_LISTENS, [own, taken(1_600_000_001)]],
  ['a person on all addresses of both kinds', STRANGER_LISTENS, [own], [taken(STRANGER, MAPPED)]],
  ['a person who takes nothing from his queue', STRANGER_LISTENS, [listening(STRANGER, '00000000'), own, queued]],
  ['the same on both kinds', STRANGER_LISTENS, [own], [listening(STRANGER, '0'.repeat(32))]],
  ['a person who has left the port to the service', STRANGER_LISTENS, [listening(OWN), own, taken(STRANGER)]],
  ['a service that has not taken it yet', 'let in', [listening(WWW_DATA), own, queued]],
  [
    "the user's program, beside a person's at other addresses",
    'let in',
    [listening(STRANGER, '0200007F'), row('0200007F:2153', '0100007F:D431', '01', STRANGER), own, taken(OWN)],
  ],
  ['the first person of an old system', STRANGER_LISTENS, [own, taken(500)], [], '# UID_MIN 700\nUID_MIN\t\t  500'],
  ['nobody that the kernel knows', 'let in', [own]],
  ['a computer that does not tell', 'let in', null],
])('%s: %s', async (_who, expected, ...tables) => {
  expect(await ends(...tables)).toBe(expected);
});

/** Prints its port, and what came through each connection, which it ends unanswered. It may first leave them queued. */
const LISTENER = `
const [, account, rest] = process.argv.map(Number);
process.setgid(account);
process.setuid(account);
const server = require('node:net').createServer((socket) => {
  let heard = '';
  socket.on('data', (data) => { heard += data; socket.end(); });
  socket.on('error', () => {}).on('close', () => console.log('heard ' + heard));
});
server.listen(0, '127.0.0.1', () => {
  console.log(server.address().port);
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, rest);
});`;

// Only root can play two accounts.
test.runIf(process.getuid?.() === 0).each([
  [4321, 0, STRANGER_LISTENS, /^heard \n$/],
  [4321, 500, STRANGER_LISTENS, /^heard \n$/],
  [WWW_DATA, 0, 'ECONNRESET', /^heard GET .*Bearer zuv_/s],
])('account %i, which listens after %i ms: %s', async (account, rest, code, heard) => {
  const stdio = ['ignore', 'pipe', 'inherit'] as const;
  const child = spawn(process.execPath, ['-e', LISTENER, String(account), String(rest)], { stdio: [...stdio] });
  onTestFinished(() => void child.kill());
  // The iterator queues output from here on, so a line printed between two calls of `next` is not
  // lost.
  const told = on(child.stdout as Readable, 'data');
  const next = async () => String((await told.next()).value);
  const env = { QOR_MODELOS_LOCAL: `http://127.0.0.1:${Number(await next())}` };
  const client = createServiceClient(testContext({ services: { https: httpsClient, env } }));
  await expect(client.listAccounts(KEY)).rejects.toMatchObject({ code });
  // Hearing nothing proves that the key never left. Account 33 is below 1000, so it does receive
  // the request.
  expect(await next()).toMatch(heard);
});

test('a refusal is told to the user, and nobody asks again', async () => {
  // The error has no message, so the sentence for the user must come from the client.
  const https = vi.fn(() => Promise.reject(Object.assign(new Error(), { code: STRANGER_LISTENS })));
  const client = createServiceClient(testContext({ services: { https } }));
  const failure = await client.requestCredential('claude', KEY).catch((thrown) => thrown);
  expect(failure).toMatchObject({ needsUser: true, message: expect.stringContaining('otro usuario') });
  expect(https).toHaveBeenCalledOnce();
});
