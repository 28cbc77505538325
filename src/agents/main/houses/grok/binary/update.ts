// Brings the program to the vendor's stable version, and never leaves the user without one that works.
import { attemptAsync, messageOf } from '../../../../../base/answer.ts';
import type { GrokUpdateResult } from '../../../../records.ts';
import type { GrokPorts, InstallResult, OnStage } from '../parts.ts';
import type { Direct } from './direct.ts';
import { _leeEstable, vendorFolder } from './download.ts';
import type { Trust } from './trust.ts';
import type { Validation } from './validation.ts';
import { comparaVersiones, versionDeLinea } from './versions.ts';

/**
 * Reduces an install result to the update answer. An aborted install still answers ok, with an
 * empty version and nothing changed. The message is made from the whole line, while `after` keeps
 * only the number: 'grok 1.2.3 (0123456789ab)' gives '1.2.3'.
 */
function told(result: InstallResult, before: string, message: (line: string) => string): GrokUpdateResult {
  const { version, changed } = 'aborted' in result ? { version: '', changed: false } : result;
  return { ok: true, message: message(version), changed, before, after: versionDeLinea(version) };
}

/** Updates the program, inside the lock, with the folders made. */
export async function _actualizaDirecto(
  services: GrokPorts['services'],
  { _aseguraDirecto, _instalaDirecto }: Direct,
  trust: Trust,
  { _validateInstalled }: Validation,
  onStage?: OnStage,
): Promise<GrokUpdateResult> {
  // Empty stands for no signed candidate, for a program that fails its check and for a line
  // without a version. The caller treats all three as nothing usable installed.
  async function installedVersion(): Promise<string> {
    try {
      return (await trust._candidatoFirmado()) ? versionDeLinea((await _validateInstalled()).version) : '';
    } catch {
      return '';
    }
  }

  const before = await installedVersion();
  if (!before) return told(await _aseguraDirecto({ onStage }), '', (line) => line || 'Grok Build installed');

  // Built once here, since three later exits return it, one of them with another message.
  const upToDate = { ok: true, message: 'Grok Build is up to date', changed: false, before, after: before };
  let stable: string;
  try {
    stable = await _leeEstable(services, vendorFolder(services.endpoints));
  } catch {
    // Not knowing the stable version is no failure, because the installed program has just proven
    // that it runs.
    return { ...upToDate, message: 'Grok Build update skipped', skipped: true };
  }
  // Only a strictly newer stable version is installed here. Stable 1.2.10 over 1.2.9 gives 1; an
  // equal or older one goes on to the check below.
  if (comparaVersiones(stable, before) > 0)
    return told(await _instalaDirecto({ onStage }, before), before, (line) => line);
  if (await trust.installed()) return upToDate;

  if (services.platform === 'darwin') {
    // Whatever comes of the recording, the answer stays "up to date".
    await attemptAsync(async () => trust._recordBinaryStamp((await _validateInstalled()).validated));
    return upToDate;
  }
  try {
    return told(await _aseguraDirecto({ onStage }), before, (line) => `Grok Build ${versionDeLinea(line)}`);
  } catch (failure) {
    // `before` still tells what ran earlier, while the empty `after` promises no version.
    const message = `Grok Build reinstall failed: ${messageOf(failure)}`;
    return { ok: false, message, changed: false, before, after: '' };
  }
}
