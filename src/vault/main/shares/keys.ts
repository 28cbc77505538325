// The keys by which other installations share with this one. They are made once: with new ones, nothing that was
// received so far could be opened again.
import { createPublicKey, generateKeyPairSync, sign } from 'node:crypto';
import { attempt } from '../../../base/answer.ts';
import { type Fields, parseJson, recordOf, textOf } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { readFileBufStrict } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { statusOf } from '../../../base/main/status.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import { SHARE_LABELS } from '../../shares/labels.ts';
import type { ShareAnswer, ShareService } from '../ports.ts';
import type { Secrets } from '../secrets.ts';
import { explained, type VaultStore } from '../store.ts';
import { vaultCanonicalKeyId } from './envelope.ts';
import { pairTexts, privateKeyFrom, publicText } from './key-text.ts';
import type { ShareFiles } from './state.ts';

const CAP = MiB;
const LOST =
  'Faltan las claves originales de la boveda; no se generan otras. Restaura vault-keys.json para recuperar el acceso compartido.';
const unread = (why: string) => `No pude leer las claves de la boveda; no se rotan: ${why}`;
const damaged = (why: string) => `Las claves de la boveda estan dañadas; no se rotan: ${why}`;
const unsaved = (why: string) => `No pude guardar las claves de la boveda: ${why}`;

/** Each key is the base64 text of its DER form. */
export interface VaultKeySet {
  /** The id by which other installations address this one. */
  keyId: string;
  /** X25519: data keys are wrapped for it. */
  encPriv: string;
  encPub: string;
  /** Ed25519, of older versions. Never published, but what it signed still counts. */
  sigPriv: string;
  sigPub: string;
  /** ECDSA P-256: signs revisions and proofs. */
  sigEcPriv: string;
  sigEcPub: string;
  /** Former ids. What was wrapped for them still opens. */
  legacyKeyIds?: string[];
}

export interface ShareKeys {
  /** The keys, made the first time. Throws while they are lost, damaged or unreadable, and leaves them as they are. */
  vaultKeys(): VaultKeySet;
  /** Publishes the keys. Rejects when there are none. */
  vaultKeyPublish(): Promise<ShareAnswer>;
  /** Proves to the relay of the phones which installation this is. Both texts are empty when there are no keys. */
  deviceProof(purpose: 'poll' | 'ack', subject: string): { deviceId: string; deviceSig: string };
}

interface ShareKeysPorts {
  secrets: Pick<Secrets, 'files' | 'requireRoot'>;
  vault: Pick<VaultStore, 'vaultMarkerSeen' | 'vaultMarkerSet'>;
  files: Pick<ShareFiles, 'vaultShares'>;
  service: Pick<ShareService, 'shareCall'>;
}

const NEEDED = ['keyId', 'encPriv', 'encPub', 'sigPriv', 'sigPub'] as const;

function newSigningPair() {
  const [sigEcPriv, sigEcPub] = pairTexts(generateKeyPairSync('ec', { namedCurve: 'prime256v1' }));
  return { sigEcPriv, sigEcPub };
}

function newKeys(): VaultKeySet {
  const [encPriv, encPub] = pairTexts(generateKeyPairSync('x25519'));
  const [sigPriv, sigPub] = pairTexts(generateKeyPairSync('ed25519'));
  const signing = newSigningPair();
  return { keyId: vaultCanonicalKeyId(encPub, signing.sigEcPub), encPriv, encPub, sigPriv, sigPub, ...signing };
}

const belongTogether = (privateKey: string, publicKey: string) =>
  publicText(createPublicKey(privateKeyFrom(privateKey))) === publicKey;

/** Adds what older versions' keys lack: a signing pair, and their id of today. Throws for keys that are not whole. */
function completed(stored: VaultKeySet): VaultKeySet {
  if (!NEEDED.every((field) => textOf(stored[field]))) throw new Error('campos incompletos');
  const keys = stored.sigEcPriv && stored.sigEcPub ? stored : { ...stored, ...newSigningPair() };
  const { encPriv, encPub, sigEcPriv, sigEcPub, legacyKeyIds = [] } = keys;
  if (!belongTogether(encPriv, encPub) || !belongTogether(sigEcPriv, sigEcPub)) throw new Error('claves alteradas');
  const keyId = vaultCanonicalKeyId(encPub, sigEcPub);
  if (keyId === keys.keyId) return keys;
  return { ...keys, keyId, legacyKeyIds: [...new Set([...legacyKeyIds, keys.keyId])] };
}

export function createShareKeys(fs: FileSystem, { secrets, vault, files, service }: ShareKeysPorts): ShareKeys {
  const write = (keys: VaultKeySet) => writeFileWhole(fs, secrets.files().shareKeys, JSON.stringify(keys), PRIVATE);

  function upgrade(text: string): VaultKeySet {
    // The parser's own message would quote the keys.
    const stored = recordOf(parseJson(text)) as Fields & VaultKeySet;
    const keys = completed(stored);
    if (keys !== stored) write(keys);
    return keys;
  }

  function create(): VaultKeySet {
    const wasShared = vault.vaultMarkerSeen('keys') || files.vaultShares().size > 0;
    if (wasShared || statusOf(fs, secrets.files().ignoredShares)) throw new Error(LOST);
    const keys = newKeys();
    explained(unsaved, () => write(keys));
    return keys;
  }

  function vaultKeys(): VaultKeySet {
    secrets.requireRoot();
    const file = secrets.files().shareKeys;
    const stored = explained(unread, () => readFileBufStrict(fs, file, CAP));
    const keys = stored ? explained(damaged, () => upgrade(stored.toString('utf8'))) : create();
    attempt(() => fs.chmodSync(file, PRIVATE));
    vault.vaultMarkerSet('keys');
    return keys;
  }

  /** Signs the parts, one behind the other. */
  const prove = ({ sigEcPriv }: VaultKeySet, ...parts: string[]) =>
    sign('sha256', Buffer.from(parts.join('|')), privateKeyFrom(sigEcPriv)).toString('base64');

  return {
    vaultKeys,
    async vaultKeyPublish() {
      const keys = vaultKeys();
      const { keyId, encPub, sigEcPub } = keys;
      const digests = [encPub, sigEcPub].map((key) => sha256Hex(Buffer.from(key, 'base64')));
      const keyProof = prove(keys, SHARE_LABELS.keyProof, keyId, ...digests);
      return service.shareCall('/share/key-put', { keyId, enc: encPub, sigPub: sigEcPub, keyProof });
    },
    deviceProof(purpose, subject) {
      const proof = attempt(() => {
        const keys = vaultKeys();
        const deviceSig = prove(keys, SHARE_LABELS.deviceProof, SHARE_LABELS[purpose], keys.keyId, subject);
        return { deviceId: keys.keyId, deviceSig };
      });
      return proof ?? { deviceId: '', deviceSig: '' };
    },
  };
}
