import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { openProcesses } from '../../../../../test/agent-processes.ts';
import { startAccountsService } from '../../../../../test/standins/accounts.ts';
import { createWorld } from '../../../../../test/world.ts';
import { cliPaths } from '../../../../accounts/main/cli-paths.ts';
import type { Accounts } from '../../../../accounts/main/index.ts';
import { _subscriptionRuntime, subscriptionsFolder } from '../../../../accounts/main/turn-scope.ts';
import type { ProviderCredential } from '../../../../accounts/records.ts';
import { HOUR, MINUTE } from '../../../../base/durations.ts';
import { sha256Hex } from '../../../../base/main/hash.ts';
import { type HttpsClient, type HttpsRequest, httpsClient, isLoopback } from '../../../../base/main/https.ts';
import { waits } from '../../../waits.ts';
import { createGrok } from './index.ts';
import { failed } from './outcome.ts';
import { grokModelsUrl } from './subscription-models.ts';

/**
 * Appears in the page address and in the program's own text, so the tests can tell whether it is
 * shown once and whether it leaks into an error.
 */
const CODE = 'ABCD-12EF';
const DEVICE_PAGE = `https://xai-accounts.invalid/oauth2/device?user_code=${CODE}`;
/**
 * A sign-in file as the program writes it: one entry, whose mode and email the tests expect back
 * from the status.
 */
const STORE = JSON.stringify({ 'https://xai-auth.invalid::id': { auth_mode: 'oidc', key: 'token', email: 'a@b.c' } });
/**
 * The 40 here must come back as `usedPercent` and the end of the period as `periodEnd`.
 */
const BILLING = { config: { creditUsagePercent: 40, billingPeriodEnd: '2026-02-01' } };

/** Signs in once the test has confirmed the code. In agent mode it first asks something of its own. */
const PROGRAM = `#!/bin/sh
case "$1" in
--version) echo 'grok 1.2.3 (0123456789ab) [stable]' ;;
login)
  echo 'Open ${DEVICE_PAGE}'
  printf 'Confirm this code in your browser: ${CODE}\\nWaiting\\n' >&2
  until [ -e "$HOME/confirmed" ] || [ -e "$HOME/denied" ]; do sleep 0.05; done
  [ -e "$HOME/denied" ] && { echo 'Access denied' >&2; exit 1; }
  umask 077; echo '${STORE}' > "$HOME/.grok/auth.json" ;;
models) printf 'Default model: grok-4\\n* grok-4\\n- grok-fast\\n' ;;
agent)
  read -r hello; echo '{"id":1,"method":"terminal/create"}'
  read -r refusal; case "$refusal" in *-32601*) ;; *) exit 3 ;; esac
  [ -e "$HOME/silent" ] && exec sleep 600
  echo '{"id":1,"result":{}}'
  read -r question; case "$question" in *'"_xai.invalid/billing"'*) ;; *) exit 4 ;; esac
  echo '{"id":2,"result":${JSON.stringify(BILLING)}}'; exec sleep 600 ;;
esac
`;

/**
 * The mode makes the script executable. It applies only to a file that is newly created, and the
 * umask can narrow it, so tests that need an exact mode set it with chmod afterwards.
 */
function write(file: string, content: string): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(file, content, { mode: 0o700 });
}

/**
 * Answers by full address. An address not in the table gets a 404, and a missing status means 200.
 */
type Served = Record<string, { status?: number; body: unknown }>;

/** The house of Grok over its program, with a session and a service key that the test holds. */
function openGrok(served: Served = {}, accountsEngine = '') {
  // Builds a fresh world with its own profile folder, puts the program and its stamp in place and
  // registers the channels. Each call starts signed out, with neither a session nor a service key.
  const world = createWorld();
  world.env.QOR_MODELOS_LOCAL = accountsEngine;
  const processes = openProcesses(world);
  const requests: HttpsRequest[] = [];
  const https: HttpsClient = async (request) => {
    if (isLoopback(new URL(request.url))) return httpsClient(request);
    requests.push(request);
    // Looked up at the time of the request, so a test can change the table between two calls.
    const { status = 200, body } = served[request.url] ?? { status: 404, body: 'nothing here' };
    return { status, headers: {}, body: Buffer.from(JSON.stringify(body)) };
  };
  const context = { ...processes, services: { ...processes.services, https } };
  // One object that the accounts below read and change, so a test can set a session or a key and
  // later see what became of it.
  const session = { type: '', key: '' };
  const accounts = {
    signIn: {
      isLoggedIn: () => session.type !== '',
      sessionType: () => session.type,
      saveSession: ({ type }: { type: string }) => Object.assign(session, { type }),
      clearLogin: () => Object.assign(session, { type: '' }),
      refreshAuthInfo: vi.fn(async () => {}),
    },
    usage: { refreshUsage: vi.fn(async () => {}) },
    settings: { activeKey: () => session.key },
  };
  const noteModels = vi.fn();
  // A setting shared by the module, pointed at this test's profile before the house is created.
  cliPaths.RUNTIME_DIR = join(context.profile, 'runtime');
  const grok = createGrok(context, {
    processes,
    macServer: () => null,
    accounts: () => accounts as unknown as Accounts,
    noteModels,
  });
  grok.register();

  const { home } = grok.grokProvider();
  chmodSync(context.profile, 0o700);
  write(home.bin, PROGRAM);
  // The stamp has to match the script in size and digest for it to count as the installed program.
  // `length` counts characters and not bytes, so the script must stay plain ASCII.
  write(home.binaryStampFile, JSON.stringify({ size: PROGRAM.length, sha256: sha256Hex(PROGRAM), macSignature: '' }));
  // `write` gives 0700 to all it creates; the stamp is narrowed to reading and writing by its
  // owner.
  chmodSync(home.binaryStampFile, 0o600);
  mkdirSync(home.downloads);

  const events = (channel: string) => context.window.send.mock.calls.filter(([name]) => name === channel);
  // Leaves an empty file in the program's home, which the script looks for: "confirmed" and
  // "denied" end the sign-in, "silent" keeps the agent mode from answering.
  const tell = (name: string) => write(join(home.home, name), '');
  const leasedFolder = subscriptionsFolder(context.profile);
  return { ...context, ...accounts, grok, home, session, requests, noteModels, events, tell, leasedFolder };
}

// Leases live in a map shared by the module; one left there would sign in the provider of the next
// test.
afterEach(() => {
  vi.restoreAllMocks();
  _subscriptionRuntime.clear();
});

test('a sign-in with a device code shows the code once, opens the session, and ends with a sign-out', async () => {
  const { invoke, events, tell, session, signIn, usage, home } = openGrok();
  // As after a copy of the home folder that lost its modes.
  write(home.authFile, '');
  // Readable by others, which the sign-in must cope with and still end signed in.
  chmodSync(home.authFile, 0o644);
  // Not awaited, because the program waits until the test confirms the code.
  const answer = invoke('auth:grok-login');
  // Polls in real time, since a real process has to start and print first.
  await expect.poll(() => events('grok:device-auth'), { timeout: 20_000 }).toHaveLength(1);
  expect(events('grok:device-auth')[0]?.[1]).toEqual({ url: DEVICE_PAGE, code: CODE });
  // Nothing has changed for the accounts until the code is confirmed.
  expect(events('zuv:auth-changed')).toHaveLength(0);
  tell('confirmed');
  expect(await answer).toMatchObject({ ok: true, installed: true, loggedIn: true, email: 'a@b.c', authMode: 'oidc' });
  // The program prints the code twice, in the address on stdout and alone on stderr, but the page
  // gets it once.
  expect(events('grok:device-auth')).toHaveLength(1);
  // The last stage is the empty one that clears the page, so the instruction is the one before it.
  expect(events('grok:stage').at(-2)?.[1]).toContain('Enter the code');
  expect(events('grok:stage').at(-1)?.[1]).toBe('');
  expect(events('zuv:auth-changed')).toHaveLength(1);
  expect(session.type).toBe('grok');
  // The usage depends on who is signed in, so the sign-in has to be refreshed first.
  expect(usage.refreshUsage).toHaveBeenCalledAfter(signIn.refreshAuthInfo);

  expect(await invoke('auth:grok-logout')).toEqual({ ok: true });
  expect(existsSync(home.authFile)).toBe(false);
  expect(session.type).toBe('');
});

test('a sign-in that the user refuses says why, without the code', async () => {
  const { invoke, events, tell, session } = openGrok();
  const answer = invoke('auth:grok-login');
  await expect.poll(() => events('grok:device-auth'), { timeout: 20_000 }).toHaveLength(1);
  // Makes the script print its reason and leave with status 1.
  tell('denied');
  const { ok, error } = (await answer) as { ok: boolean; error: string };
  // The reason and the code both come through stderr, so the error must keep the one and drop the
  // other.
  expect({ ok, isExplained: error.includes('Access denied'), hasCode: error.includes(CODE) }).toEqual({
    ok: false,
    isExplained: true,
    hasCode: false,
  });
  expect(session.type).toBe('');
});

test('a key is stored only when xAI accepts it, and leaves the session of another house alone', async () => {
  const served: Served = { 'https://xai-api.invalid/v1/models': { status: 401, body: { error: 'Key is disabled' } } };
  const { invoke, requests, session, home, events } = openGrok(served);
  // Stands for a user who already works through another house.
  session.type = 'cli';
  // Blank, one character over 8192, a character outside ASCII, and two lines: each is refused
  // before any request is made, as the empty list below shows.
  for (const key of [' ', 'x'.repeat(8193), 'xai-1…', 'xai-1\nxai-2'])
    expect(await invoke('auth:grok-set-key', key)).toEqual({ ok: false, error: 'Enter a valid xAI API key' });
  expect(requests).toHaveLength(0);
  const refused = { ok: false, error: 'xAI API request failed (HTTP 401): Key is disabled' };
  expect(await invoke('auth:grok-set-key', 'xai-1')).toEqual(refused);
  expect(existsSync(home.authFile)).toBe(false);
  expect(events('zuv:auth-changed')).toHaveLength(0);

  // The same address now accepts the key, which shows that the earlier refusal is not remembered.
  served['https://xai-api.invalid/v1/models'] = { body: { data: [] } };
  // Blanks and line ends around the key are cut off, so it is sent and stored as 'xai-1'.
  expect(await invoke('auth:grok-set-key', ' xai-1\n')).toMatchObject({ ok: true, authMode: 'api_key' });
  expect(requests.at(-1)?.headers?.Authorization).toBe('Bearer xai-1');
  expect(JSON.parse(readFileSync(home.authFile, 'utf8'))['xai::api_key'].key).toBe('xai-1');
  // The key is readable by its owner alone.
  expect(statSync(home.authFile).mode & 0o777).toBe(0o600);
  // The sign-in succeeded, but an existing session is not replaced.
  expect(session.type).toBe('cli');
});

test('a turn whose program cannot be installed has done nothing', async () => {
  const { grok, home } = openGrok();
  // With the program gone the run has to install it first, and the table is empty, so the download
  // meets a 404.
  rmSync(home.bin);
  const turn = { prompt: 'Hi', modelId: '', effort: '', readOnly: false, rules: '', isAborted: () => false };
  const running = grok.grokProvider().run({ ...turn, onChild() {}, onActivity() {}, onQuoted() {} });
  // Judged as a turn that is not read-only, so the harmless verdict must come from the failure
  // itself and not from the kind of turn.
  const failure = await running.catch((failure) => failed(failure, false));
  expect(failure).toMatchObject({
    error: 'Grok: Grok download failed: HTTP 404',
    hadAction: false,
    safeToReplay: true,
  });
});

test('the usage is asked of the program in its agent mode, which is always ended', async () => {
  const { invoke, grok, tell, clock, liveProcs } = openGrok();
  // Without a sign-in file there is no usage to show.
  expect(await invoke('grok:usage')).toEqual({ available: false });
  grok.grokProvider().writeAuthFile(STORE);
  expect(await invoke('grok:usage')).toMatchObject({ available: true, usedPercent: 40, periodEnd: '2026-02-01' });
  // The script goes to sleep for 600 seconds after its answer, so the process disappears only if
  // it is ended.
  await expect.poll(() => liveProcs.size, { timeout: 20_000 }).toBe(0);

  // From now on the script sleeps before its first reply, so only the time limit can end the
  // question.
  tell('silent');
  const answer = invoke('grok:usage');
  // The process must be there before the clock moves, or the limit might pass before the wait for
  // it has begun.
  await expect.poll(() => liveProcs.size, { timeout: 20_000 }).toBe(1);
  await clock.advance(waits.grokUsage);
  expect(await answer).toEqual({ available: false });
  await expect.poll(() => liveProcs.size, { timeout: 20_000 }).toBe(0);
});

test('looking for the usage tries to install a missing program once an hour at most', async () => {
  const { invoke, grok, home, clock, requests } = openGrok();
  grok.grokProvider().writeAuthFile(STORE);
  rmSync(home.bin);
  // Empties the list before asking, so what it returns tells only of this try. Any request at all
  // means that an installation was attempted.
  const triesAfter = async (wait: number) => {
    await clock.advance(wait);
    requests.length = 0;
    expect(await invoke('grok:usage')).toEqual({ available: false });
    return requests.length > 0;
  };
  // The waits add up: the first try at 0, the second at 2 minutes, which is too soon, the third at
  // 62 minutes, more than an hour after the first.
  expect([await triesAfter(0), await triesAfter(2 * MINUTE), await triesAfter(HOUR)]).toEqual([true, false, true]);
});

test('the models of a leased account come first, and one listing serves for ten minutes', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  // Both forms of an entry, an object with an id and a bare name that already has its prefix. Each
  // must come out as 'grok:' and the name.
  const served: Served = { 'https://eu.xai.invalid/v1/models': { body: { data: [{ id: 'grok-5' }, 'grok:grok-4'] } } };
  const service = await startAccountsService({ accounts: [{ id: 1, provider: 'grok' }] });
  // The query and the fragment of the base must not reach the request, which is answered only at
  // the plain address in the table.
  const change = { api_base: 'https://eu.xai.invalid/v1?region=eu#x', headers: { Authorization: 'Bearer leased' } };
  // The service first answers that it has no credential, and gives the lease with these changes
  // when asked again.
  service.script('credential', 'none', { change });
  const { invoke, clock, session, requests, noteModels, leasedFolder } = openGrok(served, service.origin);
  const ids = async () => ((await invoke('grok:models')) as { id: string }[]).map(({ id }) => id);

  // Without a service key only the program's own list counts, and the service is not asked.
  expect(await ids()).toEqual(['grok:grok-4', 'grok:grok-fast']);
  expect(service.requests).toHaveLength(0);
  session.key = service.key;
  // Lets the listing run out, so the new key is noticed.
  await clock.advance(10 * MINUTE);
  // The service has no account yet. It is not asked again at once.
  expect(await ids()).toHaveLength(2);
  expect(log).toHaveBeenCalledOnce();
  await clock.advance(10 * MINUTE);
  // Two questions at the same moment must share one listing: a single request is found below.
  const both = await Promise.all([ids(), ids()]);
  // 'grok-4' is in both lists but appears once, in the place the leased list gives it.
  expect(both[0]).toEqual(['grok:grok-5', 'grok:grok-4', 'grok:grok-fast']);
  expect(both[1]).toEqual(both[0]);
  expect(requests.map(({ headers }) => headers?.Authorization)).toEqual(['Bearer leased']);
  // Four questions so far, but the last two shared a listing, so three were made.
  expect(noteModels).toHaveBeenCalledTimes(3);
  // Listing models with a lease leaves no leased files on the disk.
  expect(existsSync(leasedFolder)).toBe(false);

  await clock.advance(10 * MINUTE);
  await ids();
  // A new listing was made, yet the lease from before still served it.
  expect(service.leases).toHaveLength(1);
  // A lease belongs to the key it was got with. Under another key the leased model is gone and the
  // program's two remain.
  session.key = 'zuv_another-key-of-the-user';
  await clock.advance(10 * MINUTE);
  expect(await ids()).toHaveLength(2);
});

// The path may look like another host after a double slash, but it stays a path on the same
// server. A base without https is refused.
test.each([
  ['https://api.x.ai/v1?a=b#c', 'https://api.x.ai/v1/models'],
  ['https://api.x.ai//evil.com/v1/', 'https://api.x.ai//evil.com/v1/models'],
  ['http://api.x.ai/v1', null],
])('the model list of %s is asked on the same server', (apiBase, url) => {
  if (url) expect(grokModelsUrl(apiBase).href).toBe(url);
  else expect(() => grokModelsUrl(apiBase)).toThrow('grok models endpoint rejected');
});

test('a lease signs in a provider of its own, until it ends', async () => {
  const { grok, home } = openGrok();
  const lease = { provider: 'grok', cli_file: { path: 'auth.json', contents: STORE } } as unknown as ProviderCredential;
  _subscriptionRuntime.set('grok', lease);
  // Contents that are no JSON must be refused at installation.
  expect(() => grok.installer.install({ ...lease, cli_file: { path: 'auth.json', contents: 'cut' } }, '')).toThrow();
  grok.installer.install(lease, '');
  // The provider now in force has a home of its own, so the user's sign-in file is untouched.
  const leased = grok.activeGrokProvider();
  expect(leased.home.authFile).not.toBe(home.authFile);
  // The program was put only in the user's home, so the leased provider is signed in without
  // having one, and the user's is the reverse.
  expect(await leased.authInfo()).toMatchObject({ installed: false, loggedIn: true });
  expect(await grok.account.authInfo()).toMatchObject({ installed: true, loggedIn: false });
  // Once the group may read it, the file no longer counts as a sign-in.
  chmodSync(leased.home.authFile, 0o640);
  expect(await leased.authInfo()).toMatchObject({ loggedIn: false });
  // Ending the lease also removes its sign-in file from the disk.
  grok.installer.clear('');
  expect(existsSync(leased.home.authFile)).toBe(false);
});
