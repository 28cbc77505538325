/*
 * Runs several installations against one simulated service and compares what their vaults hold
 * after passes that the tests start by hand. A change travels in two steps, since the writer's
 * pass sends it and a later pass of the reader takes it in, so the order of the `sync` calls is
 * part of each scenario. An installation opened on the `world` of another works on that one's
 * files, which is how a second account on the same computer is played. Faults are set on the
 * service, the disk or the clock, and the vaults are then checked for what was lost, kept or left
 * half done.
 */
import { rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { filesIn } from '../../../../test/files.ts';
import { ACME, DB, EVA, openVaultShares, sharing, twoPeople } from '../../../../test/vault-shares.ts';
import { MiB } from '../../../base/sizes.ts';
import { KEPT_PROJECT } from '../../kept.ts';
import { waits } from '../../waits.ts';

// A new computer cannot open the share at first: its first pass only publishes its key. An
// installation that already has access then adds a wrap for that key, and the next pass of the new
// one can open the revision.
test('another computer of either person joins within two passes, and is shut out with the others', async () => {
  const { ana, eva, atAna, atEva, open, set, sync, valuesAt } = await sharing();
  await set(atEva, 'mail');
  const others = [open(ana), open(eva)];
  for (let pass = 0; pass < 2; pass++) {
    for (const one of others) await one.at.sync();
    await sync(1);
  }
  for (const one of others) await one.at.sync();
  for (const one of others) expect(await valuesAt(one)).toEqual({ db: 'hunter2', mail: 'mail' });
  for (const one of others) await set(one, `of ${others.indexOf(one)}`);
  // One round is not enough. In the first, Ana's second computer syncs before Eva's second has
  // sent 'of 1', so it can get that entry only in a later round.
  for (let pass = 0; pass < 3; pass++) {
    for (const one of others) await one.at.sync();
    await sync(1);
  }
  const all = { db: 'hunter2', mail: 'mail', 'of 0': 'of 0', 'of 1': 'of 1' };
  for (const one of [atAna, atEva, ...others]) expect(await valuesAt(one)).toEqual(all);

  // The owner's other computer takes only his own word for which of his projects it is.
  await set(atAna, 'db', 'newer');
  // `atAna` comes first because its pass sends the value which the passes after it take in.
  for (const one of [atAna, ...others]) await one.at.sync();
  all.db = 'newer';
  // The replaced 'hunter2' must have been put aside under `KEPT_PROJECT`. `toEqual` also rules out
  // a second project that mirrors the first.
  expect(others[0]?.at.values()).toEqual({ acme: all, [KEPT_PROJECT]: expect.anything() });

  const [share] = await atAna.at.shares();
  expect(await atAna.at.unshare(share?.shareId ?? '')).toEqual({ ok: true });
  for (const one of [atEva, ...others]) await one.at.sync();
  // Ana's computers keep Eva's entries too, as the project is hers. At Eva's, each computer keeps
  // only what was written on it: 'mail' came from her first one and is gone from the second.
  for (const one of [atAna, others[0]]) expect(one?.at.values().acme).toEqual(all);
  // What somebody wrote himself stays with him, under the share's name.
  expect([atEva.at.values(), others[1]?.at.values()]).toEqual([
    { acme: { mail: 'mail' } },
    { acme: { 'of 1': 'of 1' } },
  ]);
});

test('one entry is shared alone, and waits for a person who has no installation yet', async () => {
  const { atAna, atEva, service, sync, set, valuesAt, quiet } = await twoPeople();
  // With no key listed for Eva there is nothing to seal the share's key for, so the share is made
  // without access for her and waits.
  service.state.keys.delete(EVA);
  await atAna.at.set('mail', 'private', 'acme');
  expect(await atAna.at.share(EVA, DB)).toMatchObject({ ok: true, awaitingPeer: true });
  expect(await atAna.at.shares()).toMatchObject([{ label: 'acme / db', awaitingPeer: true, entry: 'db' }]);
  // When the keys were last published is held in memory, and for six hours a pass does not publish
  // them again. After a restart that time is unset, so the next pass puts Eva's key back on the
  // service.
  atEva.restart();
  await atEva.at.sync();
  // The pass that seals the key for her.
  await atAna.at.sync();
  expect(await atAna.at.shares()).toMatchObject([{ awaitingPeer: false }]);
  await sync(3);
  await set(atEva, 'db', 'changed');
  // Only 'db' belongs to this share. Eva's 'extra' must not reach Ana, just as Ana's 'mail' must
  // not reach Eva, and the last two expectations check both directions.
  await set(atEva, 'extra');
  await sync();
  expect(atAna.at.values().acme).toEqual({ db: 'changed', mail: 'private' });
  expect([await valuesAt(atEva), await quiet()]).toEqual([{ db: 'changed', extra: 'extra' }, []]);
});

test('a share without an entry stays listed and goes on, and a deletion beats a clock that is ahead', async () => {
  const { atAna, atEva, sync, set, valuesAt } = await sharing();
  // Eva's clock runs 400 days ahead, so her 'newer' bears a later time than Ana's deletion below.
  // If the later time alone decided, the deleted entry would come back.
  atEva.setClock(400 * 24 * 3600_000);
  await set(atEva, 'db', 'newer');
  await sync();
  expect(await atAna.at.remove('db', 'acme')).toMatchObject({ ok: true, sharedWith: [EVA] });
  await sync();
  expect([atAna.at.values().acme, await valuesAt(atEva)]).toEqual([undefined, {}]);
  expect([await atAna.at.shares(), await atEva.at.shares()]).toMatchObject([[{ project: 'acme' }], [{ owner: false }]]);
  // The project went from Ana's vault with its last entry, but the share stayed. An entry written
  // again under the same name has to win over the deletion and travel through that same share.
  await set(atAna, 'db', 'again');
  await sync();
  expect(await valuesAt(atEva)).toEqual({ db: 'again' });
});

test('a share of another account rests: it is neither read nor ended, and goes on with its own', async () => {
  const { service, ana, atAna, atEva, sync, valuesAt } = await sharing();
  const [share] = await atAna.at.shares();
  // The other account signs in on Ana's computer and so finds her record among its files. Its pass
  // must leave that record alone, or Ana's own next pass would have nothing to go on with.
  const other = openVaultShares(service.join('other@example.org'), atAna.at.world);
  await other.sync();
  expect(await other.unshare(share?.shareId ?? '')).toEqual({ ok: false, error: 'other_account' });
  expect(await other.shares()).toMatchObject([{ shareId: share?.shareId, restsFor: ana.email }]);
  await atAna.at.set('db', 'newer', 'acme');
  await sync();
  expect(await valuesAt(atEva)).toEqual({ db: 'newer' });
});

test('a mirror that its owner shares in his turn stays, and nobody loses anything', async () => {
  const { service, ana, atAna, atEva, open, set, projectOf } = await sharing();
  const [second, bob] = [open(ana), open(service.join('bob@example.org'))];
  await set(atEva, 'mail');
  // The order makes the mirror. The second computer publishes its key, Eva's pass seals access for
  // it and signs that revision, and the second computer then opens something its own user has not
  // signed, so it does not take it for its project 'acme'. Bob's pass makes his key known before
  // anything is shared with him.
  for (const one of [second, atEva, second, bob]) await one.at.sync();
  const mirror = await projectOf(second);
  expect(await second.at.share('bob@example.org', { kind: 'project', project: mirror })).toMatchObject({ ok: true });
  await set(atAna, 'db', 'newer');
  for (let pass = 0; pass < 3; pass++) for (const one of [atAna, second, bob]) await one.at.sync();
  // Two shares now touch the same entries on this computer. Equal files before and after one more
  // pass show that they have settled and do not keep rewriting each other.
  const before = filesIn(dirname(second.at.file));
  await second.at.sync();
  expect(filesIn(dirname(second.at.file))).toEqual(before);
  // The mirror stays at what it held when it was shared on: 'newer' arrives in 'acme' and reaches
  // neither the mirror nor Bob.
  const then = { db: 'hunter2', mail: 'mail' };
  expect(second.at.values()).toEqual({ acme: { db: 'newer', mail: 'mail' }, [mirror]: then });
  expect(Object.values(bob.at.values())).toEqual([then]);
});

test('what its owner wrote into a mirror stays, also where his own project has a newer value', async () => {
  const { ana, atAna, atEva, open, set, sync, projectOf, wait } = await sharing();
  const second = open(ana);
  await set(atEva, 'mail');
  for (const one of [second, atEva, second]) await one.at.sync();
  await second.at.set('db', 'only here', await projectOf(second));
  // Moves the time on, so that the value in 'acme' is clearly the later of the two writes.
  wait(1);
  await second.at.set('db', 'newest', 'acme');
  // This revision is signed by Ana's own first computer, which lets the second one recognise the
  // share as its 'acme'. The mirror's differing 'db' must survive that.
  await set(atAna, 'mail', 'newer');
  for (let pass = 0; pass < 2; pass++) {
    await sync(1);
    await second.at.sync();
  }
  expect(second.at.values()).toMatchObject({ acme: { db: 'newest', mail: 'newer' }, 'acme 2': { db: 'only here' } });
});

test('an account keeps its shares under another address, and the other party never gets them', async () => {
  const { service, ana, eva, atAna, atEva } = await sharing();
  // Each computer is used by the other party's account for two passes. The share must then still
  // be listed as resting for the account it belongs to.
  for (const [other, one] of [[eva, atAna] as const, [ana, atEva] as const]) {
    const guest = openVaultShares(other, one.at.world);
    await guest.sync();
    await guest.sync();
    expect(await guest.shares()).toMatchObject([{ restsFor: other === eva ? ana.email : EVA }]);
  }
  const renamed = (email: string) => `new.${email}`;
  for (const [id, keys] of [...service.state.keys]) service.state.keys.set(renamed(id), keys);
  for (const vault of service.state.vaults.values()) {
    vault.owner = renamed(vault.owner);
    for (const people of ['members', 'listed', 'offered'] as const) vault[people] = vault[people].map(renamed);
  }
  const { services, ...owner } = service.join(renamed(ana.email));
  // Ana comes back with a new address and an empty `uid`, so neither of the two can be matched
  // with what was noted before.
  const withoutNumber = { ...services, shareSignIn: { ...services.shareSignIn, uid: '' } };
  const [first, second] = [
    openVaultShares({ ...owner, services: withoutNumber }, atAna.at.world),
    openVaultShares(service.join(renamed(EVA)), atEva.at.world),
  ];
  for (const one of [first, second]) await one.sync();
  await first.set('db', 'newer', 'acme');
  for (const one of [first, second]) await one.sync();
  expect(Object.values(second.values())).toEqual([{ db: 'newer' }]);
  expect(await first.shares()).toMatchObject([{ owner: true, project: 'acme' }]);
  // `toMatchObject` lets additional fields pass, so the absence of `restsFor` needs a check of its
  // own.
  expect((await first.shares())[0]).not.toHaveProperty('restsFor');
});

test('what was received before accounts were noted outlives another one, and one that the service refuses is told', async () => {
  const { service, atEva, valuesAt } = await sharing();
  const shares = atEva.at.files.vaultShares();
  for (const record of shares.values()) delete record.account;
  atEva.at.files.saveVaultShares(shares);
  const other = service.join('other@example.org');
  await openVaultShares(other, atEva.at.world).sync();
  expect(await valuesAt(atEva)).toEqual({ db: 'hunter2' });
  // Eva's own pass notes her account in the record again, which is why the other account now sees
  // it as resting for her.
  await atEva.at.sync();
  expect(await openVaultShares(other, atEva.at.world).shares()).toMatchObject([{ restsFor: EVA }]);
  service.fail({ status: 401 });
  expect(await atEva.at.sync()).toMatchObject({ problem: 'http_401' });
});

test('another account ends no share that was made before accounts were noted, and its own does', async () => {
  const { service, atAna } = await sharing();
  const shares = atAna.at.files.vaultShares();
  for (const record of shares.values()) delete record.account;
  atAna.at.files.saveVaultShares(shares);
  const [shareId = ''] = shares.keys();
  const other = openVaultShares(service.join('other@example.org'), atAna.at.world);
  // The answer is 'not_found' and not 'other_account', because this record names no account that
  // it could rest for.
  expect(await other.unshare(shareId)).toEqual({ ok: false, error: 'not_found' });
  expect([await atAna.at.unshare(shareId), service.state.vaults.size]).toEqual([{ ok: true }, 0]);
});

test('without an answer nothing is ended for all; a recipient who left is gone as soon as there is one', async () => {
  const { service, atAna, atEva, sync } = await sharing();
  const [share] = await atAna.at.shares();
  const end = service.fail('silent');
  expect(await atAna.at.unshare(share?.shareId ?? '')).toEqual({ ok: false, error: 'http_0' });
  expect(await atEva.at.unshare(share?.shareId ?? '')).toEqual({ ok: false, error: 'http_0' });
  // The owner's share looks as it did before the failed call, while the recipient's is marked as
  // leaving, so that a later pass can finish it.
  expect([await atAna.at.shares(), await atEva.at.shares()]).toMatchObject([[share], [{ leaving: true }]]);
  end();
  await sync();
  expect([await atAna.at.shares(), await atEva.at.shares(), atEva.at.values()]).toEqual([[], [], {}]);
});

test('while the disk is full nothing is shared or taken in by halves, and then it goes on', async () => {
  const { service, atAna, atEva, set, sync, valuesAt } = await sharing();
  await set(atAna, 'mail');
  atEva.fillDisk(true);
  await sync(1);
  expect(await atEva.at.sync()).toMatchObject({ problem: expect.stringContaining('ENOSPC') });
  atAna.fillDisk(true);
  // A share that cannot be recorded here must not come into being at the service either, hence the
  // count of one vault below.
  expect(await atAna.at.share(EVA, DB)).toEqual({ ok: false, error: 'no_local_state' });
  expect([await valuesAt(atEva), service.state.vaults.size]).toEqual([{ db: 'hunter2' }, 1]);
  for (const one of [atAna, atEva]) one.fillDisk(false);
  await sync(1);
  expect(await valuesAt(atEva)).toEqual({ db: 'hunter2', mail: 'mail' });
});

test('what grows over the limit is not sent, and the share says so', async () => {
  const { atAna, atEva, set, sync, valuesAt, quiet } = await sharing();
  await set(atAna, 'key', 'x'.repeat(1.5 * MiB));
  // `publish` answers "too_large" instead of throwing, so the pass goes on and only marks the
  // share. Each later pass that sends it, or has nothing to send, removes the mark.
  await sync();
  expect(await atAna.at.shares()).toMatchObject([{ tooLarge: true }]);
  expect([await valuesAt(atEva), await quiet()]).toEqual([{ db: 'hunter2' }, []]);
  await set(atEva, 'mail');
  await sync();
  expect(await valuesAt(atAna)).toMatchObject({ mail: 'mail' });
  await atAna.at.remove('key', 'acme');
  await sync();
  expect((await atAna.at.shares())[0]).not.toHaveProperty('tooLarge');
});

test('what the other one changes comes by itself', async () => {
  const { atAna, atEva, set, valuesAt } = await sharing();
  await set(atAna, 'mail');
  await atAna.at.sync();
  const { at } = atEva;
  await at.clock.advance(waits.shareSync);
  // Nobody calls `sync` for Eva here: the advanced clock starts the pass, and polling gives it
  // time to finish.
  await expect.poll(() => valuesAt(atEva)).toEqual({ db: 'hunter2', mail: 'mail' });
});

test('a quiet pass asks little and writes nothing, and no body ever held a secret', async () => {
  const { service, atAna, sync } = await twoPeople();
  for (const name of ['bob', 'cid']) await openVaultShares(service.join(`${name}@example.org`)).sync();
  // The remainder deals the nine projects out evenly: p0, p3 and p6 go to Eva, p1, p4 and p7 to
  // Bob, the others to Cid.
  for (let at = 0; at < 9; at++) {
    await atAna.at.set('db', 'hunter2', `p${at}`);
    const email = [EVA, 'bob@example.org', 'cid@example.org'][at % 3] as string;
    expect(await atAna.at.share(email, { kind: 'project', project: `p${at}` })).toMatchObject({ ok: true });
  }
  await sync();
  const [before, files] = [service.requests.length, filesIn(dirname(atAna.at.file))];
  await atAna.at.sync();
  // At most 17 requests for nine shares. Two for each share would already make 18 and fail.
  expect(service.requests.length - before).toBeLessThanOrEqual(9 + 8);
  expect(filesIn(dirname(atAna.at.file))).toEqual(files);
  const { encPriv, sigPriv, sigEcPriv } = atAna.at.keys.vaultKeys();
  const sent = service.requests.map(({ text }) => text).join();
  for (const secret of ['hunter2', encPriv, sigPriv, sigEcPriv]) expect(sent).not.toContain(secret);
});

test('nothing is asked or made without an account; lost keys are named, and never replaced', async () => {
  const { atAna, service, ana } = await sharing();
  rmSync(join(dirname(atAna.at.file), 'vault-keys.json'));
  atAna.restart();
  expect(await atAna.at.sync()).toMatchObject({ problem: expect.stringContaining('Restaura vault-keys.json') });
  // New keys could not open wraps that were sealed for the old key id, so the pass reports the
  // loss and leaves the file absent.
  expect(Object.keys(filesIn(dirname(atAna.at.file)))).not.toContain('vault-keys.json');

  const https = vi.fn(ana.services.https);
  const alone = openVaultShares({
    ...ana,
    services: { ...ana.services, https, shareSignIn: { email: '', uid: '', key: '' } },
  });
  // Ten minutes give anything that runs by timer the chance to ask or write, before a pass is
  // started by hand.
  await alone.clock.advance(600_000);
  await alone.sync();
  expect(await alone.share(EVA, ACME)).toEqual({ ok: false, error: 'not_set_up' });
  expect([https.mock.calls, filesIn(alone.world.home), service.requests.length > 0]).toEqual([[], {}, true]);
});
