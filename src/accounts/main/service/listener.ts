// Whose program answers at the accounts service's port. While the service does not run, anybody on this computer may
// listen there, and plain HTTP proves nothing. Linux tells the account behind each end of a connection.
import type { Socket } from 'node:net';
import { attemptAsync } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';

/** The code of the refusal. */
export const STRANGER_LISTENS = 'puerto_ajeno';

const SOCKETS = ['/proc/net/tcp', '/proc/net/tcp6'];
const LISTENING = '0A';
/** 127.0.0.1, and what stands before it in the second table. */
const LOOPBACK = '0100007F';
const MAPPED = '0000000000000000FFFF0000';
const EVERY_ADDRESS = /^0+(?=:)/;
/** The inode of a connection that still waits in its listener's queue. */
const NO_INODE = '0';

const FIRST_PERSON = 1000;
/** systemd's services without a lasting account, and "nobody", who also stands for whoever a container cannot name. */
const TRANSIENT = { first: 61_184, last: 65_534 };

interface SocketRow {
  local: string;
  peer: string;
  state: string;
  account: number;
  inode: string;
}

function rowOf(line: string): SocketRow {
  const [, local = '', peer = '', state = '', , , , account, , inode = ''] = line.trim().split(/\s+/);
  return { local: local.replace(EVERY_ADDRESS, LOOPBACK), peer, state, account: Number(account), inode };
}

const addressAt = (port = 0) => `${LOOPBACK}:${port.toString(16).toUpperCase().padStart(4, '0')}`;

/** The accounts behind both ends of a connection; undefined for an end of which the kernel does not tell. */
async function accountsOf(fs: FileSystem, { localPort, remotePort }: Socket) {
  const [here, there] = [addressAt(localPort), addressAt(remotePort)];
  const tables = SOCKETS.map((file) => attemptAsync(() => fs.promises.readFile(file, 'latin1')));
  const lines = (await Promise.all(tables)).join('\n').replaceAll(MAPPED, '').split('\n');
  const rows = lines.filter((line) => line.includes(there.replace(LOOPBACK, ''))).map(rowOf);
  const holderOf = (end: string, other: string) =>
    rows.find(({ local, peer, inode }) => local === end && peer === other && inode !== NO_INODE);
  // A connection outlives its listener only once it has been taken from the queue, and then it has a holder.
  const listener = rows.find(({ local, state }) => local === there && state === LISTENING);
  return { own: holderOf(here, there)?.account, other: (holderOf(there, here) ?? listener)?.account };
}

async function isPerson(fs: FileSystem, account: number): Promise<boolean> {
  const settings = await attemptAsync(() => fs.promises.readFile('/etc/login.defs', 'latin1'));
  const first = Number(/^\s*UID_MIN\s+(\d+)/m.exec(settings ?? '')?.[1] ?? FIRST_PERSON);
  return account >= first && (account < TRANSIENT.first || account > TRANSIENT.last);
}

/** Rejects when the other end of a connection to 127.0.0.1 belongs to another person. */
export async function refuseStranger(fs: FileSystem, connection: Socket): Promise<void> {
  const { own, other } = await accountsOf(fs, connection);
  if (own === undefined || other === undefined || other === own || !(await isPerson(fs, other))) return;
  throw Object.assign(new Error(`Account ${other} listens at this port`), { code: STRANGER_LISTENS });
}
