/*
 * Drives the making and the ending of a share between Ana and Eva while the service fails, answers
 * late or a computer is killed at one of its writes. The tests act through the computers of
 * twoPeople or sharing, with faults set on the service by route. All but one then hand the people
 * to expectWholeOrNothing, which moves the clock, syncs and compares what both sides and the
 * service hold. Order matters where a request is held: a test waits until the service has it
 * before it starts whatever is to overlap.
 */
import { expect, test } from 'vitest';
import type { ShareFault, ShareRoute } from '../../../../test/share-service.ts';
import { ACME, EVA, openVaultShares, type People, sharing, twoPeople } from '../../../../test/vault-shares.ts';
import { MINUTE } from '../../../base/durations.ts';

const LONG = 120_000;

/** Either both have the share, or nobody has access and nothing is left of it. */
async function expectWholeOrNothing({ service, atAna, atEva, sync, wait, quiet }: People): Promise<boolean> {
  // Nothing is judged before passes have run on both sides of a jump of the clock, so that a
  // half-made share has had its chance to be finished or undone.
  await sync(1);
  wait(6 * MINUTE);
  await sync(2);
  const [mine, theirs] = [await atAna.at.shares(), await atEva.at.shares()];
  // Ana's list decides what the other two counts must be. A vault left at the service after both
  // have forgotten it gives [0, 0, 1] and fails, as does a share that only one side lists.
  expect([mine.length, theirs.length, service.state.vaults.size]).toEqual(mine.length > 0 ? [1, 1, 1] : [0, 0, 0]);
  // The owner keeps her value in both outcomes, since forgetShare takes entries down only where
  // the record is not the owner's.
  expect(atAna.at.values()).toEqual({ acme: { db: 'hunter2' } });
  expect(Object.values(atEva.at.values())).toEqual(mine.length > 0 ? [{ db: 'hunter2' }] : []);
  expect(await quiet()).toEqual([]);
  return mine.length > 0;
}

// The number says how many calls on the route the fault hits. For a lost answer it is two, since a
// single one is made good by asking again, as the next test shows.
test.each<[string, ShareFault, ShareRoute, number]>([
  ['cut short before it is there', 'silent', '/share/vault-create', 2],
  ['made, and told twice in vain', 'lost', '/share/vault-create', 2],
  ['not listed for the recipient', { change: { peerInbox: false } }, '/share/vault-create', 1],
  ['refused at its second step', { refuse: 'busy' }, '/share/vault-put', 1],
  ['open, and told twice in vain', 'lost', '/share/vault-put', 2],
])('a share that is %s is none, and the next one is whole', async (_, fault, route, times) => {
  const people = await twoPeople();
  const { service, atAna } = people;
  service.fail(fault, { route, times });
  expect(await atAna.at.share(EVA, ACME)).toMatchObject({ ok: false });
  expect(await expectWholeOrNothing(people)).toBe(false);
  // The fault is used up by now, so the same request goes through. What the failed try left behind
  // must not show up as a second share.
  expect(await atAna.at.share(EVA, ACME)).toMatchObject({ ok: true });
  expect(await expectWholeOrNothing(people)).toBe(true);
  // Once more changes nothing.
  expect(await atAna.at.share(EVA, ACME)).toMatchObject({ ok: true });
  expect(await expectWholeOrNothing(people)).toBe(true);
});

test('an answer that is lost once makes one share', async () => {
  const people = await twoPeople();
  people.service.fail('lost', { route: '/share/vault-create', times: 1 });
  expect(await people.atAna.at.share(EVA, ACME)).toMatchObject({ ok: true });
  expect(await expectWholeOrNothing(people)).toBe(true);
});

// Both calls start before either is awaited. Two shares would leave two vaults at the service, and
// the check of the counts would fail.
test('asked for twice at once, it is one share', async () => {
  const people = await twoPeople();
  const answers = await Promise.all([1, 2].map(() => people.atAna.at.share(EVA, ACME)));
  expect(answers[0]).toEqual(answers[1]);
  expect(await expectWholeOrNothing(people)).toBe(true);
});

test('a pass that sees a share in the making, and hears of it late, does not end it', async () => {
  const people = await twoPeople();
  const { ana, atAna, service, wait, sync } = people;
  const late = new Map<string, () => void>();
  // The real request is made first and only its answer is held back, so the service has already
  // acted while the caller still waits. Only the first answer of each of the two routes is held.
  const https: typeof ana.services.https = async (request) => {
    const answer = await ana.services.https(request);
    const route = /vault-(?:create|get)$/.exec(request.url)?.[0];
    if (route && !late.has(route)) await new Promise<void>((resolve) => late.set(route, resolve));
    return answer;
  };
  const slow = openVaultShares(ana, atAna.at.world, { https });
  const making = slow.share(EVA, ACME);
  await expect.poll(() => late.has('vault-create')).toBe(true);
  // This pass asks for the vault while its maker still waits for the answer to the create call, so
  // the answer it gets describes an unfinished share.
  const pass = slow.sync();
  await expect.poll(() => late.has('vault-get')).toBe(true);
  // The order is the point: the share is completed first, and only then does the pass hear its
  // outdated answer.
  late.get('vault-create')?.();
  expect(await making).toMatchObject({ ok: true });
  late.get('vault-get')?.();
  await pass;
  wait(6 * MINUTE);
  await sync();
  expect(service.state.vaults.size).toBe(1);
});

test('a share in the making outlives the sleep of its computer', async () => {
  const people = await twoPeople();
  const { atAna, service, wait, sync } = people;
  const wakeUp = service.fail('held', { route: '/share/vault-put' });
  const making = atAna.at.share(EVA, ACME);
  await expect.poll(() => service.requests.at(-1)?.route).toBe('/share/vault-put');
  // An hour goes by with the second step still open. A pass in that time must not take the share
  // for an abandoned one.
  wait(60 * MINUTE);
  await sync(1);
  wakeUp();
  expect(await making).toMatchObject({ ok: true });
  expect(await expectWholeOrNothing(people)).toBe(true);
});

test('a share that is opened while a pass undoes another one stays', async () => {
  const people = await twoPeople();
  const { atAna, service, wait } = people;
  const shares = atAna.at.files.vaultShares();
  // Plants an owner's record marked as an orphan, so that the next pass has something to revoke
  // and can be stopped in the middle of it.
  atAna.at.files.saveVaultShares(shares.set('pending:old', { shareId: 'old', owner: true, orphan: true }));
  const held = (route: ShareRoute) => service.fail('held', { route });
  const isAsked = (route: ShareRoute) => expect.poll(() => service.requests.at(-1)?.route).toBe(route);
  const wakeUp = held('/share/vault-put');
  const making = atAna.at.share(EVA, ACME);
  await isAsked('/share/vault-put');
  wait(60 * MINUTE);
  const undo = held('/share/vault-revoke');
  const pass = atAna.at.sync();
  await isAsked('/share/vault-revoke');
  // The new share is completed while the pass still waits for its revoke. If the pass then wrote
  // back the records as it had read them at its start, the new one would be lost.
  wakeUp();
  expect(await making).toMatchObject({ ok: true });
  undo();
  await pass;
  expect(await expectWholeOrNothing(people)).toBe(true);
});

// The last number picks the computer to be killed, 0 for Ana's and 1 for Eva's. It is the one that
// the act runs on.
test.each<[string, (people: People) => Promise<unknown>, number]>([
  ['it is ended', async ({ atAna }) => atAna.at.unshare(String((await atAna.at.shares())[0]?.shareId)), 0],
  ['the recipient leaves', async ({ atEva }) => atEva.at.unshare(String((await atEva.at.shares())[0]?.shareId)), 1],
])('killed at any write while %s, it goes on or is over for both', { timeout: LONG }, async (_, act, who) => {
  // Every round starts with new people and sets the kill one write later. The loop has no bound of
  // its own: it ends with the first round whose act reports success.
  for (let writes = 1; ; writes++) {
    const people = await sharing();
    const one = who === 0 ? people.atAna : people.atEva;
    one.kill(writes);
    const answer = await act(people);
    one.spare();
    const isShared = await expectWholeOrNothing(people);
    // A failed answer may go with either outcome, as long as both sides agree. A successful one is
    // a promise, so the share has to be gone.
    if ((answer as { ok: boolean }).ok) {
      expect(isShared).toBe(false);
      return;
    }
  }
});

test('killed at any write while it is made, a share is whole or none', { timeout: LONG }, async () => {
  for (let writes = 1; ; writes++) {
    const people = await twoPeople();
    people.atAna.kill(writes);
    const answer = (await people.atAna.at.share(EVA, ACME)) as { ok: boolean };
    people.atAna.spare();
    const isShared = await expectWholeOrNothing(people);
    if (answer.ok) return expect(isShared).toBe(true);
  }
});
