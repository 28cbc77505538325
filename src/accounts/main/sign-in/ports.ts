import type { Secrets } from '../../../vault/main/index.ts';
import type { AgentClis, GrokAccount, WebSignIn } from '../ports.ts';

export interface SignInPorts {
  secrets: Pick<Secrets, 'files' | 'readEncStore' | 'writeEncStore'>;
  clis: Pick<
    AgentClis,
    'spawn' | 'segadoInmediato' | 'hasBarrier' | 'esperaActualizacion' | 'ensureRuntime' | 'ensureCodex'
  >;
  grok: Pick<GrokAccount, 'authInfo'>;
  /** Used in web mode alone. */
  web: WebSignIn;
}
