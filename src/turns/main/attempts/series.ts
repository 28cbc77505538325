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

/** What the attempts of a turn share. Account 0 is unknown, or in a request the service's choice. */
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
  /** The accounts that were asked for by name. */
  readonly requested: Set<string>;
  /** The accounts that lost their session again after the agent had set them aside. No relay goes back to them. */
  readonly lostAgain: Set<string>;
  /** When the limit of each account lifts that the provider called spent; 0 where that was not said. */
  readonly liftTimes: number[];
  /** What an account was told that has quota left, but was asked too often. */
  busy?: string;
  /** How many attempts the turn has. It grows with the listing, so that every account gets its try. */
  cap: number;
  used: number;
  givenBack: number;
  /** Whether the next attempts only go on in the session of one that acted. */
  resuming: boolean;
  /** Ending all runs leaves no stop mark, only this. */
  waitWasEnded: boolean;
}

/** What is known of an attempt. It is filled in as the attempt gets on. */
export interface Attempt {
  /** The account that was asked for, and after the lease the one that was served. */
  account: number;
  /** No account could be leased. The walk over them has already marked the spent ones. */
  deLease?: true;
  /** The lease brought a credential that the provider has refused twice, so nothing was run. */
  repeated?: true;
  /** The credential that it ran with. Claude only. */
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

/** Whether an attempt may have acted: one whose failure does not say otherwise may have. */
export const didSomething = (effects: RunEffects): boolean => effects.safeToReplay !== true || hasActed(effects);
