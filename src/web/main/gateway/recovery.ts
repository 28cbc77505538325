// Control, stops, and the way on after something was lost: an answer, an input's outcome, a whole server.
import type { IncomingMessage } from 'node:http';
import { type Fields, textOf } from '../../../base/json.ts';
import { MiB } from '../../../base/sizes.ts';
import type { GatewayHost, HostAnswer, Journal } from '../ports.ts';
import { CLIENT, type Control, type Tab } from './control.ts';
import { asConflict, refuse } from './failure.ts';
import { tabOf } from './inputs.ts';
import { readJson } from './requests.ts';

const INPUT_ID = /^[A-Za-z\d-]{16,80}$/;
const KEY_LENGTH_MAX = 170;
const REQUEST_ID_LENGTH_MAX = 200;
/** In bytes: as long as the list of what was interrupted can get. */
const RECOVERY_BODY_MAX = 2 * MiB;

const UNSURE = 'Confirma explícitamente los intentos que autorizas reintentar';

function requestIdsIn({ decision, ids }: Fields): string[] {
  const isId = (id: unknown) => typeof id === 'string' && id !== '' && id.length <= REQUEST_ID_LENGTH_MAX;
  const isRight = decision === 'retry' && Array.isArray(ids) && ids.length > 0 && ids.every(isId);
  if (!isRight || new Set(ids).size !== ids.length) return refuse(400, UNSURE);
  return ids;
}

interface Parts {
  host: GatewayHost;
  journal: Journal;
  control: Control;
  epoch(): string;
}

export function createRecovery({ host, journal, control, epoch }: Parts) {
  const stateFor = ({ client }: Tab) => {
    const { fence, controlVersion } = control.state();
    return { epoch: epoch(), fence, controlVersion, next: journal.next(client) };
  };

  return {
    async control(request: IncomingMessage, token: string): Promise<HostAnswer> {
      const body = await readJson(request, 1024, 'Invalid client');
      const tab = tabOf(request, token, body.client);
      if (!CLIENT.test(tab.client)) refuse(400, 'Invalid client');
      control.requireSession(token);
      control.checkFence(tab.fence);
      if (body.release === true) {
        await control.release(tab);
        return { released: true };
      }
      await control.claim(tab, { renew: body.renew === true, activate: body.activate === true });
      return stateFor(tab);
    },

    /** Tells what has become of an input whose answer was lost. */
    async receipt(request: IncomingMessage, token: string): Promise<HostAnswer> {
      const { client, id } = await readJson(request, 1024, 'Invalid receipt');
      const tab = tabOf(request, token, client);
      if (!CLIENT.test(tab.client) || !INPUT_ID.test(textOf(id))) refuse(400, 'Invalid receipt');
      return journal.observe(() => {
        control.requireSession(token);
        const receipt = journal.status(tab.client, textOf(id));
        if (!receipt) control.fenceOff(tab);
        return { receipt, ...stateFor(tab) };
      });
    },

    /** Stops all agents. Any tab may do it. What was sent before it acts no more, whatever the page still has to do. */
    async stop(request: IncomingMessage, token: string): Promise<HostAnswer> {
      await readJson(request, 2048, 'Invalid request');
      control.requireSession(token);
      control.dropAll();
      const answer = await host.stop();
      await host.cancelGestures();
      return { ...answer, fence: control.state().fence };
    },

    async reconcile(request: IncomingMessage, token: string): Promise<HostAnswer> {
      const { client, key, reviewed } = await readJson(request, 2048, 'Invalid request');
      const guard = () => control.lease(tabOf(request, token, client));
      guard();
      if (reviewed !== true || typeof key !== 'string' || key.length > KEY_LENGTH_MAX) {
        return refuse(400, 'Confirma que has revisado el resultado antes de continuar');
      }
      await journal.reconcile(key, guard).catch(asConflict);
      return { ok: true };
    },

    /** Lets tasks go on that a crash has cut, as the user has decided. The server begins anew for it. */
    async retry(request: IncomingMessage, token: string): Promise<HostAnswer> {
      const body = await readJson(request, RECOVERY_BODY_MAX, UNSURE);
      const guard = () => control.lease(tabOf(request, token, body.client));
      guard();
      const ids = requestIdsIn(body);
      function check(): void {
        guard();
        if (journal.hasPending()) refuse(409, 'Revisa primero las acciones sin confirmar');
        const interrupted = host.recovery();
        const isSame = interrupted.length === ids.length && interrupted.every(({ reqId }) => ids.includes(reqId));
        if (!isSame) refuse(409, 'La lista de intentos pendientes cambió');
      }
      await journal.observe(async () => {
        check();
        await host.prepareRecovery();
        check();
        await host.authorizeRecovery(ids).catch(asConflict);
        control.restart();
        host.restartRecovery();
      });
      return { ok: true, restarting: true };
    },
  };
}
