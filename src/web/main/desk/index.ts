// What the application shows on a desktop, for a user who has only a browser: questions for a folder, what it opens and
// copies, and its menu.
import { join } from 'node:path';
import { attempt, messageOf } from '../../../base/answer.ts';
import { textOf } from '../../../base/json.ts';
import { writeCache } from '../../../base/main/write.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import type { FolderOptions, MenuItem } from '../../../shell/index.ts';
import { BACKUPS } from '../gateway/downloads.ts';
import { CalledOff, refuse } from '../gateway/failure.ts';
import type { AuthBroker, Backups, Desk, HostAnswer } from '../ports.ts';
import { createFolders, type FolderParts } from './folders.ts';
import { offeredItems } from './menu.ts';
import { createOffers } from './offers.ts';
import { createQuestions } from './questions.ts';

const READY = 'La copia está lista. Si su descarga no empieza ahora, te espera una hora en «⋯».';
const PREPARING = 'Preparando la copia. La descarga empieza sola cuando esté lista.';
const NOT_MADE = 'No se pudo crear la carpeta. Mira si queda sitio en el disco del servidor.';

interface DeskParts extends FolderParts {
  profile: string;
  menu(): MenuItem[];
  auth: AuthBroker;
  backups: Pick<Backups, 'prepare' | 'has'>;
  /** Shows the user a sentence. */
  show(sentence: string): void;
}

/** What an answer of the browser brings about. */
type Deed = () => unknown;

export function createDesk(parts: DeskParts) {
  const { services, root, profile, menu, auth, backups, show, resourceFor } = parts;
  const { fs, clock } = services;
  const folders = createFolders(parts);
  const offers = createOffers(clock, backups);
  // The file tells whoever looks at the server alone what that waits for.
  const questions = createQuestions(services, folders, (dialog) =>
    writeCache(fs, join(profile, 'web', 'pending-dialog.json'), dialog),
  );

  /** Makes a backup and offers it. Nobody waits for this: a large copy takes longer than any input may. */
  async function offerBackup(): Promise<void> {
    show(PREPARING);
    try {
      offers.add({ kind: 'download', url: `${BACKUPS}${await backups.prepare()}`, isBackup: true });
      show(READY);
    } catch (failure) {
      show(messageOf(failure));
    }
  }

  /** What a browser may do here. Each function fails when it must not act. */
  const actions: Record<string, (action: HostAnswer) => Deed> = {
    list({ folder }) {
      return () => folders.list(folder);
    },

    browse({ folder }) {
      if (questions.isAsking()) refuse(409, 'Termina la selección de carpeta pendiente');
      folders.chosen(folder);
      return () => questions.browse(textOf(folder));
    },

    choose({ id, folder }) {
      const end = questions.toChoose(id);
      const path = folders.chosen(folder);
      return () => end(path);
    },

    cancel: ({ id }) => questions.toCancel(id),

    mkdir({ folder, name }) {
      const make = folders.toMake(folder, name);
      return () => {
        if (!attempt(make)) throw new CalledOff(409, NOT_MADE);
        return folders.list(folder);
      };
    },

    menu({ id }) {
      const item = offeredItems(menu()).find((one) => one.id === id) ?? refuse(409, 'Menú obsoleto');
      return () => void (item.isExport ? offerBackup() : item.click());
    },

    ack({ id }) {
      return () => offers.remove(id);
    },

    'auth-code'({ id, code }) {
      auth.validate(id, code ?? '');
      return () => auth.input(textOf(id), textOf(code));
    },

    'auth-cancel'({ id }) {
      auth.validate(id);
      return () => auth.cancel(textOf(id));
    },
  };

  function deedOf(action: HostAnswer): Deed {
    const name = textOf(action.action);
    const check = Object.hasOwn(actions, name) ? actions[name] : undefined;
    return check ? check(action) : refuse(409, 'Acción inválida');
  }

  /** What a browser asks of the desk. */
  const desk: Desk = {
    state: () => ({
      native: questions.shown(),
      links: offers.list(),
      menu: offeredItems(menu()).map(({ id, label }) => ({ id, label })),
    }),

    async validate(action, command, context) {
      if (action.action === 'menu' && command.context !== context) refuse(409, 'Menú obsoleto');
      deedOf(action);
    },

    async perform(action) {
      let deed: Deed;
      try {
        deed = deedOf(action);
      } catch (failure) {
        // Nothing has come of it, so nobody has to look into it.
        throw new CalledOff(409, messageOf(failure));
      }
      return { ok: true, ...((await deed()) as HostAnswer | undefined) };
    },

    dismiss: questions.dismiss,
  };

  return {
    root,
    ...desk,
    isAsking: questions.isAsking,

    /** Asks the user for a folder, for the application. */
    async pickFolder(options: FolderOptions): Promise<string | null> {
      try {
        return await questions.pick(options);
      } catch (failure) {
        show(messageOf(failure));
        return null;
      }
    },
    offer: offers.add,
    /** Offers a file or folder. Throws for what the user may not have. */
    offerPath(path: string): void {
      if (fs.statSync(path).isDirectory()) offers.add({ kind: 'folder', folder: folders.entryFor(path).id });
      else offers.add({ kind: 'download', url: resourceFor(path) });
    },
    /** Whether something that is there lies outside the data root, from which alone a browser gets files. */
    isOutside(path: string): boolean {
      const real = attempt(() => fs.realpathSync(path));
      return real !== undefined && !isAtOrBelow(real, root);
    },
  };
}

export type WebDesk = ReturnType<typeof createDesk>;
