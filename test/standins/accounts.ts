// The accounts engine on loopback: it lists accounts and leases credentials, and a test can script what goes wrong.
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';
import type { AccountListing, ProviderCounts, SubscriptionAccount } from '../../src/accounts/records.ts';
import type { Fields } from '../../src/base/json.ts';

type Route = 'connect' | 'credential';

/** Connected, not paused and with quota left, unless it says otherwise. */
export interface StandinAccount extends Partial<SubscriptionAccount> {
  id: number;
  provider: string;
  /** Listed as ever, but refused when it is named and passed over when the service chooses. */
  exhausted?: boolean;
  /** Leased each time, in place of a new token. */
  token?: string;
}

/** What the service does with one request. A delay or a gate comes first; nothing else means the usual answer. */
export interface Reply {
  delay?: number;
  /** Holds the answer until `open(gate)`. */
  gate?: string;
  /** The status of `json` or `html`; 200 without it. */
  status?: number;
  json?: unknown;
  html?: string;
  /** Fields laid over the usual answer. */
  change?: Fields;
  /** Cuts the connection. */
  drop?: true;
}

export interface SeenRequest {
  route: string;
  /** The provider and account that were asked for; empty and 0 when the request named none. */
  provider: string;
  accountId: number;
  headers: IncomingHttpHeaders;
}

export interface AccountsService {
  /** The value for `QOR_MODELOS_LOCAL`. */
  readonly origin: string;
  /** The one key that it accepts. This, `accounts` and `life` may be changed at any time. */
  key: string;
  accounts: StandinAccount[];
  /** How long the next credentials live, in seconds. */
  life: number;
  /** Oldest first, from the moment they arrive. */
  readonly requests: SeenRequest[];
  readonly leases: { provider: string; accountId: number; token: string }[];
  /** Whether two `credential` requests of one provider were ever open at once. */
  readonly overlapped: boolean;
  /** One reply for each of the route's next requests, behind those that still wait. */
  script(route: Route, ...replies: (Reply | ReadyMade)[]): void;
  /** Lets every request pass that gate, now and later. */
  open(gate: string): void;
  close(): Promise<void>;
}

const PREFIX = '/wp-json/zuv-s4/v1/';

const refusal = (status: number, code: string, message: string): Reply => ({
  status,
  json: { code, message, data: { status } },
});

const READY_MADE = {
  usual: (): Reply => ({}),
  exhausted: () => refusal(503, 'zuv_s4_cupo', 'La cuenta ha agotado su cupo.'),
  none: () => refusal(404, 'zuv_s4_none', 'No hay ninguna cuenta conectada.'),
  refused: (key: string) => refusal(401, 'zuv_s4_api_auth', `La clave ${key} no es válida.`),
  html: (): Reply => ({ status: 502, html: '<html><body>502 Bad Gateway</body></html>' }),
};

type ReadyMade = keyof typeof READY_MADE;

const listed = ({ id, provider, status = 'conectada', paused = false }: StandinAccount) => ({
  id,
  provider,
  status,
  paused,
  email: `${provider}-${id}@example.com`,
});

function listingOf(all: StandinAccount[]): AccountListing {
  const accounts = all.map(listed);
  const providers: Record<string, ProviderCounts> = {};
  for (const { provider, status, paused } of accounts) {
    const counts = providers[provider] ?? { connected: 0, total: 0, paused: 0 };
    counts.total++;
    if (status === 'conectada') counts.connected++;
    if (paused) counts.paused++;
    providers[provider] = counts;
  }
  return { connected: true, accounts, providers, checked_at: Math.floor(Date.now() / 1000) };
}

/** What each CLI needs beside the token. */
function formOf({ provider, id }: StandinAccount, token: string): Fields {
  const file = (path: string, contents: Fields) => ({ cli_file: { path, contents } });
  switch (provider) {
    case 'claude':
      return { env: { CLAUDE_CODE_OAUTH_TOKEN: token } };
    case 'codex':
      return {
        env: { CODEX_ACCESS_TOKEN: token },
        api_base: 'https://chatgpt.invalid/backend-api/codex',
        headers: { 'chatgpt-account-id': `chatgpt-${id}` },
      };
    case 'grok':
      return file('~/.grok/auth.json', { access_token: token });
    case 'meta':
      return file('~/.config/muse/auth.json', { providers: { meta: { access_token: token } } });
    default:
      return { api_base: `https://${provider}.invalid/anthropic` };
  }
}

function send(response: ServerResponse, { status = 200, json, html }: Reply): void {
  response.writeHead(status, { 'Content-Type': `${html ? 'text/html' : 'application/json'}; charset=UTF-8` });
  response.end(html ?? JSON.stringify(json));
}

/** Serves a bench or a tool, which must `close()` it. */
export async function serveAccounts(
  options: Partial<Pick<AccountsService, 'accounts' | 'key' | 'life'>> = {},
): Promise<AccountsService> {
  const scripts = new Map<string, (Reply | ReadyMade)[]>();
  const gates = new EventTarget();
  const opened = new Set<string>();
  const asking = new Set<SeenRequest>();

  function credentialOf(account: StandinAccount): Fields {
    const { provider, id, email } = listed(account);
    const head = provider === 'claude' ? 'sk-ant-oat01' : provider;
    const token = account.token ?? `${head}-account${id}-${randomBytes(20).toString('hex')}`;
    service.leases.push({ provider, accountId: id, token });
    // No `expires_at`: a life that counts from now holds on a hand-driven clock too.
    return {
      provider,
      access_token: token,
      account: { id, email },
      expires_in: service.life,
      ...formOf(account, token),
    };
  }

  function usualReply({ route, provider, accountId }: SeenRequest, key: string, change?: Fields): Reply {
    if (key !== service.key) return READY_MADE.refused(key);
    if (route === 'connect') return { json: { ...listingOf(service.accounts), ...change } };
    if (route !== 'credential') return refusal(404, 'rest_no_route', 'No existe esa ruta.');
    const candidates = service.accounts.filter((account) => {
      const { id, status, paused } = listed(account);
      return account.provider === provider && status === 'conectada' && !paused && (!accountId || id === accountId);
    });
    const chosen = candidates.find(({ exhausted }) => !exhausted);
    if (chosen) return { json: { ...credentialOf(chosen), ...change } };
    return candidates.length > 0 ? READY_MADE.exhausted() : READY_MADE.none();
  }

  const server = createServer(async ({ url = '', headers }, response) => {
    const { pathname, searchParams: query } = new URL(url, service.origin);
    const route = pathname.replace(PREFIX, '');
    const request = { route, provider: query.get('provider') ?? '', accountId: Number(query.get('id')), headers };
    const key = headers.authorization?.replace('Bearer ', '') ?? '';
    service.requests.push(request);
    service.overlapped ||= [...asking].some(({ provider }) => provider === request.provider);
    if (route === 'credential') asking.add(request);
    response.on('close', () => asking.delete(request));

    const next = scripts.get(route)?.shift() ?? 'usual';
    const reply = typeof next === 'string' ? READY_MADE[next](key) : next;
    // The answer never leaves in the step in which the request came, or two sent together could not be seen to overlap.
    await new Promise((resolve) => (reply.delay ? setTimeout(resolve, reply.delay).unref() : setImmediate(resolve)));
    if (reply.gate && !opened.has(reply.gate)) await once(gates, reply.gate);
    asking.delete(request);
    if (reply.drop) response.destroy();
    else send(response, reply.html || 'json' in reply ? reply : usualReply(request, key, reply.change));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');

  const service = {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    // The key is as short as one can be: no mask for long words would hide it.
    key: `zuv_${randomBytes(10).toString('hex')}`,
    accounts: [
      { id: 1, provider: 'claude' },
      { id: 2, provider: 'codex' },
    ] as StandinAccount[],
    life: 3600,
    ...options,
    requests: [] as AccountsService['requests'],
    leases: [] as AccountsService['leases'],
    overlapped: false,
    script(route: Route, ...replies: (Reply | ReadyMade)[]) {
      scripts.set(route, [...(scripts.get(route) ?? []), ...replies]);
    },
    open(gate: string) {
      opened.add(gate);
      gates.dispatchEvent(new Event(gate));
    },
    close: () => new Promise<void>((resolve) => server.close(() => resolve()).closeAllConnections()),
  };
  return service;
}

/** It closes when the test ends. */
export async function startAccountsService(options?: Parameters<typeof serveAccounts>[0]): Promise<AccountsService> {
  const service = await serveAccounts(options);
  onTestFinished(service.close);
  return service;
}
