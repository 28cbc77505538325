// The copy of the accounts key in the macOS keychain, from which the local web server starts cloud turns.
import type { MainContext } from '../../../bridge/main/context.ts';
import type { KeyMirror, SubscriptionsState } from '../service/settings.ts';

export interface CloudSources {
  estado(): SubscriptionsState;
  /** The system text that a local turn would get. */
  texto(language: 'SPANISH' | 'ENGLISH'): string;
  docs(): string[];
  /** What of that text holds only on the owner's Mac. */
  quita(): string[];
}

export interface CloudKeyMirror extends KeyMirror {
  /** Once, when the engine starts on the local platform. */
  arranca(sources: CloudSources): void;
}

export function createKeyMirror(_context: MainContext): CloudKeyMirror {
  return { invalida() {}, clave() {}, arranca() {} };
}
