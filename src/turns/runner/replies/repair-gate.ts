// Whether a reply that does not count is sent back to its agent at once, or goes to the user as it is.

import { AUTO_CHAIN_MAX } from '../../../outcome/ports.ts';
import { MAX_REPAIR_ATTEMPTS, PROMISES_MORE } from '../../../outcome/repairs.ts';
import type { Verdict } from '../../../outcome/reply-outcome.ts';

/** The work only has to go on: nothing of it is wrong, so nothing is done again. */
export function asksToGoOn({ ok, issues, _countPending }: Verdict): boolean {
  return !ok && (_countPending === true || (issues.length === 1 && issues[0]?.includes(PROMISES_MORE) === true));
}

export interface RepairFacts {
  verdict: Verdict;
  /** Every task left waits on the user. */
  waitsOnUser: boolean;
  /** The agent's program did something. */
  hasToolActions: boolean;
  /** Its directives did something. */
  hasAppActions: boolean;
  safeToReplay: boolean | undefined;
  /** How often this chat's reply was sent back already. */
  repairs: number;
  /** How many turns in a row the application has started by itself. */
  autoTurns: number;
}

export function isSentBack(facts: RepairFacts): boolean {
  const { verdict, waitsOnUser, hasToolActions, hasAppActions, safeToReplay, repairs, autoTurns } = facts;
  if (verdict.ok || waitsOnUser || repairs >= MAX_REPAIR_ATTEMPTS) return false;
  if (verdict._emptyOnly && hasToolActions) return false;
  if (!asksToGoOn(verdict) && (hasAppActions || safeToReplay === false)) return false;
  return verdict._countPending === true || autoTurns < AUTO_CHAIN_MAX;
}
