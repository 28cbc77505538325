/*
 * Holds the sealed, wrapped and signed forms of a share to a fixed example, so that a change which
 * existing data would not survive is noticed. KEYS, WRAP, BLOB and SIGNATURE belong together: WRAP
 * holds DEK, DEK opens BLOB as version 1, revision 2 of share s1, and SIGNATURE covers just that.
 * Replacing one of them alone breaks the first test. The other tests alter one input at a time, or
 * seal and sign anew with the same keys.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { expect, test } from 'vitest';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { VaultKeyWrap } from '../../shares/records.ts';
import {
  openPayload,
  sealPayload,
  signVault,
  unwrapDek,
  vaultBoundWraps,
  vaultCanonicalKeyId,
  verifyVault,
  vItemId,
  wrapDek,
} from './envelope.ts';
import { privateKeyFrom } from './key-text.ts';

const SIG_EC_PUB =
  'MFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAEK+u4PpsNZuX8CKFQPv23egCveJvPnznGWF6B3VB3r/uUPgmV3EGzEnF/2B+bd+5ZEwTJyoRMCmBq1LFiA5hodg==';

/** An installation's keys, and a share's second revision as the service has kept it ever since. */
const KEYS = {
  keyId: '8d34103f2fdb84371589386fe745bbe9',
  encPriv: 'MC4CAQAwBQYDK2VuBCIEIIhYJZTjSY7It6XvW1mQsP5Ygtpbzagufr3YceEpHNND',
  encPub: 'MCowBQYDK2VuAyEACOiY2pO5KEEhR6rCyeRlVuG93w5Tz2ZyUWjLpapVHHs=',
  sigPriv: 'MC4CAQAwBQYDK2VwBCIEINlSJKD0rgw4IQOPlHMq7LpYpp6bW8EN+sY0kcp2dMSQ',
  sigPub: 'MCowBQYDK2VwAyEADD+nC1wKVRwjZlyPnFmC03HSslworc7Psv3G1kZGVyg=',
  sigEcPriv:
    'MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgwtP5frZ/T231OamYx34XWHYlZ1qFqLuPk/Ur9Rtz6JOhRANCAAQr67g+mw1m5fwIoVA+/bd6AK94m8+fOcZYXoHdUHev+5Q+CZXcQbMScX/YH5t37lkTBMnKhEwKYGrUsWIDmGh2',
  sigEcPub: SIG_EC_PUB,
};
const WRAP = {
  keyId: KEYS.keyId,
  eph: 'MCowBQYDK2VuAyEAX/m9CPjXsGxtGuzFB83/BZyEtOoXar3linxltWyttlc=',
  iv: 'hSU/Fj2Bzv4OYiCj',
  ct: 'GtWFYKP1X7Gjv+YU/DYvfMcTBv0HhLcSKX4jx3sCB3I=',
  tag: '4ntA1UAeL5qzUQYjtvU2/A==',
};
/**
 * Base64 of three parts without separators: 12 bytes of iv, 16 of tag, and the sealed text as the
 * rest.
 */
const BLOB =
  'EGMBVWUFXZ+opHGkgx8Sd2x4u9WSQ4taU7CgaOi/VWULLaXNuzB/5j4OZUPA1lnQ3EtgMZwvlivQ7xt8WIWrrQKSBtlGiaWXIHjLvYEV4Hh3wPXm7DKBzZJnapSqGJ6JIv5j';
const SIGNATURE = 'MEUCIB2+qd7/qDM+9Ex+FHyX/ZHTEWEZ0A4ltTDWDn9OnXZcAiEA4Aa4HSL2dYQoteUlwWPGl4UC71du92AVlaMWeoMmQeo=';

/**
 * The 32 characters are taken as 32 bytes, the length that unwrapDek insists on. Read as hex they
 * would give only 16.
 */
const DEK = Buffer.from('0123456789abcdef0123456789abcdef');
const PAYLOAD = { shareId: 's1', scope: { kind: 'project' as const, project: 'casa' }, items: [] };

// Wrapping and sealing draw random values, so these constants cannot be compared with fresh
// output. Only opening them shows that the form is still the same.
test('what was wrapped, sealed and signed long ago still opens', () => {
  expect(vaultCanonicalKeyId(KEYS.encPub, KEYS.sigEcPub)).toBe(KEYS.keyId);
  expect(unwrapDek([WRAP], KEYS)).toEqual(DEK);
  expect(openPayload(DEK, BLOB, 's1', 1, 2)).toEqual(PAYLOAD);
  expect(verifyVault(SIGNATURE, [KEYS.sigEcPub], 's1', 1, 2, BLOB)).toBe(true);
  expect(vItemId('acme', 'db')).toBe(sha256Hex('acme db').slice(0, 16));
});

// Share, version and revision are bound to the sealed text as "s1|1|2", so a change in any of them
// fails the authentication. The cut blob has 36 characters, which are 27 bytes: after the iv only
// 15 are left for a tag of 16.
test.each<[string, Buffer, string, string, number, number]>([
  ['another share', DEK, BLOB, 's2', 1, 2],
  ['another version', DEK, BLOB, 's1', 2, 2],
  ['another revision', DEK, BLOB, 's1', 1, 3],
  ['another data key', Buffer.alloc(32), BLOB, 's1', 1, 2],
  ['a blob that is cut', DEK, BLOB.slice(0, 36), 's1', 1, 2],
  ['nothing', DEK, '', 's1', 1, 2],
])('a revision does not open as that of %s', (_, dek, blob, ...place) => {
  expect(openPayload(dek, blob, ...place)).toBeNull();
});

test('a revision counts when any known key has signed it, and only as it was signed', () => {
  const message = `s1|1|2|${sha256Hex(BLOB)}`;
  // An Ed25519 key signs the message itself, hence no digest here, whereas signVault uses SHA-256
  // with the other key. verifyVault chooses by the type of the public key.
  const older = sign(null, Buffer.from(message), privateKeyFrom(KEYS.sigPriv)).toString('base64');
  // The first three cannot confirm a signature, as encPub serves key agreement only. They stand in
  // front, so a key that fails must not stop the search.
  const known = ['', 'no key', KEYS.encPub, KEYS.sigPub, KEYS.sigEcPub];
  for (const signature of [older, signVault(KEYS, 's1', 1, 2, BLOB)]) {
    expect(verifyVault(signature, known, 's1', 1, 2, BLOB)).toBe(true);
    expect(verifyVault(signature, known.slice(0, 3), 's1', 1, 2, BLOB)).toBe(false);
    expect(verifyVault(signature, known, 's1', 1, 3, BLOB)).toBe(false);
    // The added space would not change the decoded bytes, but the signature covers a hash of the
    // blob's text.
    expect(verifyVault(signature, known, 's1', 1, 2, `${BLOB} `)).toBe(false);
  }
  expect(signVault({ ...KEYS, sigEcPriv: '' }, 's1', 1, 2, BLOB)).toBe('');
});

test('the data key comes from the first wrap that opens, whatever else stands in the list', () => {
  const other = generateKeyPairSync('x25519').publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
  // Each one fails in its own way: a foreign key id, the own id on a wrap made for another key, a
  // data key of 16 bytes instead of 32, a shortened tag, and blank fields.
  const useless: VaultKeyWrap[] = [
    wrapDek(DEK, other, 'other'),
    wrapDek(DEK, other, KEYS.keyId),
    wrapDek(Buffer.alloc(16), KEYS.encPub, KEYS.keyId),
    { ...WRAP, tag: WRAP.tag.slice(0, 8) },
    { keyId: KEYS.keyId, eph: '', iv: '', ct: '', tag: '' },
  ];
  expect(unwrapDek([...useless, WRAP], KEYS)).toEqual(DEK);
  expect(unwrapDek(useless, KEYS)).toBeNull();
  expect(() => wrapDek(DEK, 'no key', 'other')).toThrow();
});

test('a list of wraps keeps one for each key, the newest 31 of others, and the own one last', () => {
  const wrap = (keyId: string, ct = '') => ({ keyId, eph: '', iv: '', ct, tag: '' });
  const others = Array.from({ length: 40 }, (_, at) => wrap(`k${at}`));
  // The first wrap of a key id wins, so the second "own" and the late "k39" are dropped, as is the
  // one without an id. Of the 40 others the last 31 stay, k9 to k39, and the own one makes 32.
  const bound = vaultBoundWraps([wrap('own', 'first'), wrap(''), ...others, wrap('own'), wrap('k39', 'late')], 'own');
  expect(bound).toEqual([...others.slice(9), wrap('own', 'first')]);
  expect(() => vaultBoundWraps(others, 'own')).toThrow('owner_wrap_failed');
});

// Each sealing draws a new iv. GCM depends on that: the same key and iv used for two texts would
// give away how they differ.
test('the same payload is never sealed twice alike', () => {
  expect(sealPayload(DEK, PAYLOAD, 's1', 1, 2)).not.toBe(sealPayload(DEK, PAYLOAD, 's1', 1, 2));
});
