// Credential files, which may lie nowhere but in the folder of the leases.
import { dirname, resolve } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { flushFolder } from '../../../base/main/flush.ts';
import { statusOf } from '../../../base/main/status.ts';
import { PRIVATE, PRIVATE_FOLDER, writeFileWhole } from '../../../base/main/write.ts';
import { isAtOrBelow, isBelow } from '../../../base/paths.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { subscriptionsFolder } from '../turn-scope.ts';
import { refuseEndedTurn } from './turns.ts';

export interface PrivateFiles {
  /** Writes a private file, flushed, whole or not at all; at most 4 MiB unless told. Throws, also in an ended turn. */
  writeSubscriptionFile(target: string, content: string | Uint8Array, cap?: number): void;
  /** Removes a file, or a link and never what it points at. Answers whether it did. */
  unlinkSubscriptionFile(target: string): boolean;
}

export function createPrivateFiles({ services, profile }: MainContext): PrivateFiles {
  const { fs } = services;
  const root = subscriptionsFolder(profile);

  function ensureRealFolder(folder: string): void {
    const status = statusOf(fs, folder);
    if (!status) fs.mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER });
    else if (!status.isDirectory()) throw new Error('unsafe_subscription_credential_directory');
  }

  function writeSubscriptionFile(target: string, content: string | Uint8Array, cap = 4 * MiB): void {
    refuseEndedTurn();
    const file = resolve(target);
    if (!isAtOrBelow(file, root)) throw new Error('unsafe_subscription_credential_path');
    const size = Buffer.byteLength(content);
    if (size === 0 || size > cap) throw new Error('invalid_subscription_credential');
    ensureRealFolder(dirname(file));
    writeFileWhole(fs, file, content, PRIVATE);
  }

  function unlink(file: string): boolean {
    refuseEndedTurn();
    if (!isBelow(file, root)) return false;
    const status = fs.lstatSync(file);
    if (!status.isFile() && !status.isSymbolicLink()) return false;
    fs.unlinkSync(file);
    return flushFolder(services, dirname(file));
  }

  return { writeSubscriptionFile, unlinkSubscriptionFile: (target) => attempt(() => unlink(resolve(target))) ?? false };
}
