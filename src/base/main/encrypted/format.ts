// The bytes of an encrypted store: magic, IV, authentication tag, and the text under AES-256-GCM.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

const CIPHER = 'aes-256-gcm';
const ZUVENC_MAGIC = 'ZUVENC1';
const IV_AT = ZUVENC_MAGIC.length;
const TAG_AT = IV_AT + 12;
const TEXT_AT = TAG_AT + 16;

export function startsWithMagic(bytes: Buffer): boolean {
  return bytes.toString('latin1', 0, IV_AT) === ZUVENC_MAGIC;
}

export function isEncryptedStore(bytes: Buffer): boolean {
  return bytes.length >= TEXT_AT && startsWithMagic(bytes);
}

export function encrypt(key: Buffer, text: string): Buffer {
  const iv = randomBytes(TAG_AT - IV_AT);
  const cipher = createCipheriv(CIPHER, key, iv);
  const sealed = [cipher.update(text, 'utf8'), cipher.final()];
  return Buffer.concat([Buffer.from(ZUVENC_MAGIC), iv, cipher.getAuthTag(), ...sealed]);
}

/** Opens a store. Throws when a byte was changed, or the key is another. */
export function decrypt(key: Buffer, store: Buffer): string {
  const decipher = createDecipheriv(CIPHER, key, store.subarray(IV_AT, TAG_AT));
  decipher.setAuthTag(store.subarray(TAG_AT, TEXT_AT));
  return Buffer.concat([decipher.update(store.subarray(TEXT_AT)), decipher.final()]).toString('utf8');
}
