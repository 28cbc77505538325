// Asks for the data root on the local platform. There is no default folder there: the user chooses one, or quits.
import { attempt, attemptAsync, messageOf } from '../../../base/answer.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { AdoptionPorts } from '../adopt.ts';
import { type FoundRoot, type LostRoot, lostRoot } from '../lost.ts';
import {
  ask,
  CLOUD_SYNCED,
  failureBox,
  lostRootBox,
  NOT_PROVEN,
  NOTHING_PICKED,
  PICK,
  PICK_ANOTHER,
  pickerFor,
  RETRY,
  USE_ANYWAY,
} from './boxes.ts';
import { type Choice, confirma } from './commit.ts';
import { type Destination, destino } from './destination.ts';
import { esRaiz, idDe, identityOf, isRealFolder } from './entries.ts';
import { isSamePlace, rechazoElegida, rechazoFinal, sincronizada } from './places.ts';

/** A folder to commit, or what comes next: the same question again, the picker, or the end. */
type Outcome = Choice | 'again' | 'pick' | 'quit';

/**
 * Offers the recorded root again. It is taken without the picker only when it is back at its path
 * and its id proves it.
 */
async function announce(context: MainContext, lost: LostRoot): Promise<Outcome> {
  const { fs, folders, platform } = context.services;
  const { path, lastId } = lost;
  const pressed = await ask(context, lostRootBox(lost, platform));
  if (pressed !== RETRY) return pressed === PICK ? 'pick' : 'quit';
  // `attempt` turns a status that cannot be read into a no, so a denied folder repeats the
  // question instead of ending in the failure box.
  if (lostRoot(context) || !attempt(() => isRealFolder(fs, path))) return 'again';
  // Without a recorded id there is nothing to compare, so even a sound root has to be picked by
  // hand.
  if (!lastId || !esRaiz(fs, path) || idDe(fs, path) !== lastId || isSamePlace(fs, path, folders.home)) {
    await ask(context, NOT_PROVEN);
    return 'pick';
  }
  const refusal = rechazoElegida(context, path) ?? rechazoFinal(context, path);
  // `lost` is left out because the root is at its old path and no move has to be followed.
  // `requiredId` makes the commit compare the id again.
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
  // The final check is made on `fin`, which may be a folder inside the picked one.
  return 'error' in destination ? destination.error : (rechazoFinal(context, destination.fin) ?? destination);
}

async function pick(context: MainContext, lost?: LostRoot): Promise<Outcome> {
  const { services, shell } = context;
  const picked = await shell.dialogs.pickFolder(pickerFor(lost));
  if (!picked) return (await ask(context, NOTHING_PICKED)) === PICK ? 'again' : 'quit';
  const destination = examine(context, picked, lost);
  if (typeof destination === 'string') {
    await ask(context, { message: destination, buttons: [PICK_ANOTHER] });
    return 'again';
  }
  const isSynced = sincronizada(services, destination.fin);
  // The identities in `destination` date from before this question, which lets the commit notice a
  // folder that was swapped meanwhile.
  return isSynced && (await ask(context, CLOUD_SYNCED)) !== USE_ANYWAY ? 'again' : { ...destination, lost };
}

/**
 * Repeats announcement or picker until a commit succeeds or the user quits. Once `announcing` is
 * cleared it stays so, but `lost` is still passed to the picker, since the picked folder may be
 * the lost root.
 */
async function chooseOrQuit(
  context: MainContext,
  ports: AdoptionPorts,
  found: FoundRoot[] | undefined,
): Promise<string | undefined> {
  const missing = lostRoot(context);
  const lost = missing && { ...missing, found };
  let announcing = lost;
  for (;;) {
    try {
      const outcome = await (announcing ? announce(context, announcing) : pick(context, lost));
      if (outcome === 'quit') return undefined;
      if (outcome === 'pick') announcing = undefined;
      else if (outcome === 'again') announcing &&= { ...announcing, ...lostRoot(context) };
      else return confirma(context, ports, outcome);
    } catch (failure) {
      // If even this box fails, the answer is not `PICK_ANOTHER` and the loop ends rather than
      // failing forever.
      const pressed = await attemptAsync(() => ask(context, failureBox(messageOf(failure))));
      if (pressed !== PICK_ANOTHER) return undefined;
    }
  }
}

/** The root that the user chose, already adopted. Without one the application ends. */
export async function primeraVez(context: MainContext, ports: AdoptionPorts, found?: FoundRoot[]): Promise<string> {
  return (await chooseOrQuit(context, ports, found)) ?? context.shell.lifecycle.exit(0);
}
