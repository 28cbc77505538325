/*
 * Puts a turn through its real attempts while scripted steps play the runs of the agent.
 * `openAttempts` sets the waits, starts an accounts service with the listed accounts and hands
 * `createAttempts` a router that takes the next step at each run. `start` sends the turn through
 * the lease queue and notes the account behind each run; `run` does the same and waits for the
 * end. Turns on one bench share its world, service and accounts.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { credencialDeProveedor } from '../src/accounts/main/turn-scope.ts';
import { waits as accountWaits } from '../src/accounts/waits.ts';
import { markStopped } from '../src/agents/main/running-turns.ts';
import type { RunProgress } from '../src/agents/records.ts';
import { HOUR } from '../src/base/durations.ts';
import { createAttempts } from '../src/turns/main/attempts/index.ts';
import {
  type FailureFlags,
  type Turn,
  type TurnFailure,
  type TurnOutcome,
  turnFailure,
} from '../src/turns/main/turn.ts';
import { waits } from '../src/turns/waits.ts';
import { type House, MODELS, openAgentWork } from './agent-work.ts';
import { manualClock } from './clock.ts';
import { type StandinAccount, startAccountsService } from './standins/accounts.ts';
import { turnOf } from './turns.ts';
import { createWorld } from './world.ts';

/**
 * Flags for `fails`: the run has already acted, so it is not safe to replay.
 */
export const ACTED = { actions: ['npm test'], hadAction: true, safeToReplay: false };

/** One run of the router. */
export type Step = (turn: Turn) => Partial<TurnOutcome> | Promise<Partial<TurnOutcome>>;

export const answers: Step = () => ({ text: 'Done.' });

/** Unless the flags say otherwise, it did nothing. */
export const fails =
  (message: string, flags?: FailureFlags): Step =>
  () => {
    throw turnFailure(message, { safeToReplay: true, hadAction: false, actions: [], ...flags });
  };

/**
 * The record is changed in place, because its other importers hold the same object. The old values
 * return when the test ends, so this needs a running test.
 */
export function setWaits<Waits extends object>(record: Waits, changes: Partial<Waits>): void {
  const before = { ...record };
  Object.assign(record, changes);
  onTestFinished(() => void Object.assign(record, before));
}

export type ListedAccount = number | Omit<StandinAccount, 'provider'>;

/** The attempts of a turn over the real accounts and the stand-in service, with a scripted router. */
export async function openAttempts(house: House, listed: ListedAccount[]) {
  setWaits(accountWaits, { firstLeaseRetry: 1, secondLeaseRetry: 1, accountRetry: 1, busyAccount: 1 });
  setWaits(waits, { listingRetry: 1, slowService: HOUR });
  const world = createWorld();
  const service = await startAccountsService({
    accounts: listed.map((account) => ({
      provider: house,
      ...(typeof account === 'number' ? { id: account } : account),
    })),
  });
  const { context, accounts, agents } = await openAgentWork(world, service);
  const model = MODELS[house];
  /** Nobody asks for another house. */
  const twoModels = { orderFor: () => undefined };

  /** The last step repeats. `ended` is the outcome, or the failure with its message as `error`. */
  function start(steps: Step[], fields?: Partial<Turn>) {
    const ranOn: number[] = [];
    const progress: RunProgress[] = [];
    const turn = turnOf({ model, convId: 'chat', onProgress: (event) => progress.push(event), ...fields });
    async function runTurn(given: Turn): Promise<TurnOutcome> {
      // The number of earlier runs picks the step, so this comes before the push: with two steps,
      // runs 0 and 1 take one each and run 2 takes the second again.
      const step = steps[ranOn.length] ?? steps.at(-1);
      // The credential is read during the run, within the turn's scope; 0 notes a run without an
      // account.
      ranOn.push(Number(credencialDeProveedor(house)?.account_id ?? 0));
      // Two leases may fall into one millisecond, and a replacement is known by its longer life.
      service.life++;
      return { text: '', tokens: 1, ...(await step?.(given)) };
    }
    const { cuerpoDelTurno } = createAttempts(context, { ...accounts, ...agents, runTurn, twoModels });
    // A rejection becomes a value here. The message of an Error is not enumerable and the spread
    // would drop it, hence the copy by name.
    const ended: Promise<Partial<TurnOutcome & TurnFailure & { error: string }>> = accounts.leases
      .inTurn(house, turn.reqId, () => cuerpoDelTurno(turn))
      .catch((failure) => ({ ...failure, error: failure.message }));
    // Both arrays are live: a test that has not awaited `ended` sees them grow.
    return { ended, ranOn, progress };
  }

  return {
    ...accounts,
    ...agents,
    context,
    world,
    service,
    model,
    twoModels,
    start,
    async run(steps: Step[], fields?: Partial<Turn>) {
      const { ended, ranOn, progress } = start(steps, fields);
      return { ...(await ended), ranOn, progress };
    },
    stop: (reqId = '') => markStopped(manualClock(), reqId),
    asked: (route: string) => service.requests.filter((seen) => seen.route === route).map((seen) => seen.accountId),
    marked: () => [...accounts.quota.saturadasDe(house, model)].map(Number),
    log: () => readFileSync(join(context.profile, 'sesion-diag.log'), 'utf8'),
  };
}

export type AttemptsBench = Awaited<ReturnType<typeof openAttempts>>;
