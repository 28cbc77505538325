// Every task of an agent, and every shell gate of a loop, passes here before it begins.
import { randomUUID } from 'node:crypto';
import { attemptAsync, codeOf } from '../../../base/answer.ts';
import { recordOf, recordsOf, textOf } from '../../../base/json.ts';
import type { Invokes } from '../../../bridge/channels.ts';
import type { Handler } from '../../../bridge/main/registry.ts';
import { type Executions, isOwner, OWNERS_MAX } from './executions.ts';

type ExecutionChannel = 'chat:send' | 'loop:gate';

/**
 * The reason a user sees when the ledger's entry cannot be written. It says that nothing has
 * begun, which holds because begin comes before the run.
 */
const UNNOTED =
  'No ha empezado: el servidor no puede anotar en su disco que el trabajo empieza. Libera espacio y vuelve a intentarlo.';

/** The tasks and messages that the run works on. */
function ownersOf({ tasks, messages }: Record<string, unknown>): string[] {
  const pending = recordsOf(messages).filter(({ role, _taskPending }) => role === 'user' && _taskPending);
  // A tasks list in the request wins, even an empty one. Without it the marked user messages name
  // their owners.
  const named = Array.isArray(tasks) ? tasks : pending.flatMap(({ _taskExecution, _qid }) => [_taskExecution, _qid]);
  // Missing ids drop out here, and the cut to OWNERS_MAX keeps begin from refusing a run for
  // having too many owners.
  return [...new Set(named.filter(isOwner))].slice(0, OWNERS_MAX);
}

/**
 * Silence counts as work: an answer such as { ok: true } lacks safeToReplay and so stays in the
 * ledger.
 */
const hasDoneNothing = ({ safeToReplay, hadAction, actions }: Record<string, unknown>) =>
  safeToReplay === true && hadAction !== true && !(Array.isArray(actions) && actions.length > 0);

export function createGate(executions: Executions, isRestarting: () => boolean) {
  return function webExecutionHandler<C extends ExecutionChannel>(
    channel: C,
    handler: Handler<Invokes[C]>,
  ): Handler<Invokes[C]> {
    const run = handler as unknown as (request: unknown) => unknown;
    async function guarded(request: unknown): Promise<unknown> {
      if (isRestarting()) throw new Error('El trabajador se está reiniciando');
      const fields = recordOf(request);
      const reqId = textOf(fields.reqId) || randomUUID();
      const convId = textOf(fields.convId) || `${channel}:${reqId}`;
      // A failure with a code, such as ENOSPC, comes from the disk and becomes a text for the
      // user. The ledger's own refusals, such as a duplicate reqId, pass unchanged.
      await executions.begin({ reqId, convId, owners: ownersOf(fields) }).catch((failure) => {
        throw codeOf(failure) ? new Error(UNNOTED, { cause: failure }) : failure;
      });
      let answer: unknown;
      try {
        answer = await run(request);
      } finally {
        // This happens also when the run throws, since complete refuses what has not returned.
        // After a throw the entry stays.
        executions.returned(reqId);
      }
      const outcome = recordOf(answer);
      if (!hasDoneNothing(outcome)) return { ...outcome, webExecutionId: reqId };
      // The ledger forgets it later when the disk refuses now.
      await attemptAsync(() => executions.complete(reqId));
      return answer;
    }
    return guarded as unknown as Handler<Invokes[C]>;
  };
}
