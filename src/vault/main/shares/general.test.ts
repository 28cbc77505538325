// "general" has what belongs to no project, private things, too: a share of it keeps the entries that it has.
import { cpSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { EVA, type People, twoPeople } from '../../../../test/vault-shares.ts';
import type { VaultShareScope } from '../../channels.ts';

const GENERAL: VaultShareScope = { kind: 'project', project: 'general' };
/**
 * Stands for what Ana keeps to herself. The tests look for this text in all that has arrived at
 * the others.
 */
const SECRET = 'SECRETO';

/** Ana has shared "general" with Eva, for the sake of one login. */
async function sharingGeneral() {
  const people = await twoPeople();
  const { atAna, sync } = people;
  await atAna.at.set('equipo', 'hunter3');
  expect(await atAna.at.share(EVA, GENERAL)).toMatchObject({ ok: true });
  await sync();
  // Covers what kept() returns as well as the values, so a secret that arrived without being
  // listed among the values is found, too.
  const reached = () => JSON.stringify([atEvaValues(people), people.atEva.at.kept()]);
  return { ...people, reached };
}

const atEvaValues = ({ atEva }: Pick<People, 'atEva'>) => atEva.at.values();

type Sharing = Awaited<ReturnType<typeof sharingGeneral>>;

// Each act stores SECRET in Ana's "general" in a situation where it could be mistaken for a change
// to something shared. The body below then checks that it stayed with her.
test.each<[string, (people: Sharing) => unknown]>([
  ['by an agent that names no project', ({ atAna }) => atAna.at.set('banco', SECRET)],
  [
    'in the place of a shared one that was deleted',
    async ({ atAna }) => {
      // There is no sync between the two calls, so the next pass finds the shared name with a new
      // value. It has to see a new entry there, not an edit of the old one.
      await atAna.at.remove('equipo');
      await atAna.at.set('equipo', SECRET);
    },
  ],
  [
    'there once the others know of that deletion',
    async ({ atAna, sync }) => {
      await atAna.at.remove('equipo');
      await sync();
      await atAna.at.set('equipo', SECRET);
    },
  ],
  [
    'there after the other person has deleted the shared one',
    async ({ atAna, atEva, projectOf, sync }) => {
      await atEva.at.remove('equipo', await projectOf(atEva));
      await sync();
      await atAna.at.set('equipo', SECRET);
    },
  ],
  [
    'while the other person adds one of that name',
    async ({ atAna, atEva, set, wait }) => {
      await set(atEva, 'banco', 'of eva');
      // Moves the clock on, so that Ana's value is the newer one. A merge by name and time alone
      // would hand it to Eva.
      wait(1);
      await atAna.at.set('banco', SECRET);
    },
  ],
  [
    'where another person has stored the value that it had before',
    async ({ atAna, atEva, set, sync, wait }) => {
      // Both now have an entry of the same name and value, one private and one shared. Being alike
      // must not make them one, or Ana's next change would go out.
      await atAna.at.set('banco', 'older');
      await set(atEva, 'banco', 'older');
      await sync();
      wait(1);
      await atAna.at.set('banco', SECRET);
    },
  ],
  [
    'on another computer that then joins the share',
    async ({ ana, atAna, open, sync }) => {
      await atAna.at.set('clave', SECRET);
      const second = open(ana);
      // The second computer has entries under these names before it hears of the share. One of
      // them is the name of the shared entry, which therefore has to move aside there.
      for (const name of ['banco', 'equipo']) await second.at.set(name, SECRET);
      for (let pass = 0; pass < 3; pass++) {
        await second.at.sync();
        await sync(1);
      }
      expect(second.at.values().general).toMatchObject({ banco: SECRET, equipo: SECRET, 'equipo 2': 'hunter3' });
    },
  ],
  [
    'before the records are lost and the share comes back',
    async ({ atAna }) => {
      await atAna.at.set('banco', SECRET);
      // The backup has to go as well, or the records could be restored from it and would not be
      // lost.
      for (const name of ['vault-shares.json', 'vault-shares.json.bak']) rmSync(join(dirname(atAna.at.file), name));
      atAna.restart();
    },
  ],
  [
    'where a restored vault lacks what is shared',
    async ({ atAna, atEva, set, sync, wait }) => {
      const backup = `${atAna.at.file}-backup`;
      // The copy is made before Eva's entry arrives. Once it is put back, the records know of a
      // shared "otra" that the vault lacks, and the one stored next must not pass for it.
      cpSync(atAna.at.file, backup);
      await set(atEva, 'otra');
      await sync();
      cpSync(backup, atAna.at.file);
      wait(1);
      await atAna.at.set('otra', SECRET);
    },
  ],
  [
    'while another share of "general" is made',
    async ({ service, atAna, open }) => {
      const bob = service.join('bob@example.org');
      await open(bob).at.sync();
      // Holding the create call leaves a gap in which the share has been asked for but not made.
      // What is stored in that gap was not there when Ana decided to share.
      const goOn = service.fail('held', { route: '/share/vault-create' });
      const making = atAna.at.share(bob.email, GENERAL);
      await expect.poll(() => service.requests.at(-1)?.route).toBe('/share/vault-create');
      await atAna.at.set('banco', SECRET);
      goOn();
      expect(await making).toMatchObject({ ok: true });
      const atBob = open(bob);
      for (let pass = 0; pass < 3; pass++) for (const one of [atAna, atBob]) await one.at.sync();
      // This row checks Bob's side itself, since reached looks only at Eva's.
      expect(JSON.stringify(atBob.at.values())).not.toContain(SECRET);
    },
  ],
])('what is stored %s stays with its owner', async (_, act) => {
  const people = await sharingGeneral();
  const { atAna, sync, reached, quiet, ana, open } = people;
  await act(people);
  await sync();
  expect(reached()).not.toContain(SECRET);
  // Holding a secret back must not be achieved by losing it.
  expect(JSON.stringify(atAna.at.values())).toContain(SECRET);
  expect(await quiet()).toEqual([]);
  // Nor does it get there by way of a new computer of the owner.
  const next = open(ana);
  // The new computer syncs before and after Ana's first one, so that anything it sends on is
  // picked up there and can come back to it.
  for (const one of [next, atAna, next]) await one.at.sync();
  await sync();
  expect(reached()).not.toContain(SECRET);
});

test('what is shared of "general" goes on both ways, under whatever name it lies here', async () => {
  const people = await sharingGeneral();
  const { atAna, atEva, set, sync, valuesAt, projectOf, quiet } = people;
  await atAna.at.set('banco', SECRET);
  await set(atEva, 'banco', 'of eva');
  await set(atEva, 'wifi');
  // The answer names Eva because this entry is part of the share. For a private one there is no
  // sharedWith.
  expect(await atAna.at.set('equipo', 'newer')).toMatchObject({ sharedWith: [EVA] });
  await sync();
  // Ana's private "banco" was there first and keeps its name, so Eva's shared one lies beside it
  // as "banco 2".
  const general = { equipo: 'newer', banco: SECRET, 'banco 2': 'of eva', wifi: 'wifi' };
  expect(atAna.at.values().general).toEqual(general);
  expect(await atAna.at.shares()).toMatchObject([{ entries: ['equipo', 'banco 2', 'wifi'] }]);

  // Ana's "banco 2" is Eva's "banco", so this change has to arrive under the other name. Removing
  // the private "banco" next must neither touch the shared one nor give it the freed name.
  await atAna.at.set('banco 2', 'of both');
  await atAna.at.remove('banco');
  await atEva.at.remove('wifi', await projectOf(atEva));
  await sync();
  expect(atAna.at.values().general).toEqual({ equipo: 'newer', 'banco 2': 'of both' });
  expect([await valuesAt(atEva), await quiet()]).toEqual([{ equipo: 'newer', banco: 'of both' }, []]);

  await atAna.at.set('banco', SECRET);
  // Privacy here is a default, not a lock: once Ana shares the entry by its name, it does go to
  // Eva.
  expect(await atAna.at.share(EVA, { ...GENERAL, kind: 'entry', name: 'banco' })).toMatchObject({ ok: true });
  await sync();
  expect(people.reached()).toContain(SECRET);
});

/** Bob has got "general", too. */
async function sharingWithBob() {
  const people = await sharingGeneral();
  const { service, atAna, atEva, open } = people;
  const atBob = open(service.join('bob@example.org'));
  await atBob.at.sync();
  expect(await atAna.at.share('bob@example.org', GENERAL)).toMatchObject({ ok: true });
  async function sync(): Promise<void> {
    // Ana is the only link between the other two. What Bob stores needs his own pass, then one of
    // Ana's, then one of Eva's, hence several rounds.
    for (let round = 0; round < 3; round++) for (const one of [atAna, atEva, atBob]) await one.at.sync();
  }
  await sync();
  // The sync that includes Bob comes after the spread, so it replaces the one for two people.
  return { ...people, atBob, sync };
}

test.each([
  ['the other had stored', 'atEva'],
  ['their owner had shared with both', 'atAna'],
] as const)(
  'what one person stores in the place of a deleted entry that %s does not reach the other',
  async (_, who) => {
    const people = await sharingWithBob();
    const { atAna, atBob, set, sync, projectOf, reached, wait } = people;
    // The same entry is addressed differently on each side: Ana's project is "general", Eva's is
    // whatever her computer calls it.
    const [name, project] = who === 'atAna' ? ['equipo', 'general'] : ['wifi', await projectOf(people.atEva)];
    await people[who].at.set(name, 'older', project);
    await sync();
    await people[who].at.remove(name, project);
    await sync();
    wait(1);
    await set(atBob, name, SECRET);
    await sync();
    // Bob stored it in his share with Ana, so she gets it. Her computer must not pass it on to Eva
    // just because an entry of that name was once shared with her.
    expect(atAna.at.values().general).toMatchObject({ [name]: SECRET });
    expect(reached()).not.toContain(SECRET);
  },
);

test('what is shared with two people is one entry on another computer of its owner, too', async () => {
  const { ana, open, sync, atBob, reached } = await sharingWithBob();
  const second = open(ana);
  await second.at.set('equipo', 'private');
  for (let pass = 0; pass < 3; pass++) {
    await second.at.sync();
    await sync();
  }
  // The entry arrives by two shares, one for each person. It has to be recognized as the same, or
  // there would be a third entry beside the private one.
  expect(second.at.values().general).toEqual({ equipo: 'private', 'equipo 2': 'hunter3' });
  const { sharedWith } = (await second.at.set('equipo 2', 'newer')) as { sharedWith?: string[] };
  // Sorted, so that the order in which the shares are gone through does not matter.
  expect(sharedWith?.sort()).toEqual(['bob@example.org', EVA]);
  await second.at.sync();
  await sync();
  for (const values of [reached(), JSON.stringify(atBob.at.values())]) expect(values).toContain('newer');
});

test('an entry shared by its name is another one once it was deleted, and can be shared again', async () => {
  const { atAna, atEva, sync, quiet } = await twoPeople();
  const scope: VaultShareScope = { kind: 'entry', project: 'general', name: 'correo' };
  await atAna.at.set('correo', 'of the team');
  await atAna.at.share(EVA, scope);
  await sync();
  await atAna.at.set('correo', 'newer');
  await sync();
  expect(Object.values(atEva.at.values())).toEqual([{ correo: 'newer' }]);
  await atAna.at.remove('correo');
  // The share by name meant the deleted entry. A new one under that name is private until it is
  // shared itself, although project and name are the same.
  await atAna.at.set('correo', SECRET);
  await sync();
  expect([atEva.at.values(), atAna.at.values().general, await quiet()]).toEqual([{}, { correo: SECRET }, []]);
  expect((await atAna.at.shares()).map(({ entry }) => entry)).not.toContain('correo');
  await atAna.at.share(EVA, scope);
  await sync();
  expect(Object.values(atEva.at.values())).toEqual([{ correo: SECRET }]);
});

test('a share of an earlier version keeps what it had', async () => {
  const { atAna, atEva, sync, reached } = await sharingGeneral();
  const shares = atAna.at.files.vaultShares();
  // Without lastIds the record does not say which entries belong to the share, and that has to be
  // worked out from what else is there.
  for (const record of shares.values()) delete record.lastIds;
  atAna.at.files.saveVaultShares(shares);
  atAna.restart();
  await atAna.at.set('banco', SECRET);
  await sync();
  // Shows that the share still works both as a filter and as a link: the old entry goes on being
  // updated while "banco" stays out.
  await atAna.at.set('equipo', 'newer');
  await sync();
  expect(Object.values(atEva.at.values())).toEqual([{ equipo: 'newer' }]);
  expect(reached()).not.toContain(SECRET);
});

test('a share that is made anew, as the service no longer knows its id, keeps what it had', async () => {
  const { ana, atAna, atEva, service, set, sync, reached } = await sharingGeneral();
  await atAna.at.set('banco', SECRET);
  await set(atEva, 'banco', 'of eva');
  await sync();
  const [[shareId = '', record] = []] = atAna.at.files.vaultShares();
  // The call goes straight to the service, so Ana's own records learn nothing of the end.
  await ana.call('/share/vault-revoke', { shareId });
  // The record now has an id that the service does not know, while its other fields still describe
  // the share as it was.
  atAna.at.files.saveVaultShares(new Map([['OLD', { ...record, shareId: 'OLD' }]]));
  service.fail({ refuse: 'bad_request' }, { route: '/share/vault-get', times: 1 });
  await sync();
  // The remade share takes its names from Ana's side, so Eva's own entry comes back to her as
  // "banco 2". The "banco" at Ana's is the private one.
  expect(Object.values(atEva.at.values())).toContainEqual({ equipo: 'hunter3', 'banco 2': 'of eva' });
  expect(reached()).not.toContain(SECRET);
});

test.each([
  ['once more, as a crash had left the old record,', true],
  ['from a record that lists no entries', false],
])('a share that is made anew %s stays one, and keeps what it had', async (_, isListed) => {
  const { ana, atAna, atEva, sync, reached, wait } = await sharingGeneral();
  // Takes lastIds out of the record, so that it can be put back for one case and left out for the
  // other.
  const [[shareId = '', { lastIds, ...record }] = ['', {}]] = atAna.at.files.vaultShares();
  await ana.call('/share/vault-revoke', { shareId });
  atAna.at.files.saveVaultShares(new Map());
  wait(1);
  await atAna.at.set('banco', SECRET);
  const old = { ...record, shareId: 'OLD', ...(isListed && { lastIds }) };
  // The listed case puts the old record back a second time, after a pass has already remade the
  // share from it. That is the state a crash leaves when the new record is written but the old one
  // is not yet gone.
  for (let pass = 0; pass < (isListed ? 2 : 1); pass++) {
    atAna.at.files.saveVaultShares(atAna.at.files.vaultShares().set('OLD', old));
    await atAna.at.sync();
  }
  await sync();
  // A share made twice would give Eva two projects here, and Ana two records in the next check.
  expect(Object.values(atEva.at.values())).toEqual([{ equipo: 'hunter3' }]);
  expect(await atAna.at.shares()).toMatchObject([{ entries: ['equipo'] }]);
  expect(reached()).not.toContain(SECRET);
});
