// The program straight from its vendor: verified before it runs, and swapped in with a way back.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { attempt, attemptAsync, messageOf } from '../../../../../base/answer.ts';
import { statusOf } from '../../../../../base/main/status.ts';
import type { GrokHome, GrokPorts, InstallResult, OnChild, OnStage, PrivateFiles } from '../parts.ts';
import { checkedRegularFile } from './checked-file.ts';
import { descriptorSha256 } from './digest.ts';
import { _leeEstable, DOWNLOAD_MAX, descargaBinario, mirrorFolder, publishedDigest, vendorFolder } from './download.ts';
import { linkBinary, moveBinary, removeBinary } from './identity.ts';
import { verifyXaiMacSignature } from './signature.ts';
import type { Trust } from './trust.ts';
import type { Validation } from './validation.ts';
import { archGrok, comparaVersiones, versionDeLinea } from './versions.ts';

/** Who waits for an installation. */
export interface Follower {
  onStage?: OnStage;
  onChild?: OnChild;
  /** One of them has stopped, and may have ended the program that was running. */
  isAborted?(): boolean;
  /** All of them have. */
  isUnwanted?(): boolean;
}

export interface Direct {
  /** The valid program as it is, else a proven one that gets this provider's stamp, else a new one. Inside the lock. */
  _aseguraDirecto(follower: Follower): Promise<InstallResult>;
  /** Installs the published program, inside the lock. `instalada` is the version to update, or empty. */
  _instalaDirecto(follower: Follower, instalada: string): Promise<InstallResult>;
}

/** Whether a file was touched meanwhile, or the computer was slow: no reason to replace a program. */
const isPassing = (failure: unknown) => /changed during|changed before|timed?\s?out/i.test(messageOf(failure));

const DOWNLOAD = /^\.grok-.+\.download$/;
const ROLLBACK = /^\.grok-rollback-/;

export function createDirect(
  services: GrokPorts['services'],
  home: GrokHome,
  files: PrivateFiles,
  trust: Trust,
  validation: Validation,
): Direct {
  const { fs, endpoints } = services;
  const { bin, binDir } = home;
  const isMac = services.platform === 'darwin';

  const leftOvers = (name: RegExp) =>
    (attempt(() => fs.readdirSync(binDir)) ?? [])
      .filter((entry) => name.test(entry))
      .map((entry) => join(binDir, entry));

  /** Removes the whole programs that a crash can leave behind. */
  function clearLeftOvers(): void {
    for (const file of [...leftOvers(DOWNLOAD), ...leftOvers(ROLLBACK)]) attempt(() => removeBinary(fs, file));
  }

  async function isInstalled(): Promise<boolean> {
    let isTrusted = await trust.installed();
    const [old] = leftOvers(ROLLBACK);
    if (!isTrusted && old) {
      // After a crash in the middle of a swap, the old program still has its stamp.
      attempt(() => moveBinary(fs, old, bin));
      isTrusted = await trust.installed();
    }
    if (isTrusted) clearLeftOvers();
    return isTrusted;
  }

  async function unlessBroken(work: () => Promise<InstallResult>): Promise<InstallResult | undefined> {
    try {
      return await work();
    } catch (failure) {
      if (isPassing(failure)) throw failure;
      return undefined;
    }
  }

  async function present({ onChild }: Follower): Promise<InstallResult | undefined> {
    if (await isInstalled()) {
      const own = await unlessBroken(async () => {
        const { version } = await validation._validateInstalled(onChild);
        return { installed: true, bin, version };
      });
      if (own) return own;
    }
    if (!isMac || !(await trust._candidatoFirmado())) return undefined;
    return unlessBroken(async () => {
      const { version, validated } = await validation._validateInstalled(onChild);
      await trust._recordBinaryStamp(validated);
      return { installed: true, bin, version, adopted: true };
    });
  }

  /** The stable version, and where to get it. Only a first installation may come from the mirror. */
  async function findStable(instalada: string): Promise<{ folder: string; version: string }> {
    const [vendor, mirror] = [vendorFolder(endpoints), mirrorFolder(endpoints)];
    try {
      return { folder: vendor, version: await _leeEstable(services, vendor) };
    } catch (failure) {
      const version = instalada ? undefined : await attemptAsync(() => _leeEstable(services, mirror));
      if (!version) throw failure;
      return { folder: mirror, version };
    }
  }

  async function contentOf(file: string): Promise<string> {
    const { fd, opened } = checkedRegularFile(fs, file, DOWNLOAD_MAX, { executable: true });
    try {
      return await descriptorSha256(fs, fd, opened);
    } finally {
      fs.closeSync(fd);
    }
  }

  /** Answers the digest of what may run, and throws for what may not. */
  async function verify(file: string, published: string | undefined): Promise<string> {
    fs.chmodSync(file, 0o700);
    const digest = await contentOf(file);
    if (published && published !== digest)
      throw new Error('The downloaded Grok binary differs from its published digest');
    if (!isMac) return digest;
    if (!(await verifyXaiMacSignature(services, file)))
      throw new Error('The downloaded Grok binary is not signed by X.AI');
    if ((await contentOf(file)) !== digest)
      throw new Error('The downloaded Grok binary changed during signature verification');
    return digest;
  }

  /** Keeps the old program under another name. False when there is nothing to go back to. */
  function keepWayBack(rollback: string): boolean {
    const old = statusOf(fs, bin);
    if (old?.isSymbolicLink()) fs.symlinkSync(fs.readlinkSync(bin), rollback);
    else if (old) linkBinary(fs, bin, rollback);
    return old !== undefined;
  }

  function goBack(rollback: string | undefined): void {
    validation.forget();
    const isBack = attempt(() => {
      if (rollback) moveBinary(fs, rollback, bin);
      return rollback !== undefined;
    });
    if (!isBack) trust.removeWithStamp();
  }

  async function _instalaDirecto(follower: Follower, instalada: string): Promise<InstallResult> {
    const { onStage, onChild, isAborted = () => false, isUnwanted = isAborted } = follower;
    const { folder, version: stable } = await findStable(instalada);
    if (instalada && comparaVersiones(stable, instalada) <= 0)
      return { installed: true, bin, version: instalada, changed: false };
    const arch = archGrok();
    if (!arch) throw new Error('Unsupported architecture for Grok');
    onStage?.(`Downloading the ${isMac ? 'signed' : 'official'} Grok Build ${stable}…`);

    files._privateDir(binDir);
    clearLeftOvers();
    const id = randomUUID();
    const download = join(binDir, `.grok-${id}.download`);
    const rollback = join(binDir, `.grok-rollback-${id}`);
    const url = `${folder}/grok-${stable}-${isMac ? 'macos' : 'linux'}-${arch}`;
    let digest: string;
    let hasWayBack: boolean;
    try {
      const published = await publishedDigest(services, url);
      await descargaBinario(services, url, download, DOWNLOAD_MAX, isUnwanted);
      digest = await verify(download, published);
      hasWayBack = keepWayBack(rollback);
      moveBinary(fs, download, bin);
    } catch (failure) {
      for (const file of [download, rollback]) attempt(() => removeBinary(fs, file));
      if (isUnwanted()) return { aborted: true };
      throw failure;
    }

    try {
      validation.forget();
      const { version, validated } = await validation._validateInstalled(onChild, digest);
      if (versionDeLinea(version) !== stable)
        throw new Error('The installed Grok binary reports an unexpected version');
      await trust._recordBinaryStamp(validated);
      attempt(() => removeBinary(fs, rollback));
      return { installed: true, bin, version, changed: true, before: instalada, after: stable };
    } catch (failure) {
      goBack(hasWayBack ? rollback : undefined);
      // Whoever stopped has ended the program that was just telling its version.
      if (isAborted()) return { aborted: true };
      throw failure;
    }
  }

  return {
    _instalaDirecto,
    async _aseguraDirecto(follower) {
      const found = await present(follower);
      if (found) return found;
      return follower.isAborted?.() ? { aborted: true } : _instalaDirecto(follower, '');
    },
  };
}
