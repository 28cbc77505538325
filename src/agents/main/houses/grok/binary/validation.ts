// The last proof of an installed program: it runs and tells its version. Asked once for the same untouched file.
import { waits } from '../../../../waits.ts';
import type { GrokExec, GrokHome, OnChild, TrustedBinary } from '../parts.ts';
import { isGrokVersionLine } from '../wording.ts';
import { sameBinaryIdentity } from './identity.ts';
import type { Launches } from './launch.ts';
import { fingerprint, type Trust } from './trust.ts';

export interface Validated {
  /** The program's own line. */
  version: string;
  validated: TrustedBinary;
}

export interface Validation {
  /** Has the program tell its version. With a digest, nothing runs that differs from it. */
  _validateInstalled(onChild?: OnChild, expectedDigest?: string): Promise<Validated>;
  /** Forgets the proof, after every step that may have changed the program. */
  forget(): void;
}

export function createValidation(
  { bin }: GrokHome,
  exec: GrokExec,
  trust: Pick<Trust, '_trustedCandidate'>,
  launches: Pick<Launches, '_trustedLaunchFrom'>,
): Validation {
  let _validatedBinStamp = '';
  let _validatedVersion = '';

  async function _validateInstalled(onChild?: OnChild, expectedDigest?: string): Promise<Validated> {
    const candidate = await trust._trustedCandidate(true);
    if (!candidate) throw new Error('The installed Grok binary failed safety validation');
    if (expectedDigest !== undefined && candidate.digest !== expectedDigest)
      throw new Error('The installed Grok binary changed after signature verification');
    if (fingerprint(candidate) === _validatedBinStamp) return { version: _validatedVersion, validated: candidate };

    const trustedLaunch = await launches._trustedLaunchFrom(candidate);
    if (!trustedLaunch) throw new Error('The installed Grok binary changed before validation launch');
    const { stdout, stderr } = await exec(bin, ['--version'], {
      trustedLaunch,
      timeoutMs: waits.grokVersion,
      onChild,
    });
    const version = stdout.trim() || stderr.trim();
    if (!isGrokVersionLine(version)) throw new Error('The installed Grok binary failed validation');

    const validated = await trust._trustedCandidate(true);
    const isSame = validated?.digest === candidate.digest && sameBinaryIdentity(validated.stat, candidate.stat);
    if (!isSame) throw new Error('The installed Grok binary changed during validation');
    _validatedBinStamp = fingerprint(validated);
    _validatedVersion = version;
    return { version, validated };
  }

  return {
    _validateInstalled,
    forget() {
      _validatedBinStamp = '';
      _validatedVersion = '';
    },
  };
}
