// Runs one turn on the Grok provider that is active for it.
import type { ChildProcess } from 'node:child_process';
import { subscriptionEnvForProvider } from '../../../../accounts/main/credential-env.ts';
import type { Accounts } from '../../../../accounts/main/index.ts';
import { credencialDeProveedor } from '../../../../accounts/main/turn-scope.ts';
import { attempt } from '../../../../base/answer.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { RunResult } from '../../../records.ts';
import { waits } from '../../../waits.ts';
import { hasExited } from '../../processes/groups.ts';
import type { Processes } from '../../processes/index.ts';
import { registerRun, removeRun, turnoCancelado } from '../../running-turns.ts';
import { secretsOf, tokensOf, withoutSecrets } from '../../secrets.ts';
import type { Slots } from '../../slots/index.ts';
import { preparing } from '../../slots/told-waits.ts';
import type { GrokHouse } from '../isolated-run.ts';
import type { GrokInstances } from './instances.ts';
import { answered, failed, grokSinSesion, stopped } from './outcome.ts';
import type { GrokTurnResult } from './parts.ts';

export interface GrokDriverPorts {
  grok: Pick<GrokInstances, 'activeGrokProvider'>;
  processes: Pick<Processes, 'segadoInmediato'>;
  slots: Pick<Slots, 'withSlot'>;
  effort: Pick<Accounts['effort'], 'esfuerzoDe'>;
  /** Whether the CLI runs for the owner's Mac is noted by the process's id. Its failures are ignored. */
  macApunta(reqId: string, pid: number): void;
}

type GrokRun = Parameters<GrokHouse['grokRun']>[0];

/**
 * One turn passes through `grokRun`, which waits for a slot, and then `runTurn`, which holds it
 * until the provider has answered, failed or been stopped.
 */
export function createGrokDriver({ services, modes }: MainContext, ports: GrokDriverPorts): GrokHouse {
  // Races the provider against a stop and turns each outcome, a thrown one too, into a result.
  // What belongs to the turn lives in these local variables, so turns do not touch each other.
  async function runTurn({ reqId = '', onProgress, readOnly, model, ...run }: GrokRun): Promise<RunResult> {
    let child: ChildProcess | undefined;
    let killed = false;
    // Minus infinity makes the first activity always due, whatever the clock reads.
    let toldAt = Number.NEGATIVE_INFINITY;
    // Replaced at once, since a promise runs its executor synchronously. Until `kill` calls it,
    // `halted` stays pending and cannot win the race.
    let halt = (_stopped: GrokTurnResult) => {};
    const halted = new Promise<GrokTurnResult>((resolve) => {
      halt = resolve;
    });
    // A stop may come through this entry's `kill` or only as a mark on the request id, so both are
    // asked.
    const isAborted = () => killed || turnoCancelado(reqId);
    const progress = (label: string) => void attempt(() => onProgress({ label, tokens: 0, models: ['Grok'] }));

    // `proc` is a getter because the child changes during the turn: whoever reads the entry gets
    // the one running now, or undefined before the first.
    const entry = {
      get proc() {
        return child;
      },
      kill() {
        killed = true;
        // An installation can take minutes, and its download goes on for others that wait for it.
        if (!child || hasExited(child)) halt({ aborted: true });
        else ports.processes.segadoInmediato(child);
      },
    };

    /** Follows the child that runs now. The provider starts several: it may have to install or check the CLI first. */
    function onChild(next: ChildProcess): void {
      child = next;
      const { pid } = next;
      if (pid && reqId) attempt(() => ports.macApunta(reqId, pid));
      // A child can start after the stop, for instance when an installation ends a minute later.
      // Nobody waits for it any more, so it is ended here.
      if (isAborted()) ports.processes.segadoInmediato(next);
    }

    function onStage(stage: string): void {
      // An empty stage passes on as an empty `waits`; any other text becomes the notice that Grok
      // is being prepared.
      if (!isAborted()) attempt(() => onProgress({ tokens: 0, waits: stage && preparing('grok') }));
    }

    function onActivity(): void {
      const now = services.clock.monotonic();
      // Activity may come very often, so the page hears of it at most once in each `grokLiveness`
      // span.
      if (now - toldAt < waits.grokLiveness) return;
      toldAt = now;
      progress('Grok trabajando…');
    }

    const onQuoted = (quoted: string[]) => onProgress({ tokens: 0, quoted });
    // Read before the provider starts. These same two values later tell which secrets to take out
    // of the answer and the error.
    const lease = credencialDeProveedor('grok');
    const env = subscriptionEnvForProvider('grok', modes);
    // Registered before the provider is asked, so a stop during an installation already finds the
    // entry. Without a request id there is nothing to register it under.
    if (reqId) registerRun(reqId, entry);
    progress('Asking Grok…');
    try {
      const provider = ports.grok.activeGrokProvider();
      const effort = ports.effort.esfuerzoDe('grok', model);
      const hooks = { onChild, onStage, isAborted, onActivity, onQuoted };
      const running = provider.run({ ...run, modelId: model, effort, readOnly, ...hooks });
      // The provider's promise is not cancelled when `halted` wins. It runs on, and a later
      // rejection has already been handled by the race.
      const result = await Promise.race([running, halted]);
      // Asked even when the provider won, since a killed child may still let it return some
      // partial text.
      return isAborted() || result.aborted
        ? stopped(readOnly, result.actions)
        : answered({ ...result, text: withoutSecrets(result.text ?? '', tokensOf(env, lease)) });
    } catch (failure) {
      // The failure is read before the stop is considered, because a stopped turn also has to tell
      // which actions were done.
      const { error = '', ...result } = failed(failure, readOnly);
      if (isAborted()) return stopped(readOnly, result.actions);
      return { ...result, error: withoutSecrets(error, secretsOf(env, lease)) };
    } finally {
      if (reqId) removeRun(reqId, entry);
    }
  }

  return {
    async grokRun(run) {
      // No result means that the turn never ran, as when it was stopped while waiting, and it then
      // counts as aborted.
      const result = await ports.slots.withSlot('grok', run, (_occupy, keep) => keep(runTurn(run)));
      return result ?? { text: '', tokens: 0, aborted: true };
    },
    grokSinSesion,
  };
}
