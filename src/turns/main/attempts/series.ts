// The attempts of one turn: what they share, what each leaves behind, and what may follow a failed one.
import type { CredentialCopy } from '../../../accounts/main/policy/credential-views.ts';
import {
  agentKeyOf,
  type CredentialSnapshot,
  conversationKey,
  SUBSCRIPTION_ROTATION_MAX,
} from '../../../accounts/main/policy/index.ts';
import { olvidaCredencial } from '../../../accounts/main/turn-scope.ts';
import type { ModelId, Provider } from '../../../accounts/records.ts';
import type { ClaudeResumeEntry } from '../../../agents/main/continuation/index.ts';
import type { RunEffects } from '../../../agents/records.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { hasActed, type Turn, type TurnFailure } from '../turn.ts';
import type { AttemptsPorts } from './ports.ts';

/** Lives as long as the turn. Account 0 is unknown, or in a request the service's choice. */
export interface Series {
  readonly context: MainContext;
  readonly ports: AttemptsPorts;
  readonly turn: Turn;
  readonly provider: Provider;
  readonly model: ModelId;
  readonly chat: string;
  readonly agentKey: string;
  /** The account that holds the thread of a Codex turn which a restart cut. */
  readonly pin: number;
  /** What this agent had set aside before the turn began. */
  readonly setAsideEarlier: ReadonlySet<string>;
  /** The accounts that are not to be chosen again. */
  readonly attempted: Set<string>;
  /** Asked for by name. */
  readonly requested: Set<string>;
  /** Lost their session again after the agent had set them aside. No relay goes back to them. */
  readonly lostAgain: Set<string>;
  /** For each account that the provider called spent, when its limit lifts; 0 where that was not said. */
  readonly liftTimes: number[];
  /** What an account was told that has quota left, but was asked too often. */
  busy?: string;
  /** Grows with the listing, so that every account gets its try. */
  cap: number;
  used: number;
  givenBack: number;
  /** An attempt acted, so the next ones only go on in its session. */
  resuming: boolean;
  /** Ending all runs leaves no stop mark, only this. */
  waitWasEnded: boolean;
}

/** Filled in as the attempt gets on. */
export interface Attempt {
  /** The one asked for, and after the lease the one served. */
  account: number;
  /** No account could be leased. The walk over them has already marked the spent ones. */
  deLease?: true;
  /** The lease brought a credential that the provider has refused twice, so nothing was run. */
  repeated?: true;
  /** Claude only. */
  snapshot?: CredentialSnapshot | null;
}

export interface FailedAttempt extends Attempt {
  failure: TurnFailure;
  credential: CredentialCopy | null;
}

export interface NextAttempt {
  next: number;
  /** The failed attempt does not count against the cap. */
  refund?: true;
  /** The next one goes on in this session of the CLI instead of starting over. */
  resume?: ClaudeResumeEntry;
  /** Shown to the user meanwhile. */
  summary?: string;
}

export type Decision = NextAttempt | { fail: TurnFailure } | { stopped: RunEffects };

export function openSeries(context: MainContext, ports: AttemptsPorts, turn: Turn, provider: Provider): Series {
  const agentKey = agentKeyOf(turn.convId, turn.messages);
  const setAsideEarlier = ports.policy.apartadasPorSesion(provider, agentKey);
  return {
    context,
    ports,
    turn,
    provider,
    model: turn.model ?? '',
    chat: conversationKey(turn.convId),
    agentKey,
    pin: ports.continuation.cuentaTrasReinicioCodex(provider, turn.reqId, turn.ctxTail),
    setAsideEarlier,
    attempted: new Set(setAsideEarlier),
    requested: new Set(),
    lostAgain: new Set(),
    liftTimes: [],
    cap: SUBSCRIPTION_ROTATION_MAX,
    used: 0,
    givenBack: 0,
    resuming: false,
    waitWasEnded: false,
  };
}

export function dropCredential({ ports, provider }: Series): void {
  ports.leases.clearSubscriptionCredentialFiles(provider);
  olvidaCredencial(provider);
}

/** A failure that does not say otherwise may have acted. */
export const didSomething = (effects: RunEffects): boolean => effects.safeToReplay !== true || hasActed(effects);
