/*
 * Plays shares through to the receiving vault when the other party or the service sends something
 * unusual. Its helper seals and signs a payload with a real computer's keys and puts it to the
 * service directly, past the checks of the program's own publishing. The tests then sync the
 * computers and compare whole vaults, so an entry too many fails as surely as a lost one. Some
 * also look at the requests made, the problem reported or the size of what was kept.
 */
import { expect, test } from 'vitest';
import type { SharePerson } from '../../../../test/share-service.ts';
import { ACME, type Computer, DB, EVA, sharing, twoPeople } from '../../../../test/vault-shares.ts';
import type { Fields } from '../../../base/json.ts';
import { MiB } from '../../../base/sizes.ts';
import type { VaultShareScope } from '../../channels.ts';
import type { VaultShareItem } from '../../shares/records.ts';
import { sealPayload, signVault, vItemId } from './envelope.ts';

/**
 * The id is derived from project and name, and "more" is spread last, so a test can break that
 * match or give a date that no program would write.
 */
const item = (project: string, name: string, more: Partial<VaultShareItem> = {}): VaultShareItem => ({
  id: vItemId(project, name),
  project,
  name,
  data: 'from eva',
  updatedAt: Date.UTC(2027, 0),
  deleted: false,
  ...more,
});

/** A program of her own publishes what it likes, properly sealed and signed. */
async function publishAs({ at }: Computer, person: SharePerson, scope: object, items: object[]) {
  // Takes the first share in this computer's records, so the sender must hold the wanted share
  // first.
  const [[shareId = '', { dek = '' }] = ['', {}]] = at.files.vaultShares();
  // The new revision builds on the one the service has now: from rev 1 it is sealed and signed as
  // rev 2 with baseRev 1. Another base would count as somebody else having been faster.
  const rev = Number((await person.call('/share/vault-get', { shareId })).rev);
  // The cast lets malformed entries, such as one whose name is a number, reach the seal.
  const payload = { shareId, scope, items } as Parameters<typeof sealPayload>[1];
  const blob = sealPayload(Buffer.from(dek, 'base64'), payload, shareId, 1, rev + 1);
  const sig = signVault(at.keys.vaultKeys(), shareId, 1, rev + 1, blob);
  // A refused put must fail here. Otherwise a test which expects that nothing changes would pass
  // without having sent anything.
  expect(await person.call('/share/vault-put', { shareId, blob, sig, baseRev: rev, ver: 1 })).toMatchObject({
    ok: true,
  });
}

test('what the other person publishes stays within the share, and ends in no quarrel', async () => {
  const people = await sharing();
  const { eva, atAna, atEva, sync, quiet } = people;
  await atAna.at.set('key', 'mine', 'bank');
  const bank: VaultShareScope = { kind: 'project', project: 'bank' };
  // In order: an entry outside the share, an id that belongs to another name, a name that plain
  // objects treat specially, a date beyond what Date can hold, the last date it can hold, and
  // wrong types. The third and fourth arrive, while "db" keeps its value despite two attempts.
  const hostile = [
    item('bank', 'key'),
    item('acme', 'db', { id: vItemId('acme', 'other') }),
    item('acme', '__proto__'),
    item('acme', 'never', { updatedAt: 1e300 }),
    item('acme', 'db', { updatedAt: 8.64e15 }),
    { name: 7, id: null },
  ];
  await publishAs(atEva, eva, bank, hostile);
  await sync();
  // Parsed from text because "__proto__" in an object literal would set the prototype instead of
  // making an entry, and the expectation would lose it.
  expect(atAna.at.values()).toEqual(
    JSON.parse('{"acme":{"db":"hunter2","__proto__":"from eva","never":"from eva"},"bank":{"key":"mine"}}'),
  );
  expect(await quiet()).toEqual([]);
});

// Ana shares only "db", but Eva's revision claims the whole project and brings "mail" too. Ana's
// second computer has a private "mail" and meets that revision before her first one has synced.
test('who gets one entry can write over no other one, on no computer of the owner', async () => {
  const { ana, eva, atAna, atEva, open, sync } = await twoPeople();
  const second = open(ana);
  await second.at.sync();
  await second.at.set('mail', 'private', 'acme');
  await atAna.at.share(EVA, DB);
  await atEva.at.sync();
  await publishAs(atEva, eva, ACME, [item('acme', 'db'), item('acme', 'mail')]);
  // Only Eva's word says so far what is shared.
  await second.at.sync();
  // The second computer syncs again after the others, so "mail" must also survive whatever they
  // publish in between.
  await sync();
  await second.at.sync();
  expect(second.at.values()).toEqual({ acme: { db: 'from eva', mail: 'private' } });
});

test('an older program that names its own project as what is shared, with more in it, starts no quarrel', async () => {
  const { service, eva, atAna, atEva, projectOf } = await sharing(DB);
  const mirror = await projectOf(atEva);
  await publishAs(atEva, eva, { kind: 'project', project: mirror }, [item('acme', 'db'), item('acme', 'extra')]);
  // Counted just before Ana's pass, so the slice below holds only its requests. She must take
  // "db", leave "extra" and put nothing: an answer with her own scope could set both programs
  // replacing each other's revisions.
  const before = service.requests.length;
  await atAna.at.sync();
  expect(atAna.at.values().acme).toEqual({ db: 'from eva' });
  expect(service.requests.slice(before).map(({ route }) => route)).not.toContain('/share/vault-put');
});

test.each([
  ['owner', false, 0.6],
  ['invited person', true, 0.9],
])(
  'an %s who sends something new each time (deleted: %s) fills no file, and what others share goes on',
  async (who, deleted, size) => {
    const { service, ana, eva, atAna, atEva, open } = await sharing();
    const [[sender, sending], receiver, email] =
      who === 'owner' ? [[ana, atAna] as const, atEva, EVA] : [[eva, atEva] as const, atAna, ana.email];
    // Bob is a third person whose share goes to the receiver alone. It shows whether one sender's
    // excess holds up another's changes.
    const bob = open(service.join('bob@example.org'));
    await bob.at.set('key', 'x'.repeat(MiB), 'bank');
    expect(await bob.at.share(email, { kind: 'project', project: 'bank' })).toMatchObject({ ok: true });
    for (let at = 0; at < 4; at++) {
      await publishAs(sending, sender, ACME, [item('acme', `${at}`.padEnd(size * MiB, 'x'), { deleted })]);
      await receiver.at.sync();
    }
    const newer = 'y'.repeat(MiB);
    await bob.at.set('key', newer, 'bank');
    await bob.at.sync();
    // The pass reports the problem and still brings Bob's newer value, so the excess must not end
    // it early.
    expect(await receiver.at.sync()).toMatchObject({ problem: expect.stringContaining('ocupa demasiado') });
    const values = receiver.at.values();
    // Looks through the values of all projects, since the receiver may keep Bob's under a name
    // other than "bank".
    expect(Object.values(values)).toContainEqual({ key: newer });
    // Vault and share records are measured together, because the long names could pile up in
    // either.
    const kept = [values, ...receiver.at.files.vaultShares().values()];
    expect(JSON.stringify(kept).length).toBeLessThan(4 * MiB);
  },
  60_000,
);

test('two shares whose ids begin alike never mix', async () => {
  const { service, atAna, atEva, open, sync } = await sharing();
  const bob = open(service.join('bob@example.org'));
  await bob.at.set('key', 'from bob', 'acme');
  await bob.at.share(EVA, ACME);
  const [first = ''] = atAna.at.files.vaultShares().keys();
  const [[id = '', record] = []] = [...bob.at.files.vaultShares()];
  const stored = service.state.vaults.get(id);
  if (!record?.dek || !stored) throw new Error('Bob shares nothing.');
  // As if the service had given it another id.
  const alike = `${first.slice(0, 6)}-of-bob`;
  // The id goes into both seal and signature, so moving the stored share to another id takes a new
  // blob and a new signature.
  const payload = { shareId: alike, scope: ACME, items: [item('acme', 'key')] };
  const blob = sealPayload(Buffer.from(record.dek, 'base64'), payload, alike, 1, 2);
  const sig = signVault(bob.at.keys.vaultKeys(), alike, 1, 2, blob);
  service.state.vaults.delete(id);
  service.state.vaults.set(alike, { ...stored, blob, sig });
  await sync();
  // Two separate objects show that the shares did not mix. "from eva" is only the default text of
  // item(); this entry comes from Bob.
  expect(Object.values(atEva.at.values())).toEqual([{ db: 'hunter2' }, { key: 'from eva' }]);
  expect(atAna.at.values()).toEqual({ acme: { db: 'hunter2' } });
});

// The signature is made over revision and blob, so changing one of blob, signature or revision
// leaves the three at odds. The last case has wrong types throughout.
test.each<[string, Fields]>([
  ['another blob', { blob: 'AAAA' }],
  ['another signature', { sig: 'AAAA' }],
  ['another revision', { rev: 9 }],
  ['an older revision', { rev: 1 }],
  ['no fields', { blob: null, sig: {}, wraps: 'x', members: 7, ownerEmail: [] }],
])('while the service answers with %s the vault stays, and then the true change arrives', async (_, change) => {
  const { service, atAna, atEva, set, sync, valuesAt, quiet } = await sharing();
  await set(atAna, 'db', 'newer');
  await atAna.at.sync();
  // Set up after Ana has published, so Eva's pass meets a real change in a spoiled answer. She
  // must keep "hunter2" until end() lets the true answer through.
  const end = service.fail({ change }, { route: '/share/vault-get' });
  await atEva.at.sync();
  expect(await valuesAt(atEva)).toEqual({ db: 'hunter2' });
  end();
  await sync();
  expect([await valuesAt(atEva), await quiet()]).toEqual([{ db: 'newer' }, []]);
});
