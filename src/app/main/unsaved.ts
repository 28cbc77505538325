import { attemptAsync } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import { APP_NAME } from '../../base/product.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { rootIsThere } from '../../workspaces/main/index.ts';
import { waits } from '../waits.ts';

export interface UnsavedPorts {
  /** Whether nothing would be lost by ending now. What the data root does not take goes elsewhere until the next start. */
  keepUnsaved(): Promise<boolean>;
}

const [RETRY, LEAVE, DISMISSED] = [0, 1, 2];
const MOST_DISMISSALS = 3;

const QUESTION = {
  title: APP_NAME,
  message: 'No he podido guardar lo último de tus chats o de tus bucles',
  detail:
    'No hay sitio en el disco, o no se puede escribir en él. Libera espacio y reinténtalo: si sales ahora, se pierde.',
  buttons: ['Reintentar', 'Salir sin guardar'],
  defaultId: RETRY,
  cancelId: DISMISSED,
};

/** What to do when the data root was renamed or its drive was pulled: then there is room enough. */
const ROOT_AWAY = `No se encuentra tu carpeta de ${APP_NAME}. Devuélvela a su sitio, o conecta su disco, y reinténtalo: si sales ahora, se pierde.`;

/** Asks for as long as a quit would lose something. Without a display nobody can answer, and every box is dismissed. */
export async function settleUnsaved(context: MainContext, { keepUnsaved }: UnsavedPorts): Promise<void> {
  // A network drive that is gone may never answer.
  const isKept = () => within(context.services.clock, waits.unsavedAtQuit, attemptAsync(keepUnsaved), false);
  for (let dismissals = 0; dismissals < MOST_DISMISSALS; ) {
    if (await isKept()) return;
    const question = rootIsThere(context) ? QUESTION : { ...QUESTION, detail: ROOT_AWAY };
    const pressed = await attemptAsync(() => context.shell.dialogs.message(question));
    if (pressed === LEAVE) break;
    if (pressed !== RETRY) dismissals++;
  }
  context.logError('quit with unsaved chats');
}
