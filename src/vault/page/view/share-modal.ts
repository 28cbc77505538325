// Whom the user shares credentials with.
import { messageOf } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import { shortName } from '../../../ui/names.ts';
import { addressDialog, create, readyShareService, showSentence } from '../../../ui/page/index.ts';
import type { VaultShareScope } from '../../channels.ts';
import { shareFailure } from '../../share-failures.ts';
import { outside } from '../outside.ts';

const EXPLANATION =
  '. La otra persona las vera en su boveda al momento, con la pildora azul, y su agente podra usarlas sin verlas. Si ' +
  'cualquiera de los dos anade o cambia una credencial, el otro la recibe.';
const WAITING = `Compartición guardada: se entregará cuando esa persona actualice ${APP_NAME} y se conecte.`;

const bold = (name: string) => create('b', {}, shortName(name));

const subjectOf = (scope: VaultShareScope): (Node | string)[] =>
  scope.kind === 'project'
    ? ['el espacio de trabajo ', bold(scope.project)]
    : ['la credencial ', bold(scope.name), ' de ', bold(scope.project)];

/** Asks with whom to share. `onShared` runs once something new is shared. */
export async function vaultShareModal(scope: VaultShareScope, onShared: () => void): Promise<void> {
  const service = await readyShareService(outside.api);
  if (!service) return;
  addressDialog({
    layer: 'zuvVShareModal',
    title: 'Compartir credenciales',
    body: [['Vas a compartir ', ...subjectOf(scope), EXPLANATION]],
    service: service.name,
    ids: { email: 'vshEmail', error: 'vshErr', go: 'vshGo', close: 'vshClose' },
    go: 'Compartir',
    busy: 'Compartiendo…',
    async send(email) {
      const answer = await outside.api
        .vaultShare(email, scope)
        .catch((failure: unknown) => ({ ok: false as const, error: messageOf(failure) }));
      if (!answer.ok) return shareFailure(answer.error, service.name);
      showSentence(answer.awaitingPeer ? WAITING : `Credenciales compartidas con ${answer.to || email}`);
      onShared();
    },
  });
}
