// Whom the user shares credentials with.
import { messageOf } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import { shortName } from '../../../ui/names.ts';
import { addressDialog, create, readyShareService, showSentence } from '../../../ui/page/index.ts';
import type { VaultShareScope } from '../../channels.ts';
import { DEFAULT_PROJECT } from '../../document.ts';
import { shareFailure } from '../../share-failures.ts';
import { outside } from '../outside.ts';

/**
 * It begins with the full stop that ends the sentence from subjectOf and ends with a space,
 * because the body is joined from pieces and one more sentence follows.
 */
const WHAT_HAPPENS =
  '. La otra persona las vera en su boveda al momento, con la pildora azul, y su agente las lee en texto claro. ';
const BOTH_WAYS = 'Si cualquiera de los dos anade o cambia una credencial, el otro la recibe.';
/** Agents store there what belongs to no project, private things, too. */
const OF_GENERAL =
  'Si cualquiera de los dos cambia una, el otro la recibe. Lo que guardes despues en «general» no se comparte, salvo ' +
  'que lo compartas por su nombre.';
const WAITING = `Compartición guardada: se entregará cuando esa persona actualice ${APP_NAME} y se conecte.`;

const bold = (name: string) => create('b', {}, shortName(name));

const subjectOf = (scope: VaultShareScope): (Node | string)[] =>
  scope.kind === 'project'
    ? ['el espacio de trabajo ', bold(scope.project)]
    : ['la credencial ', bold(scope.name), ' de ', bold(scope.project)];

/** Asks with whom to share. `onShared` runs once something new is shared. */
export async function vaultShareModal(scope: VaultShareScope, onShared: () => void): Promise<void> {
  // Without a ready service no dialog opens, and onShared does not run.
  const service = await readyShareService(outside.api);
  if (!service) return;
  // Only the whole project DEFAULT_PROJECT gets the narrower promise. A single entry of it gets
  // BOTH_WAYS, like an entry elsewhere.
  const isGeneral = scope.kind === 'project' && scope.project === DEFAULT_PROJECT;
  addressDialog({
    layer: 'zuvVShareModal',
    title: 'Compartir credenciales',
    body: [['Vas a compartir ', ...subjectOf(scope), WHAT_HAPPENS, isGeneral ? OF_GENERAL : BOTH_WAYS]],
    service: service.name,
    ids: { email: 'vshEmail', error: 'vshErr', go: 'vshGo', close: 'vshClose' },
    go: 'Compartir',
    busy: 'Compartiendo…',
    // The returned sentence is the failure to show; returning nothing means success.
    async send(email) {
      // A rejected call takes the form of a refusal, so its message goes through shareFailure as
      // if it were a code. One that matches no known code ends up behind "No se pudo compartir: ".
      const answer = await outside.api
        .vaultShare(email, scope)
        .catch((failure: unknown) => ({ ok: false as const, error: messageOf(failure) }));
      if (!answer.ok) return shareFailure(answer.error, service.name);
      // An empty `to` falls back to the address that was typed.
      showSentence(answer.awaitingPeer ? WAITING : `Credenciales compartidas con ${answer.to || email}`);
      // Reached also while the peer is still awaited, since the share is stored by then.
      onShared();
    },
  });
}
