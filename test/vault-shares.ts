import { expect } from 'vitest';
import type { Services } from '../src/base/main/services.ts';
import { createShareService } from '../src/sharing/main/index.ts';
import type { VaultShareEntry, VaultShareScope } from '../src/vault/channels.ts';
import { KEPT_PROJECT } from '../src/vault/kept.ts';
import { createShareKeys, createVaultShares } from '../src/vault/main/index.ts';
import type { VaultItem } from '../src/vault/records.ts';
import { testContext } from './context.ts';
import { systemError, watchedFs } from './faults.ts';
import { type SharePerson, startShareService } from './share-service.ts';
import { openVault } from './vault.ts';
import type { World } from './world.ts';

const valuesOf = (entries: Map<string, VaultItem> = new Map()): Record<string, string> =>
  Object.fromEntries([...entries].map(([name, { data }]) => [name, data]));

/** An installation of somebody who shares credentials, as a start sets it up. With the world of an earlier one it is a restart. */
export function openVaultShares(person: SharePerson, world?: World, services: Partial<Services> = {}) {
  const context = testContext({ world, services: { ...person.services, ...services } });
  const opened = openVault(context);
  const { secrets, vault, files, invoke } = opened;
  const service = createShareService(context);
  const keys = createShareKeys(context.services.fs, { secrets, vault, files, service });
  createVaultShares(context, { vault, files, keys, service }).register();
  return {
    ...opened,
    keys,
    share: (email: string, scope: VaultShareScope) => invoke('vault:share', { email, scope }),
    unshare: (shareId: string) => invoke('vault:unshare', { shareId }),
    shares: () => invoke('vault:shares') as Promise<VaultShareEntry[]>,
    remove: (name: string, project?: string) => invoke('vault:delete', { project, name }),
    sync: () => invoke('vault:sync-now'),
    /** Every value, by project and name. */
    values: () => Object.fromEntries([...vault.loadVault()].map(([project, entries]) => [project, valuesOf(entries)])),
    /** The values that were lost. */
    kept: () => valuesOf(vault.loadVault().get(KEPT_PROJECT)),
  };
}

type Installation = ReturnType<typeof openVaultShares>;
export type Computer = ReturnType<typeof computer>;

const WRITES = /^(?:write|writeFile|rename|fsync|unlink|rm|chmod)$/;
const NEVER = Number.POSITIVE_INFINITY;

/**
 * An installation that dies at a write, and has a clock of its own. Killed, it neither writes nor speaks any more. `at`
 * is the living one: the next start, over what the disk holds. It may share another one's disk.
 */
export function computer(person: SharePerson, now: () => number, disk?: World) {
  let writesLeft = NEVER;
  let isFull = false;
  let skew = 0;

  function start(world?: Installation['world']): Installation {
    let isDead = false;
    const live = () => {
      if (isDead) throw new Error('killed');
    };
    const fs = watchedFs(({ name, tear }) => {
      live();
      if (isFull && name === 'writeFile') throw systemError('ENOSPC');
      if (!WRITES.test(name) || --writesLeft > 0) return;
      tear?.();
      isDead = true;
      live();
    });
    const https: typeof person.services.https = async (request) => {
      live();
      const answer = await person.services.https(request);
      live();
      return answer;
    };
    return openVaultShares(person, world, { fs, https });
  }

  let installation = start(disk);
  return {
    get at(): Installation {
      if (writesLeft <= 0) {
        writesLeft = NEVER;
        installation = start(installation.world);
      }
      installation.clock.setNow(now() + skew);
      return installation;
    },
    /** Lets the installation die after so many writes. */
    kill(writes: number): void {
      if (this.at) writesLeft = writes;
    },
    spare(): void {
      this.kill(NEVER);
    },
    fillDisk(full: boolean): void {
      isFull = full;
    },
    restart(): void {
      installation = start(installation.world);
    },
    /** How far it is ahead. */
    setClock(by: number): void {
      skew = by;
    },
  };
}

export const ACME: VaultShareScope = { kind: 'project', project: 'acme' };
export const DB: VaultShareScope = { kind: 'entry', project: 'acme', name: 'db' };
export const EVA = 'eva@example.org';

/** Ana and Eva, each with a computer. Ana has a credential in "acme". */
export async function twoPeople() {
  const service = await startShareService();
  const [ana, eva] = [service.join('ana@example.org'), service.join(EVA)];
  let time = Date.UTC(2026, 5, 1);
  const open = (person: typeof ana) => computer(person, () => time);
  const [atAna, atEva] = [open(ana), open(eva)];
  const projectOf = async ({ at }: Computer) => (await at.shares())[0]?.project ?? '';
  async function sync(rounds = 4): Promise<void> {
    for (let round = 0; round < rounds; round++) for (const { at } of [atAna, atEva]) await at.sync();
  }
  await sync(1);
  await atAna.at.set('db', 'hunter2', 'acme');
  return {
    service,
    ana,
    eva,
    atAna,
    atEva,
    open,
    sync,
    projectOf,
    wait(ms: number): void {
      time += ms;
    },
    async set(one: Computer, name: string, value = name) {
      expect(await one.at.set(name, value, await projectOf(one))).toMatchObject({ ok: true });
    },
    valuesAt: async (one: Computer) => one.at.values()[await projectOf(one)] ?? {},
    /** What is sent while both do nothing. */
    async quiet(): Promise<string[]> {
      const before = service.requests.length;
      await sync(2);
      return service.requests.slice(before).flatMap(({ route }) => (/put|create/.test(route) ? [route] : []));
    },
  };
}

/** She shares that project, or this part of it, with Eva, who has it. */
export async function sharing(scope = ACME) {
  const people = await twoPeople();
  expect(await people.atAna.at.share(EVA, scope)).toMatchObject({ ok: true, to: EVA, awaitingPeer: false });
  await people.sync(1);
  expect(await people.valuesAt(people.atEva)).toEqual({ db: 'hunter2' });
  return people;
}

export type People = Awaited<ReturnType<typeof sharing>>;
