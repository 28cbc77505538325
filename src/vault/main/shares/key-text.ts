// Keys as files and requests have them: the base64 text of their DER form.
import { createPrivateKey, createPublicKey, type KeyObject, type KeyPairKeyObjectResult } from 'node:crypto';

/** Reads a private key. Throws for a text that is none. */
export const privateKeyFrom = (text: string): KeyObject =>
  createPrivateKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'pkcs8' });

export const publicKeyFrom = (text: string): KeyObject =>
  createPublicKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'spki' });

export const publicText = (key: KeyObject): string => key.export({ format: 'der', type: 'spki' }).toString('base64');

export const pairTexts = ({ privateKey, publicKey }: KeyPairKeyObjectResult): [string, string] => [
  privateKey.export({ format: 'der', type: 'pkcs8' }).toString('base64'),
  publicText(publicKey),
];
