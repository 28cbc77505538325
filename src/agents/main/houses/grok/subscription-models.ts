// The models that xAI serves to a leased Grok account.
import type { GrokAccount } from '../../../../accounts/main/ports.ts';
import { isFresh, normalizeCredential, withLife } from '../../../../accounts/main/service/credential.ts';
import { createServiceClient } from '../../../../accounts/main/service/index.ts';
import { credencialDeProveedor } from '../../../../accounts/main/turn-scope.ts';
import type { ProviderCredential } from '../../../../accounts/records.ts';
import { attemptAsync, messageOf } from '../../../../base/answer.ts';
import { MINUTE } from '../../../../base/durations.ts';
import { isRecord, parseJson, recordOf, textEntries, textOf } from '../../../../base/json.ts';
import { MiB } from '../../../../base/sizes.ts';
import { ZUV_UA } from '../../../../base/user-agent.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import { waits } from '../../../waits.ts';
import type { GrokHousePorts } from './index.ts';

/** The address of the list, on the credential's own server: nobody else may see its headers. */
export function grokModelsUrl(apiBase: string): URL {
  const { protocol, origin, pathname } = new URL(apiBase);
  if (protocol !== 'https:') throw new Error('grok models endpoint rejected');
  return new URL(`${origin}${pathname.replace(/\/?$/, '/')}models`);
}

/**
 * Takes a bare array or one under data, whose entries are texts or records with an id. Blank ids
 * are dropped and the prefix is not doubled: ' a ' and 'grok:a' both become 'grok:a'. Any other
 * answer gives an empty list.
 */
function idsIn(answer: unknown): string[] {
  const list = Array.isArray(answer) ? answer : recordOf(answer).data;
  const ids = (Array.isArray(list) ? list : []).map((entry) => textOf(isRecord(entry) ? entry.id : entry).trim());
  return ids.filter(Boolean).map((id) => (id.startsWith('grok:') ? id : `grok:${id}`));
}

export function createSubscriptionModels(
  context: MainContext,
  ports: Pick<GrokHousePorts, 'accounts'>,
): GrokAccount['subscriptionModels'] {
  const { clock, https, endpoints, version } = context.services;
  const client = createServiceClient(context);
  /** A credential for listing alone: no program ever gets it, so it disturbs no turn. */
  let _grokListCred: { credential: ProviderCredential; key: string } | undefined;
  /** The time before which no other one is asked for. */
  let _grokListEspera = 0;

  async function leaseForListing(key: string): Promise<ProviderCredential | undefined> {
    if (clock.monotonic() < _grokListEspera) return undefined;
    // The wait is set before the request, so a second call during it gets undefined instead of
    // asking again. Success clears it; a failure leaves the rest of the minute to run. The
    // monotonic clock keeps it independent of changes to the system time.
    _grokListEspera = clock.monotonic() + MINUTE;
    try {
      const answer = await client.requestCredential('grok', key, 1);
      const credential = withLife(normalizeCredential(answer), clock.now());
      _grokListCred = { credential, key };
      _grokListEspera = 0;
      return credential;
    } catch (failure) {
      console.error('[grok] lista de modelos: no se pudo obtener credencial de listado —', messageOf(failure));
      return undefined;
    }
  }

  async function credentialFor(key: string): Promise<ProviderCredential | undefined> {
    // The stored credential counts only for the key it was leased with, so a switch of account
    // does not list with the former one.
    const listing = _grokListCred?.key === key ? _grokListCred.credential : null;
    const held = [credencialDeProveedor('grok'), listing];
    // The turn's own credential comes first, then the stored one, and a new lease is requested
    // only when neither is fresh.
    return held.find((credential) => credential && isFresh(credential, clock.now())) ?? leaseForListing(key);
  }

  async function grokModelsJson(url: URL, headers: Record<string, string>): Promise<unknown> {
    const response = await attemptAsync(() =>
      https({
        url: url.href,
        headers: { ...headers, Accept: 'application/json', 'User-Agent': ZUV_UA(version) },
        timeoutMs: waits.grokSubscriptionModels,
        maxBytes: 2 * MiB,
      }),
    );
    // A status outside 200 to 299 gives null, which idsIn turns into no models.
    return response && response.status >= 200 && response.status < 300 ? parseJson(response.body.toString()) : null;
  }

  async function grokSubscriptionModels(): Promise<string[]> {
    const key = ports.accounts().settings.activeKey();
    // Without an active key or a credential the empty record leaves both fields undefined, and the
    // list is empty without a request.
    const { api_base, headers } = (key && (await credentialFor(key))) || {};
    if (!api_base || !headers) return [];
    const url = grokModelsUrl(api_base);
    // The leading dots make the comparison run on whole labels: for site.org, both site.org and
    // api.site.org match, but mysite.org does not.
    if (!`.${url.hostname}`.endsWith(`.${new URL(endpoints.xaiWeb).hostname}`))
      console.error('[grok] lista de modelos en un host inesperado:', url.hostname);
    return idsIn(await grokModelsJson(url, Object.fromEntries(textEntries(headers))));
  }

  // Failures such as a base address that is not https end here in the log, so the caller gets an
  // empty list rather than a rejection.
  return async () => {
    try {
      return (await grokSubscriptionModels()).map((id) => ({ id }));
    } catch (failure) {
      console.error('[grok] lista de modelos por suscripción:', messageOf(failure));
      return [];
    }
  };
}
