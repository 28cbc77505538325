// The beginning and the end of a turn's credential scope.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { statusOf } from '../../../base/main/status.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { Provider } from '../../records.ts';
import { createTurnScope, inTurnScope, sesionSuscripcion, type TurnScope } from '../turn-scope.ts';

export interface TurnScopes {
  /**
   * Runs `work` in a scope and a folder of its own, and answers as it does once the credential is forgotten and the
   * folder is gone. Work that outlives it can neither lease nor write: it fails with "subscription_turn_ended".
   */
  inTurn<T>(provider: Provider, reqId: string | undefined, work: () => T | Promise<T>): Promise<T>;
}

const REMOVAL = { recursive: true, force: true, maxRetries: 3, retryDelay: 50 };

export function refuseEndedTurn(): void {
  if (sesionSuscripcion()?.ended) throw new Error('subscription_turn_ended');
}

export function createTurnScopes({ services, profile, logError }: MainContext): TurnScopes {
  const taken = new Set<string>();
  /** Some file systems do not tell capitals apart. */
  const folderOf = ({ dir }: TurnScope) => dir.toLowerCase();
  const isGone = ({ dir }: TurnScope) => attempt(() => !statusOf(services.fs, dir)) ?? false;

  function open(provider: Provider, reqId: string | undefined): TurnScope {
    let scope = createTurnScope(profile, provider, reqId);
    for (let twin = 2; taken.has(folderOf(scope)); twin++) {
      scope = { ...scope, dir: `${createTurnScope(profile, provider, reqId).dir}.${twin}` };
    }
    taken.add(folderOf(scope));
    return scope;
  }

  /** It follows no link, so the threads behind a Codex home's `sessions` stay. */
  const remove = ({ dir }: TurnScope) => attemptAsync(() => services.fs.promises.rm(dir, REMOVAL));

  async function close(scope: TurnScope): Promise<void> {
    scope.ended = true;
    scope.cred = null;
    // Most turns write no file, and their answer need not queue behind other work of the disk.
    if (!isGone(scope)) await remove(scope);
    // Otherwise the name stays taken, so that no later turn finds these files. The next start removes them.
    if (isGone(scope)) taken.delete(folderOf(scope));
    else logError(`[credenciales] no se pudo borrar la carpeta del turno: ${scope.dir}`);
  }

  return {
    async inTurn(provider, reqId, work) {
      const scope = open(provider, reqId);
      // A child that was stopped may have written there as it died, after the end of its turn.
      if (!isGone(scope)) await remove(scope);
      try {
        return await inTurnScope(scope, work);
      } finally {
        await close(scope);
      }
    },
  };
}
