// Leasing a credential of the accounts service, for one turn or for the whole process.
import { attemptAsync, codeOf } from '../../../base/answer.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { isServiceDown } from '../../failures/quota.ts';
import { accountsPageOf } from '../../failures/wording.ts';
import { houseName } from '../../houses.ts';
import { normalizeProvider, providerForModel } from '../../providers.ts';
import type { ModelId, Provider, ProviderCredential } from '../../records.ts';
import {
  _subscriptionRuntime,
  credencialDeProveedor,
  guardaCredencial,
  inTurnScope,
  olvidaCredencial,
  sesionSuscripcion,
} from '../turn-scope.ts';
import type { ServiceClient } from './client.ts';
import { isFresh, normalizeCredential, withLife } from './credential.ts';
import { createInstallation, type InstallationPorts } from './installation.ts';
import { requireKey } from './key.ts';
import { createProviderLocks, type ProviderLocks } from './locks.ts';
import { createPrivateFiles, type PrivateFiles } from './private-files.ts';
import type { ServiceSettings } from './settings.ts';
import { createTurnScopes, refuseEndedTurn, type TurnScopes } from './turns.ts';

const ATTEMPTS = 3;
const NO_ACCOUNT_CODE = 'zuv_s4_none';
/** The page takes its beginning for a passing failure, and tries again by itself. */
const SERVICE_DOWN =
  'No se pudo hablar con la API de suscripciones: las cuentas de Redezod están activadas, pero su servicio no está en ' +
  'marcha. Arráncalo, espera a que vuelva o desactiva esas cuentas.';
const COMPATIBLE_HOUSES: Provider[] = ['kimi', 'glm', 'qwen', 'minimax'];
const WITH_FILES: Provider[] = ['codex', 'grok', 'meta'];

export interface LeasesPorts extends InstallationPorts {
  client: Pick<ServiceClient, 'requestCredential'>;
  settings: Pick<ServiceSettings, 'activeKey'>;
}

export interface Leases extends ProviderLocks, TurnScopes, PrivateFiles {
  /**
   * Leases, installs and stores a credential; without `force` a fresh one that is held will do. The caller holds the
   * provider's lock. When the request fails, its `ClientError` says that the turn is safe to replay.
   */
  subscriptionsCredential(
    provider: string,
    force?: boolean,
    accountId?: number | string,
    estricta?: boolean,
  ): Promise<ProviderCredential>;
  /** A forced lease for the model's provider; false while the service is off. The caller holds the lock. */
  prepareSubscriptionCredential(
    model: ModelId,
    accountId?: number | string,
    estricta?: boolean,
  ): Promise<ProviderCredential | false>;
  /** Renews the current turn's credential when it has a minute or less to live. Takes the lock, and never rejects. */
  aseguraCredencialFresca(): Promise<void>;
  /** Removes what a lease wrote in the current base folder. Never throws. */
  clearSubscriptionCredentialFiles(provider: Provider): void;
  /** Removes the files and credentials of Codex, Grok and Meta outside turns, each under its lock. */
  clearAllSubscriptionCredentialFiles(): Promise<void>;
  /** Forgets every process-wide credential at once, with its files. Running turns keep their own. */
  dropSharedCredentials(): void;
}

export function createLeases(context: MainContext, ports: LeasesPorts): Leases {
  const { clock, endpoints } = context.services;
  const locks = createProviderLocks();
  const files = createPrivateFiles(context);
  const { install, clearSubscriptionCredentialFiles } = createInstallation(context.profile, files, ports);

  function noAccountSentence(provider: Provider): string {
    const page = accountsPageOf(endpoints.accountsService);
    return `No hay ninguna cuenta de ${houseName(provider)} conectada en Redezod (${page}): conéctala allí y vuelve a intentarlo.`;
  }

  async function request(provider: Provider, key: string, accountId: number | string, estricta: boolean) {
    try {
      return await ports.client.requestCredential(provider, key, ATTEMPTS, accountId, estricta);
    } catch (failure) {
      const error = Object.assign(failure as Error, { safeToReplay: true, hadAction: false });
      if (codeOf(error) === NO_ACCOUNT_CODE && COMPATIBLE_HOUSES.includes(provider)) {
        Object.assign(error, { message: noAccountSentence(provider), needsUser: true });
      }
      if (isServiceDown(error)) Object.assign(error, { message: SERVICE_DOWN, needsUser: true });
      throw error;
    }
  }

  /**
   * Refuses a lease that comes too late. A turn may finish with what it asked for, but nothing else outlives the
   * settings under which it was leased.
   */
  function refuseLateLease(provider: Provider, key: string): void {
    refuseEndedTurn();
    if (sesionSuscripcion()?.provider === provider) return;
    if (requireKey(ports.settings.activeKey()) !== key) throw new Error('credential_unavailable');
  }

  async function lease(provider: Provider, key: string, accountId: number | string = 0, estricta = false) {
    refuseEndedTurn();
    const answer = await request(provider, key, accountId, estricta);
    // Nothing waits from here on, so what is checked now still holds when the credential is stored.
    refuseLateLease(provider, key);
    const credential = withLife(normalizeCredential(answer), clock.now());
    install(credential);
    guardaCredencial(provider, credential);
    return credential;
  }

  const subscriptionsCredential: Leases['subscriptionsCredential'] = async (name, force, accountId, estricta) => {
    const key = requireKey(ports.settings.activeKey());
    const provider = normalizeProvider(name);
    const held = force ? null : credencialDeProveedor(provider);
    return held && isFresh(held, clock.now()) ? held : lease(provider, key, accountId, estricta);
  };

  function dropShared(provider: Provider): void {
    inTurnScope(null, () => {
      clearSubscriptionCredentialFiles(provider);
      olvidaCredencial(provider);
    });
  }

  return {
    ...locks,
    ...files,
    ...createTurnScopes(context),
    subscriptionsCredential,
    clearSubscriptionCredentialFiles,
    async prepareSubscriptionCredential(model, accountId, estricta) {
      const key = ports.settings.activeKey();
      return key !== '' && lease(normalizeProvider(providerForModel(model)), key, accountId, estricta);
    },
    async aseguraCredencialFresca() {
      const scope = sesionSuscripcion();
      if (!scope?.cred || isFresh(scope.cred, clock.now())) return;
      const { provider, cred } = scope;
      await attemptAsync(() =>
        locks.withProviderLock(provider, () => subscriptionsCredential(provider, true, cred.account_id)),
      );
    },
    async clearAllSubscriptionCredentialFiles() {
      for (const provider of WITH_FILES) await locks.withProviderLock(provider, () => dropShared(provider));
    },
    dropSharedCredentials() {
      for (const provider of _subscriptionRuntime.keys()) dropShared(provider);
    },
  };
}
