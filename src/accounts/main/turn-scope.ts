// Each turn's own credential, carried through every asynchronous step of the turn and seen by no other.
import { AsyncLocalStorage } from 'node:async_hooks';
import { basename, join } from 'node:path';
import type { CliHouse, Provider, ProviderCredential } from '../records.ts';

export interface TurnScope {
  /** The provider of the turn's model. */
  readonly provider: Provider;
  /** The credential, written by `accounts`: null before the lease, and after a renewal or rotation has dropped it. */
  cred: ProviderCredential | null;
  /** The folder for the CLIs' credential files. The first write creates it, and the end of the turn removes it. */
  readonly dir: string;
  /** Work that outlives its turn still sees the scope, but `dir` may by now be another turn's. */
  ended?: true;
}

const CLI_HOUSES: CliHouse[] = ['claude', 'codex', 'grok'];

const _subscriptionScope = new AsyncLocalStorage<TurnScope | null>();

/** Leases made outside any turn, or inside the turn of another provider. */
export const _subscriptionRuntime = new Map<Provider, ProviderCredential>();

export const subscriptionsFolder = (profile: string): string => join(profile, 'subscriptions-runtime');

export const turnsFolder = (profile: string): string => join(subscriptionsFolder(profile), 'turnos');

export function createTurnScope(profile: string, provider: Provider, reqId?: string): TurnScope {
  const name = reqId ? reqId.replace(/[^\w-]/g, '_') : 'sin-id';
  return { provider, cred: null, dir: join(turnsFolder(profile), name) };
}

/**
 * Runs `work` in that scope, or with null in none. A stored callback runs in the scope of whoever calls it, so a
 * queue keeps the `sesionSuscripcion()` of the turn that joined it and comes back through here.
 */
export function inTurnScope<T>(scope: TurnScope | null, work: () => T): T {
  return _subscriptionScope.run(scope, work);
}

export function sesionSuscripcion(): TurnScope | null {
  return _subscriptionScope.getStore() ?? null;
}

/** Where credential files go now. */
export function baseSuscripciones(profile: string): string {
  return sesionSuscripcion()?.dir ?? subscriptionsFolder(profile);
}

function scopeOf(provider: Provider): TurnScope | null {
  const scope = sesionSuscripcion();
  return scope?.provider === provider ? scope : null;
}

/** A turn of that provider never falls back to the process-wide credential, not even while it has none. */
export function credencialDeProveedor(provider: Provider): ProviderCredential | null {
  const scope = scopeOf(provider);
  return scope ? scope.cred : (_subscriptionRuntime.get(provider) ?? null);
}

export function guardaCredencial(provider: Provider, credential: ProviderCredential): void {
  const scope = scopeOf(provider);
  if (scope) scope.cred = credential;
  else _subscriptionRuntime.set(provider, credential);
}

export function olvidaCredencial(provider: Provider): void {
  const scope = scopeOf(provider);
  if (scope) scope.cred = null;
  else _subscriptionRuntime.delete(provider);
}

export function subscriptionProviderIsActive(provider: Provider | ''): boolean {
  return provider !== '' && credencialDeProveedor(provider) !== null;
}

export function subscriptionProviderForCommand(command: string): CliHouse | '' {
  const name = basename(command).toLowerCase();
  return CLI_HOUSES.find((house) => name.includes(house)) ?? '';
}
