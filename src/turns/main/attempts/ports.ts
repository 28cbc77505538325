/*
 * Types the single object through which the attempts of a turn reach the runner, the accounts side
 * and the agents' continuation and latency. It has no code at run time; it narrows each of those
 * down to the members the attempts may call.
 */
import type { Wording } from '../../../accounts/failures/wording.ts';
import type { SessionPolicy } from '../../../accounts/main/policy/index.ts';
import type { Quota } from '../../../accounts/main/quota/index.ts';
import type { Leases, ServiceSettings } from '../../../accounts/main/service/index.ts';
import type { Continuation } from '../../../agents/main/continuation/index.ts';
import type { Latency } from '../../../agents/main/latency.ts';
import type { Road } from '../turn.ts';
import type { TwoModels } from '../two-models/index.ts';

export interface AttemptsPorts {
  /** Runs the turn once, with whatever credential the scope holds. */
  runTurn: Road;
  twoModels: Pick<TwoModels, 'orderFor'>;
  settings: Pick<ServiceSettings, 'activeKey'>;
  leases: Pick<Leases, 'withProviderLock' | 'prepareSubscriptionCredential' | 'clearSubscriptionCredentialFiles'>;
  /**
   * Omit works the other way round from Pick: a member added to Quota later is open to the
   * attempts unless it is listed here.
   */
  quota: Omit<Quota, 'usoDeToken' | 'cuentaServidaUtil' | 'escribeDisponibilidad' | 'ultimaDisponibilidad'>;
  policy: Omit<SessionPolicy, 'sugiereCuenta' | 'tomaCuentaSugerida'>;
  wording: Pick<Wording, 'mensajeSesionSuscripcion' | 'allSpentMsg'>;
  continuation: Pick<Continuation, 'resumeEntry' | 'setResumeEntry' | 'reanudaT1Posible' | 'cuentaTrasReinicioCodex'>;
  latency: Pick<Latency, 'marca'>;
}
