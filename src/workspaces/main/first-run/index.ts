// On the local platform there is no default folder: the user chooses one, or quits.
import { attempt, attemptAsync, codeOf, messageOf } from '../../../base/answer.ts';
import { unlessAbsent } from '../../../base/main/status.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { readNote } from '../notes.ts';
import { POINTER_CAP, zuvRootPointer } from '../resolve.ts';
import { lastRootIdPath } from '../root-id.ts';
import {
  ask,
  CLOUD_SYNCED,
  failureBox,
  lostRootBox,
  NOT_PROVEN,
  NOTHING_PICKED,
  PICK,
  PICK_ANOTHER,
  PICKER,
  RETRY,
  USE_ANYWAY,
} from './boxes.ts';
import { type Choice, confirma, type FirstRunPorts } from './commit.ts';
import { type Destination, destino } from './destination.ts';
import { esRaiz, idDe, identityOf, isRealFolder, leeId } from './entries.ts';
import { isSamePlace, rechazoElegida, rechazoFinal, sincronizada } from './places.ts';

/** The recorded root, when it is not there. */
interface LostRoot {
  path: string;
  /** Empty when the profile holds none. */
  lastId: string;
  /** Set when it is unreachable, not missing. */
  code?: string;
}

/** A folder to commit, or what comes next: the same question again, the picker, or the end. */
type Outcome = Choice | 'again' | 'pick' | 'quit';

function lostRoot(context: MainContext): LostRoot | undefined {
  const { fs } = context.services;
  const path = readNote(fs, zuvRootPointer(context), POINTER_CAP);
  if (!path) return undefined;
  const lost = { path, lastId: leeId(fs, lastRootIdPath(context.profile)) };
  try {
    return unlessAbsent(() => fs.statSync(path)) ? undefined : lost;
  } catch (failure) {
    return { ...lost, code: codeOf(failure) ?? 'error' };
  }
}

async function announce(context: MainContext, { path, lastId, code }: LostRoot): Promise<Outcome> {
  const { fs, folders } = context.services;
  const pressed = await ask(context, lostRootBox(path, code));
  if (pressed !== RETRY) return pressed === PICK ? 'pick' : 'quit';
  if (!attempt(() => isRealFolder(fs, path))) return 'again';
  if (!lastId || !esRaiz(fs, path) || idDe(fs, path) !== lastId || isSamePlace(fs, path, folders.home)) {
    await ask(context, NOT_PROVEN);
    return 'pick';
  }
  const refusal = rechazoElegida(context, path) ?? rechazoFinal(context, path);
  if (!refusal) return { fin: path, estado: 'raiz', id: identityOf(fs, path), requiredId: lastId };
  await ask(context, { message: refusal, detail: path, buttons: [RETRY] });
  return 'again';
}

/** The destination for a picked folder, or why it has none. */
function examine(context: MainContext, picked: string, lost?: LostRoot): Destination | string {
  const refusal = rechazoElegida(context, picked);
  if (refusal) return refusal;
  const destination = destino(context.services, picked, lost?.path);
  if (!destination) return 'No hay sitio libre para la carpeta dentro de esa ubicación.';
  return 'error' in destination ? destination.error : (rechazoFinal(context, destination.fin) ?? destination);
}

async function pick(context: MainContext, lost?: LostRoot): Promise<Outcome> {
  const { services, shell } = context;
  const picked = await shell.dialogs.pickFolder(PICKER);
  if (!picked) return (await ask(context, NOTHING_PICKED)) === PICK ? 'again' : 'quit';
  const destination = examine(context, picked, lost);
  if (typeof destination === 'string') {
    await ask(context, { message: destination, buttons: [PICK_ANOTHER] });
    return 'again';
  }
  const { fin, estado } = destination;
  if (sincronizada(services, fin) && (await ask(context, CLOUD_SYNCED)) !== USE_ANYWAY) return 'again';
  const moved = estado === 'raiz' && lost?.lastId && lost.path !== fin && idDe(services.fs, fin) === lost.lastId;
  return moved ? { ...destination, movedFrom: lost.path } : destination;
}

async function chooseOrQuit(context: MainContext, ports: FirstRunPorts): Promise<string | undefined> {
  const lost = lostRoot(context);
  let announcing = lost;
  for (;;) {
    try {
      const outcome = await (announcing ? announce(context, announcing) : pick(context, lost));
      if (outcome === 'quit') return undefined;
      if (outcome === 'pick') announcing = undefined;
      else if (outcome !== 'again') return confirma(context, ports, outcome);
    } catch (failure) {
      const pressed = await attemptAsync(() => ask(context, failureBox(messageOf(failure))));
      if (pressed !== PICK_ANOTHER) return undefined;
    }
  }
}

/** The root that the user chose, already adopted. Without one the application ends. */
export async function primeraVez(context: MainContext, ports: FirstRunPorts): Promise<string> {
  return (await chooseOrQuit(context, ports)) ?? context.shell.lifecycle.exit(0);
}
