// The key of the web server on this computer. It is made before Chromium starts, because that then trusts no other.
import { createHash, generateKeyPairSync } from 'node:crypto';

export interface ServerKey {
  pem: string;
  /** SHA-256 of its public half, in base64. */
  digest: string;
}

export function makeServerKey(): ServerKey {
  const { privateKey, publicKey } = generateKeyPairSync('ec', {
    namedCurve: 'prime256v1',
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
    publicKeyEncoding: { type: 'spki', format: 'der' },
  });
  return { pem: privateKey, digest: createHash('sha256').update(publicKey).digest('base64') };
}
