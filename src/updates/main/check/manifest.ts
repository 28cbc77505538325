// Who publishes an update signs its version, its address and the digest of its archive, so the road need not be safe.
import { createPublicKey, verify } from 'node:crypto';
import { attempt } from '../../../base/answer.ts';
import { isRecord } from '../../../base/json.ts';
import type { UpdateSource } from '../../../base/main/services.ts';

export interface UpdateManifest {
  version: string;
  url: string;
  /** The digest of the archive, in base64. */
  sha512: string;
  sig: string;
}

const PORT = 8080;

export const ZUV_UPDATE_URL = ({ host }: UpdateSource) => `http://${host}:${PORT}/zuv-update-v2.json`;

/**
 * Whether the address is that of an archive on the publisher's own host, and holds nothing that could end a word or a
 * quotation.
 */
function isArchiveAddress({ host }: UpdateSource, url: string): boolean {
  const origin = [`http://${host}:${PORT}/`, `https://${host}:${PORT}/`].find((start) => url.startsWith(start));
  return origin !== undefined && /^[^\s"']+\.zip$/.test(url.slice(origin.length));
}

const signedText = ({ version, url, sha512 }: UpdateManifest) => `${version}\n${url}\n${sha512}`;

export function verifyUpdateManifest(source: UpdateSource, manifest: unknown): manifest is UpdateManifest {
  if (!isRecord(manifest)) return false;
  const { version, url, sha512, sig } = manifest;
  if (typeof version !== 'string' || typeof url !== 'string') return false;
  if (typeof sha512 !== 'string' || typeof sig !== 'string') return false;
  if (!/^\d+\.\d+\.\d+$/.test(version) || !isArchiveAddress(source, url)) return false;
  const signed = Buffer.from(signedText({ version, url, sha512, sig }));
  const isGenuine = () => verify('sha256', signed, createPublicKey(source.key), Buffer.from(sig, 'base64url'));
  return attempt(isGenuine) === true;
}
