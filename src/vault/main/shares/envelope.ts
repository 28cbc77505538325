// What the service for sharing keeps of a share: a sealed payload, its signature, and the data key wrapped for each
// installation. Other installations, also older ones, open the same forms.
import {
  createCipheriv,
  createDecipheriv,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
  randomBytes,
  sign,
  verify,
} from 'node:crypto';
import { attempt } from '../../../base/answer.ts';
import { recordOf } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { VaultShareScope } from '../../channels.ts';
import { SHARE_LABELS } from '../../shares/labels.ts';
import type { PublishedVaultKey, VaultKeyWrap, VaultSharePayload } from '../../shares/records.ts';
import { privateKeyFrom, publicKeyFrom, publicText } from './key-text.ts';
import type { VaultKeySet } from './keys.ts';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
/** The most wraps of a share. The service drops the first ones of a longer list. */
export const MAX_WRAPS = 32;

const bytesOf = (text: string) => Buffer.from(text, 'base64');
const textOf = (bytes: Buffer) => bytes.toString('base64');

interface Sealed {
  iv: Buffer;
  tag: Buffer;
  ct: Buffer;
}

function seal(key: Buffer, content: Buffer, bound = ''): Sealed {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv(CIPHER, key, iv).setAAD(Buffer.from(bound));
  return { iv, ct: Buffer.concat([cipher.update(content), cipher.final()]), tag: cipher.getAuthTag() };
}

/** Opens what was sealed. Throws unless that was done with this key and bound to the same text. */
function open(key: Buffer, { iv, tag, ct }: Sealed, bound = ''): Buffer {
  const decipher = createDecipheriv(CIPHER, key, iv, { authTagLength: TAG_BYTES }).setAAD(Buffer.from(bound));
  decipher.setAuthTag(tag);
  return Buffer.concat([decipher.update(ct), decipher.final()]);
}

const wrappingKey = (privateKey: KeyObject, publicKey: KeyObject, keyId: string) =>
  Buffer.from(hkdfSync('sha256', diffieHellman({ privateKey, publicKey }), keyId, SHARE_LABELS.wrap, KEY_BYTES));

/** Wraps a data key for one installation. Throws for a public key that is none. */
export function wrapDek(dek: Buffer, enc: string, keyId: string): VaultKeyWrap {
  const { privateKey, publicKey } = generateKeyPairSync('x25519');
  const { iv, ct, tag } = seal(wrappingKey(privateKey, publicKeyFrom(enc), keyId), dek);
  return { keyId, eph: publicText(publicKey), iv: textOf(iv), ct: textOf(ct), tag: textOf(tag) };
}

/** Finds the data key. Null when no wrap opens: then the share is not addressed to this installation. */
export function unwrapDek(wraps: readonly VaultKeyWrap[], keys: VaultKeySet): Buffer | null {
  const own = [keys.keyId, ...(keys.legacyKeyIds ?? [])];
  for (const { keyId, eph, iv, ct, tag } of wraps) {
    if (!own.includes(keyId)) continue;
    const dek = attempt(() =>
      open(wrappingKey(privateKeyFrom(keys.encPriv), publicKeyFrom(eph), keyId), {
        iv: bytesOf(iv),
        ct: bytesOf(ct),
        tag: bytesOf(tag),
      }),
    );
    if (dek?.length === KEY_BYTES) return dek;
  }
  return null;
}

/** Keeps one wrap for each installation, this one's last. Throws without it: nobody here could open the share again. */
export function vaultBoundWraps(wraps: readonly VaultKeyWrap[], ownKeyId: string): VaultKeyWrap[] {
  const byKey = new Map<string, VaultKeyWrap>();
  for (const wrap of wraps) if (wrap.keyId && !byKey.has(wrap.keyId)) byKey.set(wrap.keyId, wrap);
  const own = byKey.get(ownKeyId);
  if (!own) throw new Error('owner_wrap_failed');
  byKey.delete(ownKeyId);
  return [...[...byKey.values()].slice(1 - MAX_WRAPS), own];
}

const boundTo = (shareId: string, ver: number, rev: number) => `${shareId}|${ver}|${rev}`;

export function sealPayload(
  dek: Buffer,
  payload: VaultSharePayload,
  shareId: string,
  ver: number,
  rev: number,
): string {
  const { iv, tag, ct } = seal(dek, Buffer.from(JSON.stringify(payload)), boundTo(shareId, ver, rev));
  return textOf(Buffer.concat([iv, tag, ct]));
}

/** Opens a payload. Null unless it was sealed for this share and revision. Another person wrote it, unchecked. */
export function openPayload(dek: Buffer, blob: string, shareId: string, ver: number, rev: number): unknown {
  const bytes = bytesOf(blob);
  const [tagAt, textAt] = [IV_BYTES, IV_BYTES + TAG_BYTES];
  const sealed = { iv: bytes.subarray(0, tagAt), tag: bytes.subarray(tagAt, textAt), ct: bytes.subarray(textAt) };
  return attempt(() => JSON.parse(open(dek, sealed, boundTo(shareId, ver, rev)).toString('utf8'))) ?? null;
}

const vaultSigMsg = (shareId: string, ver: number, rev: number, blob: string) =>
  Buffer.from(`${boundTo(shareId, ver, rev)}|${sha256Hex(blob)}`);

/** Signs a revision; empty when that fails. */
export function signVault(keys: VaultKeySet, shareId: string, ver: number, rev: number, blob: string): string {
  const make = () => textOf(sign('sha256', vaultSigMsg(shareId, ver, rev, blob), privateKeyFrom(keys.sigEcPriv)));
  return attempt(make) ?? '';
}

/** Whether any of the keys made the signature. */
export function verifyVault(
  signature: string,
  publicKeys: readonly string[],
  shareId: string,
  ver: number,
  rev: number,
  blob: string,
): boolean {
  const message = vaultSigMsg(shareId, ver, rev, blob);
  const isBy = (key: KeyObject) =>
    verify(key.asymmetricKeyType === 'ed25519' ? null : 'sha256', message, key, bytesOf(signature));
  return publicKeys.some((key) => attempt(() => isBy(publicKeyFrom(key))) === true);
}

export const vaultSigPubs = ({ sigPubs = [], sigPub = '' }: PublishedVaultKey): string[] => [
  ...new Set([...sigPubs, sigPub].filter(Boolean)),
];

/** The id of an entry, the same in every installation. */
export const vItemId = (project: string, name: string): string => sha256Hex(`${project} ${name}`).slice(0, 16);

export function vaultScopeOk(scope: unknown): scope is VaultShareScope {
  const { kind, project, name } = recordOf(scope);
  if (typeof project !== 'string' || !project) return false;
  return kind === 'project' || (kind === 'entry' && typeof name === 'string' && name !== '');
}

/** The id by which other installations address the one with these public keys. */
export const vaultCanonicalKeyId = (encPub: string, sigEcPub: string): string =>
  sha256Hex(Buffer.concat([bytesOf(encPub), Buffer.alloc(1), bytesOf(sigEcPub)])).slice(0, 32);
