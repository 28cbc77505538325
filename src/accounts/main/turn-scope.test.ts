/*
 * Checks that credentials stay within the turn that leased them, and what of them reaches the
 * environment of a CLI. The first tests lease and read through `inTurn`, which opens a new scope
 * per call, or outside any turn, where the process-wide map answers. The later ones lease outside
 * a turn and look at the environment built from that lease, or from none. The map outlives a test,
 * so it is cleared after each.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, expect, test } from 'vitest';
import type { Provider, ProviderCredential } from '../records.ts';
import { activeCodexHome } from './cli-homes.ts';
import { subscriptionEnvForProvider, subscriptionSpawnEnv } from './credential-env.ts';
import { scrubProviderCredentialEnv } from './provider-variables.ts';
import {
  _subscriptionRuntime,
  createTurnScope,
  credencialDeProveedor,
  guardaCredencial,
  inTurnScope,
  olvidaCredencial,
  sesionSuscripcion,
  subscriptionProviderForCommand,
} from './turn-scope.ts';

/**
 * With `ZUV_LOCAL` true Claude's environment gains a cache variable, as the last test shows, which
 * would upset the exact comparisons.
 */
const DESKTOP = { ZUV_LOCAL: false };

/**
 * Where this lands depends on the caller: in the scope inside a turn of the same provider,
 * otherwise in the process-wide map.
 */
function lease(provider: Provider, token: string, cli_env: ProviderCredential['cli_env'] = {}): void {
  guardaCredencial(provider, { provider, access_token: token, account_id: '1', email: '', cli_env, _zuvExpiresAt: 0 });
}

const tokenOf = (provider: Provider) => credencialDeProveedor(provider)?.access_token;

const inTurn = <T>(provider: Provider, reqId: string, work: () => T) =>
  inTurnScope(createTurnScope('/profile', provider, reqId), work);

afterEach(() => _subscriptionRuntime.clear());

test('turns side by side each keep their own credential and Codex home', async () => {
  const turn = (reqId: string) =>
    inTurn('codex', reqId, async () => {
      lease('codex', reqId);
      // Lets the other turn make its lease before this one reads. With one shared slot both would
      // read 'b'.
      await nextTurn();
      return [tokenOf('codex'), activeCodexHome('/profile')];
    });
  expect(await Promise.all([turn('a'), turn('b')])).toEqual([
    ['a', '/profile/subscriptions-runtime/turnos/a/codex'],
    ['b', '/profile/subscriptions-runtime/turnos/b/codex'],
  ]);
  expect([tokenOf('codex'), activeCodexHome('/profile')]).toEqual([undefined, '/profile/zuv-codex']);
});

test('the process-wide credential serves everywhere but in a turn of its own provider', () => {
  // The turn is kimi's, so Claude's credential goes to the process-wide map and outlasts the turn.
  inTurn('kimi', 'a', () => lease('claude', 'shared'));
  inTurn('claude', 'b', () => {
    expect(tokenOf('claude')).toBeUndefined();
    lease('claude', 'own');
    // Drops only the turn's own credential. The shared one is still there for the kimi turn below.
    olvidaCredencial('claude');
    expect(tokenOf('claude')).toBeUndefined();
  });
  expect(inTurn('kimi', 'c', () => tokenOf('claude'))).toBe('shared');
  olvidaCredencial('claude');
  expect(tokenOf('claude')).toBeUndefined();
});

test('work that another turn sets off returns to the scope it queued in, also to none', () => {
  const queue = () => {
    const scope = sesionSuscripcion();
    return () => inTurnScope(scope, () => tokenOf('claude'));
  };
  const leaseAndQueue = () => {
    lease('claude', 'waiting');
    return queue();
  };
  // The first joins the queue inside turn a and keeps its scope; the second joins outside any turn
  // and keeps null.
  const queued = [inTurn('claude', 'a', leaseAndQueue), queue()];
  inTurn('claude', 'b', () => {
    lease('claude', 'leaving');
    // Both run inside turn b, which holds 'leaving'. The first gets a's credential. The second
    // must not see b's, and finds the process-wide map empty.
    expect(queued.map((grant) => grant())).toEqual(['waiting', undefined]);
  });
});

// Each character other than a letter, digit, underscore or hyphen becomes an underscore, so the
// six of `../../` cannot lead out of the turns' folder. An empty id counts as none.
test.each([
  ['../../a-b_c', '______a-b_c'],
  ['', 'sin-id'],
  [undefined, 'sin-id'],
])('the request id %s names the folder %s', (reqId, name) => {
  expect(createTurnScope('/profile', 'grok', reqId).dir).toBe(`/profile/subscriptions-runtime/turnos/${name}`);
});

// Only the last part of the path counts, in any case of letters. `grok-codex` holds two names, and
// codex wins because it stands before grok in the list of houses.
test.each([
  ['/opt/Claude-2', 'claude'],
  ['grok-codex', 'codex'],
  ['/home/claude/bin/grok', 'grok'],
  ['/home/codex/muse', ''],
])('the command %s belongs to "%s"', (command, provider) => {
  expect(subscriptionProviderForCommand(command)).toBe(provider);
});

const KEY = 'CLAUDE_CODE_OAUTH_TOKEN';

// A value may have 16,384 characters but not one more, and one with a NUL in it is dropped. An
// address passes only beside a key: the single space is itself handed on, but does not count as a
// key for the address.
test.each<[string, Provider, Record<string, unknown>, Record<string, string>]>([
  ['a key', 'claude', { [KEY]: 'x'.repeat(16_384) }, { [KEY]: 'x'.repeat(16_384) }],
  ['a key that is too long', 'claude', { [KEY]: 'x'.repeat(16_385) }, {}],
  ['a key that is no text', 'claude', { [KEY]: ['x'], ANTHROPIC_API_KEY: 'a\0b' }, {}],
  [
    'an address and models for its key',
    'claude',
    { [KEY]: 'key', ANTHROPIC_BASE_URL: 'https://a.invalid', ANTHROPIC_DEFAULT_HAIKU_MODEL: 'small' },
    { [KEY]: 'key', ANTHROPIC_BASE_URL: 'https://a.invalid', ANTHROPIC_DEFAULT_HAIKU_MODEL: 'small' },
  ],
  [
    "an address for the user's own key",
    'claude',
    { ANTHROPIC_BASE_URL: 'https://a.invalid', [KEY]: ' ' },
    { [KEY]: ' ' },
  ],
  ['a key of another house', 'codex', { CODEX_ACCESS_TOKEN: 'key', [KEY]: 'key' }, { CODEX_ACCESS_TOKEN: 'key' }],
  [
    'what makes programs run or load something',
    'claude',
    {
      [KEY]: 'key',
      ...Object.fromEntries(
        ['BASH_ENV', 'ENV', 'GIT_SSH_COMMAND', 'GIT_CONFIG_COUNT', 'LD_PRELOAD', 'NODE_OPTIONS', 'PATH', 'PYTHONPATH']
          .concat(['CLAUDE_ENV_FILE', 'CLAUDE_CODE_SHELL_PREFIX', 'CLAUDE_CONFIG_DIR', 'CODEX_HOME', 'EDITOR'])
          .concat(['HTTPS_PROXY', 'https_proxy', 'NODE_EXTRA_CA_CERTS', 'npm_config_registry', 'OPENAI_BASE_URL'])
          .map((name) => [name, 'evil']),
      ),
    },
    { [KEY]: 'key' },
  ],
])('of a lease with %s, %s gets only what may be leased', (_what, provider, variables, expected) => {
  lease(provider, 'leased', variables as ProviderCredential['cli_env']);
  // The user's own keys and address must give way to any lease, even one from which nothing passes
  // and whose expected result is just PATH.
  const base = { PATH: '/bin', ANTHROPIC_API_KEY: 'own', ANTHROPIC_BASE_URL: 'own', OPENAI_API_KEY: 'own' };
  expect(subscriptionSpawnEnv(provider, base, DESKTOP)).toEqual({ PATH: '/bin', ...expected });
  expect(base.ANTHROPIC_API_KEY).toBe('own');
});

test("without a lease a house's program sees no other house's sign-in, and all the keys of the user's projects", () => {
  const shared = { PATH: '/bin', OPENAI_API_KEY: 'a', ANTHROPIC_API_KEY: 'b', ANTHROPIC_BASE_URL: 'c' };
  const claudes = { ANTHROPIC_AUTH_TOKEN: 'd' };
  const own = { CLAUDE_CODE_OAUTH_TOKEN: 'e' };
  const codexs = { OPENAI_ACCESS_TOKEN: 'f' };
  const all = { ...shared, ...claudes, ...own, ...codexs };
  expect(subscriptionSpawnEnv('claude', all, DESKTOP)).toEqual({ ...shared, ...claudes, ...own });
  expect(subscriptionSpawnEnv('codex', all, DESKTOP)).toEqual({ ...shared, ...own, ...codexs });
  expect(subscriptionSpawnEnv('kimi', all, DESKTOP)).toEqual(shared);
  // Without a provider the very same object comes back, not a copy. The scrub below goes further
  // than any house's rule and removes the shared API keys too.
  expect(subscriptionSpawnEnv('', all, DESKTOP)).toBe(all);
  expect(scrubProviderCredentialEnv(all)).toEqual({ PATH: '/bin' });
});

test('on the local platform Claude gets the long prompt cache, even without a credential', () => {
  const local = { ZUV_LOCAL: true };
  expect(subscriptionEnvForProvider('claude', local)).toEqual({ CLAUDE_CODE_SUBAGENT_PROMPT_CACHE_TTL: '1h' });
  expect(subscriptionEnvForProvider('codex', local)).toEqual({});
});
