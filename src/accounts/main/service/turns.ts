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
  /** The folder's name for comparisons: some file systems do not tell capitals apart. */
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

  /**
   * Empties the scope's place. False when something stays there. The name then stays taken, so that no turn finds it.
   * The next start removes it.
   */
  async function empty(scope: TurnScope): Promise<boolean> {
    // Most turns write no file, and their answer need not queue behind other work of the disk.
    // The removal follows no link, so the threads behind a Codex home's `sessions` stay.
    if (!isGone(scope)) await attemptAsync(() => services.fs.promises.rm(scope.dir, REMOVAL));
    if (isGone(scope)) return true;
    logError(`[credenciales] no se pudo borrar la carpeta del turno: ${scope.dir}`);
    return false;
  }

  async function close(scope: TurnScope): Promise<void> {
    scope.ended = true;
    scope.cred = null;
    if (await empty(scope)) taken.delete(folderOf(scope));
  }

  return {
    async inTurn(provider, reqId, work) {
      let scope = open(provider, reqId);
      // A child that was stopped may have written there as it died, after the end of its turn.
      if (!(await empty(scope))) scope = open(provider, reqId);
      try {
        return await inTurnScope(scope, work);
      } finally {
        await close(scope);
      }
    },
  };
}
