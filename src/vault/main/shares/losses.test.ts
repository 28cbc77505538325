// What others delete or replace in a share is kept and told, once.
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { filesIn } from '../../../../test/files.ts';
import { type Computer, EVA, sharing } from '../../../../test/vault-shares.ts';
import { DAY, HOUR } from '../../../base/durations.ts';
import type { VaultSurfaceEntry } from '../../channels.ts';
import { KEPT_PROJECT } from '../../kept.ts';

/**
 * What the page would still announce: a name and the person who took the value. An entry without
 * `lostWith` is no news, or no longer any.
 */
async function untold({ at }: Computer): Promise<(string | undefined)[][]> {
  const entries = (await at.invoke('vault:surface')) as VaultSurfaceEntry[];
  return entries.filter(({ lostWith }) => lostWith !== undefined).map(({ name, lostWith }) => [name, lostWith]);
}

/**
 * A kept value is named after its project, its entry and the day, so it can be found without its
 * old place.
 */
const DB = 'acme / db (2026-06-01)';
const MAIL = 'acme / mail (2026-06-01)';

test('a colleague tidies up and stores another login: both values stay, and are told until they are read', async () => {
  const { atAna, atEva, set, sync, projectOf, quiet } = await sharing();
  await set(atAna, 'mail', 'hunter3');
  await sync();
  await atEva.at.remove('mail', await projectOf(atEva));
  await set(atEva, 'db', 'another site');
  await sync();
  // Eva's value stands in `db` and her removal of `mail` has taken effect, while both of Ana's
  // values have moved to the kept project.
  expect(atAna.at.values()).toEqual({ acme: { db: 'another site' }, [KEPT_PROJECT]: atAna.at.kept() });
  expect(atAna.at.kept()).toEqual({ [DB]: 'hunter2', [MAIL]: 'hunter3' });
  expect(atAna.at.window.send).toHaveBeenCalledWith('vault:lost');
  // The computer where the change was made keeps the old values as well, in the order in which Eva
  // did away with them.
  expect(Object.values(atEva.at.kept())).toEqual(['hunter3', 'hunter2']);

  // After a restart the news can come only from the disk.
  atAna.restart();
  const told = (await untold(atAna)).sort();
  expect(told).toEqual([
    [DB, EVA],
    [MAIL, EVA],
  ]);
  await sync(1);
  const before = filesIn(dirname(atAna.at.file));
  // Once all is settled, further passes must leave the files untouched. Otherwise each pass would
  // keep or tell the same loss again.
  expect([await quiet(), filesIn(dirname(atAna.at.file))]).toEqual([[], before]);
  // Reading one loss ends the news of that one alone; `mail` is still told after the next restart.
  await atAna.at.invoke('vault:losses-read', [DB]);
  atAna.restart();
  expect(await untold(atAna)).toEqual([[MAIL, EVA]]);
});

test('the owner takes back what is his, also what an agent there has stored again or replaced, and nothing else', async () => {
  const { atAna, atEva, set, sync, valuesAt } = await sharing();
  for (const name of ['web', 'ftp']) await set(atAna, name, 'of ana');
  await sync();
  await set(atEva, 'mail', 'of eva');
  // The same value that is already there. It replaces nothing, so only `web` and `ftp` leave an
  // 'of ana' behind at Eva's.
  await set(atEva, 'db', 'hunter2');
  for (const name of ['web', 'ftp']) await set(atEva, name, 'another site');
  await sync();
  expect(Object.values(atEva.at.kept())).toEqual(['of ana', 'of ana']);
  for (const name of ['db', 'mail', 'web']) await atAna.at.remove(name, 'acme');
  await sync();
  expect(await valuesAt(atEva)).toEqual({ ftp: 'another site' });
  // Ana has removed `web`, so her former value of it goes from Eva's kept ones too, and one 'of
  // ana' is left, that of `ftp`. What Eva had written into `web` and `mail` is kept for her.
  expect(Object.values(atEva.at.kept()).sort()).toEqual(['another site', 'of ana', 'of eva']);
  const [share] = await atAna.at.shares();
  await atAna.at.unshare(share?.shareId ?? '');
  await sync();
  // The end of the share takes the last 'of ana' with it. Eva's own values stay.
  expect(Object.values(atEva.at.kept()).sort()).toEqual(['another site', 'of eva']);
});

test('what the user changes on another computer is kept, but no news', async () => {
  const { ana, atAna, open, sync } = await sharing();
  const second = open(ana);
  for (const one of [second, atAna, second]) await one.at.sync();
  await second.at.set('mail', 'x', 'acme');
  await second.at.sync();
  await sync();
  await second.at.set('db', 'newer', 'acme');
  await second.at.remove('mail', 'acme');
  await second.at.sync();
  await sync();
  // Both changes come from Ana's own account, so they reach this computer and nothing is told.
  expect([atAna.at.values().acme, await untold(atAna)]).toEqual([{ db: 'newer' }, []]);
  for (const one of [atAna, second]) expect(Object.values(one.at.kept()).sort()).toEqual(['hunter2', 'x']);
});

test('killed at any write, a pass neither loses a value nor keeps it twice', { timeout: 120_000 }, async () => {
  // Round n dies at the nth write of the pass. The rounds go on until a pass ends before its kill
  // comes, so each write has been the fatal one once.
  for (let writes = 1; ; writes++) {
    const { atAna, atEva, set, sync } = await sharing();
    await set(atEva, 'db', 'another site');
    await atEva.at.sync();
    const { at } = atAna;
    atAna.kill(writes);
    await at.sync();
    // A kill puts another installation in the place of `at`, so a changed reference shows that it
    // has struck.
    const wasKilled = atAna.at !== at;
    atAna.spare();
    await sync();
    // Wherever the pass broke off, the end is the same: Eva's value in place, and one copy of
    // Ana's.
    expect(atAna.at.values()).toEqual({ acme: { db: 'another site' }, [KEPT_PROJECT]: { [DB]: 'hunter2' } });
    if (!wasKilled) return;
  }
});

test('kept values are shared on no road, also where a project of that name was', async () => {
  const { atAna, atEva, set, sync, valuesAt } = await sharing();
  const scope = { kind: 'project', project: KEPT_PROJECT } as const;
  await atAna.at.set('vieja', 'of ana', KEPT_PROJECT);
  for (const one of [scope, { ...scope, kind: 'entry', name: 'vieja' } as const]) {
    expect(await atAna.at.share(EVA, one)).toEqual({ ok: false, error: 'kept' });
  }
  // As if an earlier version had shared it.
  const shares = atAna.at.files.vaultShares();
  // Sharing refuses this scope, so it is written straight into the records. The passes have to
  // hold it back by themselves.
  for (const record of shares.values()) record.scope = scope;
  atAna.at.files.saveVaultShares(shares);
  await atAna.at.set('db', 'newer', 'acme');
  await set(atEva, 'vieja', 'of eva');
  await sync();
  // 'hunter2' is here because Ana replaced it herself. Eva's `vieja` has not overwritten the one
  // kept under that name.
  expect(atAna.at.kept()).toEqual({ vieja: 'of ana', [DB]: 'hunter2' });
  // Neither Ana's `vieja` nor 'newer' has reached Eva, as the record no longer points to `acme`.
  expect(await valuesAt(atEva)).toEqual({ db: 'hunter2', vieja: 'of eva' });
});

test('a person who replaces without end neither fills the vault nor displaces a value of the user’s own', async () => {
  const people = await sharing();
  const { atAna, atEva, set, sync } = people;
  // Five values of 300,000 characters. The last one stands in `db`, and the four before it would
  // make 1,200,000, more than the 1,048,576 allowed below, so not all of them can be kept.
  for (let at = 0; at < 5; at++) {
    await set(atEva, 'db', `${at}`.padEnd(300_000, 'x'));
    await sync(1);
    await atAna.at.sync();
  }
  const kept = Object.values(atAna.at.kept());
  // The first place still belongs to Ana's own value, although it is the oldest and would be the
  // first to go by age alone.
  expect(kept[0]).toBe('hunter2');
  expect(kept.join('').length).toBeLessThan(1024 * 1024);
});

test('what another person has written again stays the user’s own, and is displaced by none of his', async () => {
  const { atAna, atEva, set, sync } = await sharing();
  // Eva writes 'hunter2' too, so the text is now hers as well as Ana's. The eleven values after it
  // would push it out if it counted as Eva's.
  for (const value of ['x', 'hunter2', ...Array.from({ length: 11 }, (_, at) => `y${at}`)]) {
    await set(atEva, 'db', value);
    await sync(2);
  }
  expect(Object.values(atAna.at.kept())).toContain('hunter2');
});

test('after 30 days a kept value goes, and what the user has put beside it stays', async () => {
  const { atAna, wait } = await sharing();
  await atAna.at.set('mía', 'x', KEPT_PROJECT);
  await atAna.at.set('db', 'newer', 'acme');
  wait(29 * DAY);
  await atAna.at.set('db', 'newest', 'acme');
  expect(Object.values(atAna.at.kept())).toEqual(['x', 'hunter2', 'newer']);
  // Now 31 days have passed for 'hunter2' and 2 for 'newer'. 'x' is older than 30 days too, but
  // the user has put it there himself, so no term runs for it.
  wait(2 * DAY);
  const { at } = atAna;
  await at.clock.advance(60_000);
  expect(Object.values(at.kept())).toEqual(['x', 'newer']);
});

test('the 30 days of a value that others took begin when its owner reads of it, also after a long holiday', async () => {
  const { atAna, atEva, set, sync, wait } = await sharing();
  await set(atEva, 'db', 'another site');
  await sync();
  const { at } = atAna;
  // Longer than the 30 days, but nobody has read the news yet, so the value and its news are both
  // still there.
  wait(35 * DAY);
  await atAna.at.clock.advance(60_000);
  expect(await untold(atAna)).toEqual([[DB, EVA]]);
  await atAna.at.invoke('vault:losses-read', [DB]);
  // Days since the reading, added up: after 29 the value is still there, after 31 it is gone.
  for (const [days, kept] of [
    [29, { [DB]: 'hunter2' }],
    [2, {}],
  ] as const) {
    wait(days * DAY);
    await atAna.at.clock.advance(6 * HOUR);
    expect(at.kept()).toEqual(kept);
  }
});
