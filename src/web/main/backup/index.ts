// Whole backups for the browser. Each lies in a folder of the profile until nobody fetches it any more: it holds all of
// the user's secrets.
import { join } from 'node:path';
import { attempt, attemptAsync, codeOf, messageOf } from '../../../base/answer.ts';
import { type Cancel, pause } from '../../../base/clock.ts';
import { removeTreeAsync } from '../../../base/main/tree.ts';
import { APP_NAME } from '../../../base/product.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { dataRoot, rootIsThere } from '../../../workspaces/main/index.ts';
import { randomToken, TOKEN } from '../gateway/sessions.ts';
import type { Backups } from '../ports.ts';
import { ensurePrivateFolder } from '../private-folder.ts';
import { waits } from '../waits.ts';
import { ARCHIVE, type ArchiveParts, Changed, writeArchive } from './archive.ts';

const IN_HAND = 'Ya se está preparando una copia.';
const AT_WORK = 'Hay agentes trabajando: espera a que terminen, o detenlos, y vuelve a exportar.';
const AWAY = 'La carpeta de datos no está. Vuelve a exportar cuando su disco esté conectado.';
const FULL = 'La copia no cabe en el disco del servidor. Libera espacio y vuelve a exportar.';

/** Why there is no backup, in the user's words, with what he can do about it. */
function sentenceFor(failure: unknown): string {
  const { path } = failure as { path?: unknown };
  if (failure instanceof Changed) {
    return `La copia no salió entera: «${failure.message}» cambió mientras tanto. Vuelve a exportar cuando nada escriba ahí.`;
  }
  if (/^(ENOSPC|EDQUOT)$/.test(codeOf(failure) ?? '')) return FULL;
  if (/^(EACCES|EPERM)$/.test(codeOf(failure) ?? '') && path) {
    return `La copia no saldría entera: el servidor no puede leer «${path}». Cambia sus permisos o bórralo, y vuelve a exportar.`;
  }
  return `No se pudo hacer la copia: ${messageOf(failure)}`;
}

const TRIES = 3;

interface Export {
  name: string;
  /** How many downloads are under way. */
  readers: number;
  /** Calls off the removal. */
  keep: Cancel;
}

interface BackupPorts extends Pick<ArchiveParts, 'pageState' | 'atRest'> {
  /** Whether no agent is at work. */
  isIdle(): boolean;
}

export function createBackups(
  { services, profile, logError }: Pick<MainContext, 'services' | 'profile' | 'logError'>,
  { isIdle, pageState, atRest }: BackupPorts,
): Backups {
  const { fs, clock } = services;
  const folder = join(profile, 'web', 'exports');
  const exported = new Map<string, Export>();
  const ending = new AbortController();
  let isPreparing = false;

  const remove = (id: string) => attemptAsync(() => removeTreeAsync(fs, join(folder, id)));

  async function drop(id: string): Promise<void> {
    exported.get(id)?.keep();
    exported.delete(id);
    await remove(id);
  }

  const endLater = (id: string) => clock.after(waits.exported, () => void drop(id));

  async function write(id: string, root: string): Promise<void> {
    // Only one backup has to find room.
    for (const [earlier, { readers }] of exported) if (readers === 0) await drop(earlier);
    const draft = join(folder, id);
    const { signal } = ending;
    for (let tried = 1; ; tried++) {
      ensurePrivateFolder(fs, draft);
      try {
        await writeArchive({ services, profile, root, pageState, atRest, signal }, draft);
        break;
      } catch (failure) {
        // The application tidies up at times, and an agent's last words may still be on their way to the disk.
        if (!(failure instanceof Changed) || tried === TRIES || !isIdle()) throw failure;
      }
      await remove(id);
      await pause(clock, waits.calm);
      signal.throwIfAborted();
    }
    const day = new Date(clock.now()).toISOString().slice(0, 10);
    exported.set(id, { name: `${APP_NAME}-${day}.tar.gz`, readers: 0, keep: endLater(id) });
  }

  // These are left from an earlier process, and nobody has their addresses any more.
  for (const name of attempt(() => fs.readdirSync(folder)) ?? []) if (TOKEN.test(name)) void remove(name);

  return {
    async prepare() {
      const root = dataRoot.zuvRootPath;
      if (isPreparing) throw new Error(IN_HAND);
      if (!isIdle()) throw new Error(AT_WORK);
      if (!root || !rootIsThere({ services })) throw new Error(AWAY);
      isPreparing = true;
      const id = randomToken();
      try {
        await write(id, root);
        return id;
      } catch (failure) {
        logError(`backup failed: ${messageOf(failure)}`);
        await remove(id);
        const hasBegunWork = failure instanceof Changed && !isIdle();
        throw new Error(hasBegunWork ? AT_WORK : sentenceFor(failure), { cause: failure });
      } finally {
        isPreparing = false;
      }
    },

    has: (id) => exported.has(id),

    open(id) {
      const entry = exported.get(id);
      const fd = entry && attempt(() => fs.openSync(join(folder, id, ARCHIVE), 'r'));
      if (!entry || fd === undefined) return undefined;
      entry.keep();
      entry.readers++;
      function release(): void {
        if (entry && --entry.readers === 0) entry.keep = endLater(id);
      }
      return { fd, size: fs.fstatSync(fd).size, name: entry.name, release };
    },

    close: () => ending.abort(),
  };
}
