import { type Answer, messageOf } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { unlessAbsent } from '../../../base/main/status.ts';

/** Removes a file, or finds it gone. One that stays would sign its user in again at the next start. */
export function removeSecret(fs: FileSystem, file: string): Answer {
  try {
    unlessAbsent(() => fs.unlinkSync(file));
    return { ok: true };
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
}
