// Whether the installed program may run: where it lies, whose it is, what it holds, and what this provider's stamp says.
import type { Stats } from 'node:fs';
import { attempt, attemptAsync } from '../../../../../base/answer.ts';
import { parseJson, recordOf } from '../../../../../base/json.ts';
import { isBelow } from '../../../../../base/paths.ts';
import type { GrokHome, GrokPorts, PrivateFiles, TrustedBinary } from '../parts.ts';
import { isOwn, isWritableByOthers } from './checked-file.ts';
import { fileSha256 } from './digest.ts';
import { removeBinary, sameBinaryIdentity } from './identity.ts';
import { verifyXaiMacSignature, XAI_TEAM_ID } from './signature.ts';

export interface Trust {
  /** The program that lies there. Null for one that is not safe to read, let alone to run. */
  _candidateBin(): Omit<TrustedBinary, 'digest'> | null;
  /** The stamped program, or with `allowUnstamped` any that is safe. */
  _trustedCandidate(allowUnstamped?: boolean): Promise<TrustedBinary | null>;
  installed(): Promise<boolean>;
  /** Stamps the program, which must still be the one that was validated. */
  _recordBinaryStamp(validated: TrustedBinary): Promise<void>;
  /** Whether the program's origin is proven: by xAI's signature on macOS, elsewhere by this provider's stamp alone. */
  _candidatoFirmado(): Promise<boolean>;
  /** Never throws. */
  removeWithStamp(): void;
}

/** The fingerprint of the file and all that it holds. */
export const fingerprint = ({ stat, digest }: TrustedBinary): string =>
  [stat.dev, stat.ino, stat.size, stat.mtimeMs, digest].join(':');

/** The programs whose signature passed, for all providers. */
const _firmasVerificadas = new Set<string>();

export function createTrust(services: GrokPorts['services'], home: GrokHome, files: PrivateFiles): Trust {
  const { fs, platform } = services;
  const macSignature = platform === 'darwin' ? XAI_TEAM_ID : '';

  function findCandidate(): { stat: Stats; realPath: string } | null {
    const { userDataDir, runtimeDir, binDir, home: ownHome, grokHome, downloads, bin } = home;
    const folders = [userDataDir, runtimeDir, binDir, ownHome, grokHome, downloads];
    if (!folders.every(files._safeExistingDir)) return null;
    const realPath = fs.realpathSync(bin);
    if (fs.lstatSync(bin).isSymbolicLink() && !isBelow(realPath, fs.realpathSync(downloads))) return null;
    const stat = fs.lstatSync(realPath);
    if (!stat.isFile() || isWritableByOthers(stat) || !isOwn(stat)) return null;
    fs.accessSync(realPath, fs.constants.X_OK);
    return { stat, realPath };
  }

  const _candidateBin = () => attempt(findCandidate) ?? null;

  function isStamped({ stat, digest }: TrustedBinary): boolean {
    const stamp = recordOf(parseJson(files.readPrivateFile(home.binaryStampFile).toString()));
    const isSigned = macSignature === '' || stamp.macSignature === macSignature;
    return stamp.size === stat.size && stamp.sha256 === digest && isSigned;
  }

  async function _trustedCandidate(allowUnstamped = false): Promise<TrustedBinary | null> {
    const found = _candidateBin();
    if (!found) return null;
    const trusted = await attemptAsync(async () => {
      const candidate = { ...found, digest: await fileSha256(fs, found.realPath, found.stat) };
      return allowUnstamped || isStamped(candidate) ? candidate : null;
    });
    return trusted ?? null;
  }

  const installed = async () => (await _trustedCandidate()) !== null;

  async function _recordBinaryStamp(validated: TrustedBinary): Promise<void> {
    const candidate = await _trustedCandidate(true);
    if (!candidate) throw new Error('The installed Grok binary failed safety validation');
    const { realPath, stat, digest } = candidate;
    if (realPath !== validated.realPath || !sameBinaryIdentity(stat, validated.stat))
      throw new Error('The validated Grok binary changed before trust recording');
    if (digest !== validated.digest)
      throw new Error('The validated Grok binary content changed before trust recording');
    files._writePrivateFile(home.binaryStampFile, JSON.stringify({ size: stat.size, sha256: digest, macSignature }));
  }

  async function _firmaValida(candidate: TrustedBinary | null): Promise<boolean> {
    if (!candidate) return false;
    const { realPath } = candidate;
    const key = `${realPath}:${fingerprint(candidate)}`;
    if (!_firmasVerificadas.has(key) && (await verifyXaiMacSignature(services, realPath))) _firmasVerificadas.add(key);
    return _firmasVerificadas.has(key);
  }

  return {
    _candidateBin,
    _trustedCandidate,
    installed,
    _recordBinaryStamp,
    _candidatoFirmado: async () => (macSignature ? _firmaValida(await _trustedCandidate(true)) : installed()),
    removeWithStamp() {
      attempt(() => removeBinary(fs, home.bin));
      attempt(() => fs.rmSync(home.binaryStampFile, { force: true }));
    },
  };
}
