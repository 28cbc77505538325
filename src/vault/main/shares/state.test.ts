/*
 * Tests the two files of share state on a real folder: the shares, kept in two sealed copies, and
 * the list of ignored ids. Calling start() again with the same world gives an instance that
 * remembers nothing, which serves as a restart or as a second computer. Many tests depend on that
 * difference, because a running instance joins what it remembers with what it finds on disk, while
 * a new one has only the files.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { watchedFs } from '../../../../test/faults.ts';
import { filesIn, put } from '../../../../test/files.ts';
import { openVault } from '../../../../test/vault.ts';
import type { World } from '../../../../test/world.ts';
import type { VaultShareRecord } from '../../shares/records.ts';

/**
 * A data key must decode to exactly 32 bytes, or the save is refused.
 */
const DEK = Buffer.alloc(32, 7).toString('base64');

function start(world?: World) {
  const { files, secrets, world: opened } = openVault(testContext({ world }));
  return { world: opened, secrets, ...files };
}

const folderOf = ({ root }: World) => join(root, '.zuv');
const shareFilesIn = (world: World) => filesIn(folderOf(world));

test('any text is the id of a share, and no data key lies in the clear', () => {
  const { world, saveVaultShares } = start();
  // Ids that a plain object could take for its own members, and one that it would sort as a
  // number, must all survive the way through JSON.
  const shares = new Map(['__proto__', 'constructor', 'b', '7'].map((id) => [id, { shareId: id, dek: DEK }]));
  saveVaultShares(shares);
  expect(start(world).vaultShares()).toEqual(shares);
  // The two files are the document and its ".bak" copy.
  expect(Object.keys(shareFilesIn(world))).toHaveLength(2);
  expect(Object.values(shareFilesIn(world)).join()).not.toContain(DEK);
});

test.each([
  ['the bare map', { s1: { dek: DEK } }],
  ['an envelope in the clear', { _zuvVaultSharesGen: 4, value: { s1: { dek: DEK } } }],
])('%s, as older versions wrote it, is read, and sealed by the next save', (_, old) => {
  const { world, vaultShares, saveVaultShares } = start();
  put(folderOf(world), { 'vault-shares.json': JSON.stringify(old) });
  expect(vaultShares()).toEqual(new Map([['s1', { dek: DEK }]]));
  // Nothing has changed, and such a save normally writes nothing. It writes here because content
  // that is not encrypted counts as old.
  saveVaultShares(vaultShares());
  for (const copy of Object.values(shareFilesIn(world))) expect(copy).toMatch(/^ZUVENC1/);
  expect(start(world).vaultShares().size).toBe(1);
});

// "AAAA" is proper base64 but gives 3 bytes instead of 32. The key with a line break would still
// decode to 32 bytes, since Buffer skips the break, so only the pattern refuses it.
test.each<[string, string, VaultShareRecord]>([
  ['registro compartido inválido', '', {}],
  ['registro compartido inválido', 's1', JSON.parse('[]')],
  ['DEK compartida inválida', 's1', { dek: 'AAAA' }],
  ['DEK compartida inválida', 's1', { dek: `${DEK}\n` }],
])('a map that could not be read again is refused: %s', (error, key, record) => {
  const { world, saveVaultShares } = start();
  expect(() => saveVaultShares(new Map([[key, record]]))).toThrow(error);
  // The check comes before the file is opened, so a refused map leaves no trace on disk.
  expect(shareFilesIn(world)).toEqual({});
});

test.each([0, 20, 40])('files that are cut after %i bytes are neither empty nor written over', (length) => {
  const { world, secrets, saveVaultShares, vaultIgnore } = start();
  saveVaultShares(new Map([['s1', {}]]));
  // The id has 43 characters and its JSON list 47, so even the cut at 40 bytes takes something
  // away. With a shorter id, truncateSync could lengthen the file instead.
  vaultIgnore('a share that ended long ago, with a long id');
  const { shares, ignoredShares } = secrets.files();
  for (const file of [shares, `${shares}.bak`, ignoredShares]) fs.truncateSync(file, length);
  const before = shareFilesIn(world);
  // A new instance has no remembered state that could stand in for the damaged files.
  const again = start(world);
  for (const step of [again.vaultShares, () => again.saveVaultShares(new Map())]) {
    expect(step).toThrow('El estado de la bóveda compartida está dañado o no se puede leer; se mantiene intacto.');
  }
  for (const step of [again.vaultIgnored, () => again.vaultIgnore('more')]) {
    expect(step).toThrow('El índice de credenciales ignoradas está dañado; se mantiene intacto.');
  }
  expect(shareFilesIn(world)).toEqual(before);
});

test('an older state that a sync client brings takes back nothing that was accepted, deleted or left', () => {
  const { world, vaultShares, saveVaultShares, vaultIgnored, vaultIgnore } = start();
  const save = (shares: Record<string, VaultShareRecord>) => saveVaultShares(new Map(Object.entries(shares)));
  // The later save drops "ended" and turns "pending:made" into "made"; the copy taken in between
  // still has the old forms.
  save({ kept: { rev: 3, maxRev: 3 }, ended: { rev: 1 }, 'pending:made': { preparing: true } });
  vaultIgnore('old');
  const lastMonth = join(world.folder, 'last month');
  fs.cpSync(folderOf(world), lastMonth, { recursive: true });
  const kept = { rev: 9, maxRev: 9, deadAt: { a: 5 }, leaving: true };
  save({ kept, made: { rev: 2 } });
  vaultIgnore('ended');

  fs.cpSync(lastMonth, folderOf(world), { recursive: true });
  // The instance joins the old file with what it remembers. "kept" has the higher rev and wins
  // with its marks, "made" returns and removes its pending record, and "ended" comes back from the
  // file for the next pass to settle.
  expect(Object.fromEntries(vaultShares())).toEqual({ kept, ended: { rev: 1 }, made: { rev: 2 } });
  expect(vaultIgnored()).toEqual(['old', 'ended']);
  saveVaultShares(vaultShares());
  // "old" is already in the file, but "ended" is only remembered. The remembered list is longer, 2
  // ids against 1, so this call writes both, and the restarted instance finds them.
  vaultIgnore('old');
  const restarted = start(world);
  expect([restarted.vaultShares(), restarted.vaultIgnored()]).toEqual([vaultShares(), ['old', 'ended']]);
});

test('a quiet pass writes nothing, and nothing is touched while the data root is away', () => {
  const touched: string[] = [];
  let there = true;
  // While the root is there only writes count; once it is away, any reported access to the disk
  // does.
  const disk = watchedFs(({ name, path }) => {
    if (!there || name === 'writeFile') touched.push(path);
  });
  const context = testContext({ services: { fs: disk } });
  const { files } = openVault(context, { rootIsThere: () => there });
  files.saveVaultShares(new Map([['s1', { maxRev: 1 }]]));
  files.vaultIgnore('s2');
  // Forgets the writes of the setup, so that only the repeated save and the repeated ignore are
  // judged.
  touched.length = 0;
  files.saveVaultShares(files.vaultShares());
  files.vaultIgnore('s2');
  there = false;
  for (const step of [files.vaultShares, () => files.saveVaultShares(new Map()), () => files.vaultIgnore('s3')]) {
    expect(step).toThrow('La carpeta de datos no está disponible');
  }
  expect(touched).toEqual([]);
});

test('two computers that write the same files lose nothing of each other, and come to rest', () => {
  const first = start();
  const folder = folderOf(first.world);
  const computers = [first, start(first.world)];
  // The text gives this computer's letter and then the other's. Both write the record "both" at
  // rev 1 but with entries in opposite order, different maxRev and different deadAt, so neither is
  // the newer and a join must keep parts of each.
  const write = ([mine, theirs]: string, { saveVaultShares, vaultIgnore }: typeof first) => {
    const lastIds = [mine, theirs].map((id = '') => ({ id, project: 'acme', name: id }));
    const record: VaultShareRecord = { rev: 1, maxRev: mine === 'a' ? 5 : 4, lastIds, deadAt: { [`${mine}`]: 1 } };
    saveVaultShares(new Map([['both', record]]).set(`of ${mine}`, {}));
    vaultIgnore(`by ${mine}`);
  };
  write('ab', first);
  const offline = join(first.world.folder, 'offline');
  // The first computer's files are set aside so that the second writes into an empty folder, as if
  // the two had been apart.
  fs.renameSync(folder, offline);
  fs.mkdirSync(folder);
  write('ba', computers[1] ?? first);
  // A sync client keeps the files of one of the two.
  fs.cpSync(offline, folder, { recursive: true });

  // Lets each computer read and save in turn, as a pass would, and returns the bytes of the file.
  const look = () => {
    for (const { vaultShares, saveVaultShares } of computers) saveVaultShares(vaultShares());
    return fs.readFileSync(join(folder, 'vault-shares.json'));
  };
  look();
  const settled = look();
  // Same bytes after two more rounds: on equal revisions the order on disk is kept, so the
  // computers do not keep rewriting the file in their own order.
  expect([look(), look()]).toEqual([settled, settled]);
  for (const { vaultShares } of computers) {
    const shares = vaultShares();
    expect([...shares.keys()].sort()).toEqual(['both', 'of a', 'of b']);
    // The higher maxRev, 5 over 4, and the deletions of both have survived, though the sync client
    // kept only one computer's files.
    expect(shares.get('both')).toMatchObject({ maxRev: 5, deadAt: { a: 1, b: 1 } });
  }
});
