// A leased account's Codex home lasts one turn. Its threads live on in a folder of the account's, behind a link.
import { join, resolve } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { HOUR } from '../../../base/durations.ts';
import { statusOf } from '../../../base/main/status.ts';
import { entriesOf, inLanes, type Place, placeOf } from '../../../base/main/tree.ts';
import { PRIVATE_FOLDER } from '../../../base/main/write.ts';
import { isBelow } from '../../../base/paths.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { codexSesionesDir } from '../cli-homes.ts';
import { turnsFolder } from '../turn-scope.ts';

export interface CodexSessions {
  /** Whether `sessions` in that home of a turn now leads to the account's folder. If not, its threads end with it. */
  enlazaSesionesCodex(home: string, account: unknown): boolean;
  /** Deletes the session files that have not changed for that long: 48 hours unless given. */
  podaSesionesCodex(edadMs?: number): Promise<void>;
}

const SESSION_LIFE = 48 * HOUR;
const PRUNING_PAUSE = HOUR;

export function createCodexSessions({ services: { fs, clock }, profile }: MainContext): CodexSessions {
  let _podaCodexSesiones = 0;

  async function removeIfOlder(file: Place, limit: number): Promise<void> {
    const status = await fs.promises.lstat(file);
    if (status.isFile() && status.mtimeMs < limit) await fs.promises.unlink(file);
  }

  /** Deletes what is older. Folders stay, because a running turn may be linked to one. */
  async function prune(folder: Place, limit: number): Promise<void> {
    const { leaves = [], folders = [] } = (await attemptAsync(() => entriesOf(fs, folder))) ?? {};
    await inLanes(leaves, (name) => attemptAsync(() => removeIfOlder(placeOf(folder, name), limit)));
    for (const name of folders) await prune(placeOf(folder, name), limit);
  }

  function podaSesionesCodex(edadMs = SESSION_LIFE): Promise<void> {
    return prune(Buffer.from(codexSesionesDir(profile)), clock.now() - edadMs);
  }

  function link(home: string, account: string): boolean {
    if (!/^\d{1,12}$/.test(account) || !home || !isBelow(resolve(home), turnsFolder(profile))) return false;
    const [sessions, kept] = [join(home, 'sessions'), join(codexSesionesDir(profile), account)];
    fs.mkdirSync(kept, { recursive: true, mode: PRIVATE_FOLDER });
    const present = statusOf(fs, sessions);
    if (present) {
      if (!present.isSymbolicLink()) return false;
      if (fs.readlinkSync(sessions) === kept) return true;
      fs.unlinkSync(sessions);
    }
    fs.mkdirSync(home, { recursive: true, mode: PRIVATE_FOLDER });
    fs.symlinkSync(kept, sessions, 'dir');
    if (clock.now() - _podaCodexSesiones > PRUNING_PAUSE) {
      _podaCodexSesiones = clock.now();
      void podaSesionesCodex();
    }
    return true;
  }

  return {
    enlazaSesionesCodex: (home, account) => attempt(() => link(home, String(account))) ?? false,
    podaSesionesCodex,
  };
}
