// Whether a failure means that an account is spent, and whether another account may be tried.
import { isRecord, numberOf, recordOf } from '../../base/json.ts';
import { FAILURE_TEXT_MAX } from './diagnostic.ts';

/** A failure of a request to the accounts service. */
export interface ClientError extends Error {
  code: string;
  /** 0 when there was no HTTP status. */
  status: number;
  /** The same request may succeed later. */
  transitorio: boolean;
  /** The answer never arrived or arrived unusable. Never a verdict of the service, so never a spent quota. */
  transporte?: boolean;
  /** A masked piece of the body or of the connection's error. A body never enters the message. */
  detalle?: string;
  /** It comes again until the user has done what it says. */
  needsUser?: boolean;
  /** Both set by a lease: nothing has run yet. */
  safeToReplay?: boolean;
  hadAction?: boolean;
}

/** The service's code for an account that has used up its quota. */
export const EXHAUSTED_CODE = 'zuv_s4_cupo';

/** A verdict on the account, not on the model: another ChatGPT account may serve it. */
export const CUENTA_NO_SIRVE_MODELO = /\bmodel\b.{0,40}is not supported when using Codex with a Chat\s*GPT account/i;

const anyOf = (...patterns: RegExp[]) => new RegExp(patterns.map(({ source }) => source).join('|'), 'i');

const RATE_LIMIT = /rate.?limit/;
const TEMPORARY = anyOf(
  RATE_LIMIT,
  /temporarily limiting requests/,
  /(?:token|request)s? per (?:minute|second)/,
  /throughput|context (?:length|window)|maximum context|input token limit/,
);
const SPENT = anyOf(
  // Of mere throttling, the Claude CLI says that it is "not your usage limit".
  /insufficient quota|session limit|(?<!not your )usage limit|quota (?:is )?(?:exceeded|exhausted)/,
  // Each search ends at the next "hit your", which keeps a line full of them linear.
  /hit your(?:(?!hit your).)*?limit/,
  /reached your (?:(?:Fable|Opus|Claude|usage|weekly|session) )?limit/,
  /(?:weekly|\d hour) limit reached|out of (?:extra )?usage/,
);
const NOT_TEMPORARY = anyOf(SPENT, /billing|credit balance/);
const ACCOUNT_VERDICT = anyOf(SPENT, CUENTA_NO_SIRVE_MODELO, /exceeded (?:your )?current quota/);
const THROTTLED = anyOf(RATE_LIMIT, /at capacity|resource exhausted|token limit|too many requests/);

const WORD_FIELDS = ['message', 'code', 'type', 'error', 'result', 'detail', 'details', 'cause', 'providerDiagnostic'];
const DEEPEST_RECORD = 4;

export const esEstadoTransitorio = (status: number): boolean => status >= 500 || [408, 425, 429].includes(status);

export const isTransportError = (failure: unknown): boolean => recordOf(failure).transporte === true;

/** Whether nobody listens at the service's address. That is an answer: no further account or wait can mend it. */
export const isServiceDown = (failure: unknown): boolean =>
  isTransportError(failure) && recordOf(failure).code === 'ECONNREFUSED';

function statusOfFailure(failure: unknown): number {
  const { status, providerStatus } = recordOf(failure);
  return numberOf(status || providerStatus);
}

/** The service's verdict that the account is exhausted. */
export function esCupo(failure: unknown): boolean {
  return recordOf(failure).code === EXHAUSTED_CODE && [503, 429].includes(statusOfFailure(failure));
}

function textsOf(value: unknown, depth: number, seen: Set<unknown>): string[] {
  if (typeof value === 'string') return [value];
  if (!isRecord(value) || depth > DEEPEST_RECORD || seen.has(value)) return [];
  seen.add(value);
  return WORD_FIELDS.flatMap((field) => textsOf(value[field], depth + 1, seen));
}

function endsOf(text: string): string {
  const half = FAILURE_TEXT_MAX / 2;
  return text.length > FAILURE_TEXT_MAX ? `${text.slice(0, half)}\n${text.slice(-half)}` : text;
}

/** The words of a failure, so that usage_limit, usage-limit and usageLimit all read alike. */
export function quotaDiagnostic(failure: unknown): string {
  return endsOf(textsOf(failure, 0, new Set()).join(' '))
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replace(/[_.-]+/g, ' ');
}

/**
 * What the provider said, where a failure keeps that apart. Its message is then our own sentence, and proves nothing:
 * the one about a limit would make every throttled account a spent one.
 */
function evidenceIn(failure: unknown): unknown {
  const { providerDiagnostic, providerStatus } = recordOf(failure);
  const isKeptApart = providerDiagnostic !== undefined || providerStatus !== undefined;
  return isKeptApart ? { providerDiagnostic, providerStatus } : failure;
}

/**
 * Whether a failure speaks of a quota. With `claro`: this account is spent and may be marked so. Without: trying
 * another account may help.
 */
export function quotaVerdict(failure: unknown, { claro = false }: { claro?: boolean } = {}): boolean {
  if (!failure || isTransportError(failure)) return false;
  if (esCupo(failure)) return true;
  const evidence = evidenceIn(failure);
  const words = quotaDiagnostic(evidence);
  if (TEMPORARY.test(words) && !NOT_TEMPORARY.test(words)) return !claro;
  if (ACCOUNT_VERDICT.test(words)) return true;
  return !claro && (statusOfFailure(evidence) === 429 || THROTTLED.test(words));
}

/** Whether the provider is only busy for a moment, or was asked too often. The account's quota is not used up. */
export const isThrottling = (failure: unknown): boolean =>
  quotaVerdict(failure) && !quotaVerdict(failure, { claro: true });

/** Whether another account may repeat the turn. That needs the failure's own word that nothing was done. */
export function quotaRotationAllowed(failure: unknown, alreadyRetried = false): boolean {
  const { safeToReplay, hadAction, actions } = recordOf(failure);
  const acted = hadAction === true || (Array.isArray(actions) && actions.length > 0);
  return !alreadyRetried && safeToReplay === true && !acted && quotaVerdict(failure);
}
