import { APP_NAME } from '../../../base/product.ts';
import { askConfirm, type Question, showToast } from '../../../ui/page/index.ts';
import { listed } from '../../list.ts';
import type { Workspace } from '../../records.ts';
import { workspaceState } from '../state.ts';
import { deleteWorkspace } from './delete.ts';
import { refuse, usedByAnother } from './purge.ts';

const WITH_FILES = 'Eliminar espacio de trabajo + todos sus archivos';
const WHAT_STAYS = `Por defecto SOLO se quita de ${APP_NAME}: su carpeta y TODOS sus archivos (chats, memoria, skills, PROMPT.md) se quedan en el disco y se pueden volver a importar.`;
const WHAT_GOES = `Elige “${WITH_FILES}” para borrar la carpeta y todo lo que hay dentro de forma permanente e irreversible.`;
const OTHER_FOLDER = 'La carpeta de ese espacio ha cambiado mientras decidías: no se ha eliminado nada.';
const ALL_GONE = 'Espacio de trabajo y todos sus archivos eliminados.';

/** What would be refused is not offered. */
function questionAbout(workspace: Workspace | undefined): Question {
  const objection = workspace && usedByAnother(workspace);
  return {
    text: `¿Eliminar el espacio de trabajo “${workspace?.name ?? ''}”? ${WHAT_STAYS} ${objection ?? WHAT_GOES}`,
    yes: 'Solo el espacio de trabajo',
    danger: objection ? undefined : WITH_FILES,
  };
}

export async function requestDeleteWs(id: string): Promise<void> {
  const find = () => listed(workspaceState.WORKSPACES, id);
  const askedAbout = find()?.folder;
  const answer = await askConfirm(questionAbout(find()));
  if (answer === 'yes') await deleteWorkspace(id, false);
  if (answer !== 'danger' || !find()) return;
  if (find()?.folder !== askedAbout) refuse(OTHER_FOLDER);
  else if ((await deleteWorkspace(id, true)) !== false) showToast(ALL_GONE);
}
