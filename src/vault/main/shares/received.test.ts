import { expect, test } from 'vitest';
import { type People, sharing } from '../../../../test/vault-shares.ts';
import type { Fields } from '../../../base/json.ts';
import type { VaultShareScope } from '../../channels.ts';
import type { VaultShareItem } from '../../shares/records.ts';
import { sealPayload, signVault, vItemId } from './envelope.ts';

const item = (project: string, name: string, more: Partial<VaultShareItem> = {}): VaultShareItem => ({
  id: vItemId(project, name),
  project,
  name,
  data: 'from eva',
  updatedAt: Date.UTC(2027, 0),
  deleted: false,
  ...more,
});

/** Eva's own program publishes what it likes, properly sealed and signed. */
async function publishAsEva({ atEva, eva }: People, scope: object, items: object[]) {
  const { at } = atEva;
  const [[shareId = '', { dek = '', rev = 0 }] = ['', {}]] = at.files.vaultShares();
  const payload = { shareId, scope, items } as Parameters<typeof sealPayload>[1];
  const blob = sealPayload(Buffer.from(dek, 'base64'), payload, shareId, 1, rev + 1);
  const sig = signVault(at.keys.vaultKeys(), shareId, 1, rev + 1, blob);
  return eva.call('/share/vault-put', { shareId, blob, sig, baseRev: rev, ver: 1 });
}

test('what the other person publishes stays within the share, and ends in no quarrel', async () => {
  const people = await sharing();
  const { atAna, sync, quiet } = people;
  await atAna.at.set('key', 'mine', 'bank');
  const bank: VaultShareScope = { kind: 'project', project: 'bank' };
  const hostile = [
    item('bank', 'key'),
    item('acme', 'db', { id: vItemId('acme', 'other') }),
    item('acme', '__proto__'),
    item('acme', 'never', { updatedAt: 1e300 }),
    { name: 7, id: null },
  ];
  expect(await publishAsEva(people, bank, hostile)).toMatchObject({ ok: true });
  await sync();
  expect(atAna.at.values()).toEqual(
    JSON.parse('{"acme":{"db":"hunter2","__proto__":"from eva","never":"from eva"},"bank":{"key":"mine"}}'),
  );
  expect(await quiet()).toEqual([]);
});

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
  const end = service.fail({ change }, { route: '/share/vault-get' });
  await atEva.at.sync();
  expect(await valuesAt(atEva)).toEqual({ db: 'hunter2' });
  end();
  await sync();
  expect([await valuesAt(atEva), await quiet()]).toEqual([{ db: 'newer' }, []]);
});
