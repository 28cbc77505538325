/*
 * Checks that a model id, a lease and an environment of the compatible houses come out with the
 * right name, address, key and variables, and that unfit ones are refused with the expected code.
 * `lease` and `model` build the input, and `bridges` supplies fixed addresses, so no bridge has to
 * run. The generated shell text is run by a real shell, since only that shows whether its quoting
 * holds. Renewal and locking run on a manual clock with promises held open, so that each test
 * decides what happens first.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { credential } from '../../../../../test/claude-driver.ts';
import { manualClock } from '../../../../../test/clock.ts';
import { testContext } from '../../../../../test/context.ts';
import { put } from '../../../../../test/files.ts';
import { held } from '../../../../../test/held.ts';
import { createWorld } from '../../../../../test/world.ts';
import { cliPaths } from '../../../../accounts/main/cli-paths.ts';
import { placeClaude } from '../../../../accounts/main/placed-claude.ts';
import { claudeForCommands } from '../../../../accounts/main/sign-in/project-key.ts';
import type { ProviderCredential } from '../../../../accounts/records.ts';
import { MINUTE } from '../../../../base/durations.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import { baseAnthropic, tokenCompat } from './endpoint.ts';
import { ajustesCompat, beforeCommands, entornoCompat, entornoFinalCompat, ownClaude } from './environment.ts';
import { COMPAT, MINIMAX_BASE, QWEN_DESTINO } from './houses.ts';
import { casaCompat } from './models.ts';
import { conCandado, renovadorCompat } from './renewal.ts';

/**
 * Eighteen printable characters without a blank: enough for USABLE_KEY, which asks for at least
 * 16.
 */
const KEY = 'a-key-of-the-house';
/**
 * The ports and paths differ, so an address taken from the wrong bridge shows up in the
 * comparison.
 */
const bridges = { minimax: () => 'http://127.0.0.1:1/minimax/x', qwen: () => 'http://127.0.0.1:2/qwen/y' };
const [kimi, glm] = [COMPAT.kimi.hosts[0], COMPAT.glm.hosts[0]];

/**
 * `expect.fail` throws, so callers get a model without a check for null.
 */
const model = (id: string) => casaCompat(id) ?? expect.fail(`${id} is no compatible model`);
/**
 * `fields` is spread last and replaces whole values: a `cli_env` given here is not merged with the
 * one from `credential`.
 */
const lease = (provider: 'kimi' | 'glm' | 'minimax' | 'qwen', fields: Partial<ProviderCredential>) => ({
  ...credential(provider, '4', KEY),
  ...fields,
});

test.each([
  ['kimi:k3', 'Kimi K3'],
  ['kimi:kimi-for-coding', 'Kimi K2.8 Preview'],
  ['kimi:kimi-latest', 'Kimi Latest'],
  ['glm:glm-4.7', 'GLM-4.7'],
  ['glm:glm-5.3-flash', 'GLM-5.3-Flash'],
  ['glm:air', 'GLM Air'],
  ['qwen:qwen3.8-max', 'Qwen3.8 Max'],
  ['minimax:MiniMax-M4', 'MiniMax-M4'],
  ['minimax:m4', 'MiniMax m4'],
])('%s is shown as %s', (id, name) => {
  // Traced: `kimi-latest` has no entry of its own, becomes "Kimi Latest" and already starts with
  // its house, so nothing goes before it. `m4` stays as it is and gets "MiniMax " in front.
  expect(model(id).name).toBe(name);
});

test.each(['KIMI:k3', 'kimi:', `kimi:${'x'.repeat(101)}`, 'kimi:-x', 'kimi:a b', 'claude-opus-5', 'constructor:x', ''])(
  '"%s" is of no compatible house',
  (id) => {
    // House names are case-sensitive, and `constructor` is refused because only own properties of
    // COMPAT count. An id has at most 100 characters, so 101 are one too many.
    expect(casaCompat(id)).toBeNull();
  },
);

test.each<[string, Parameters<typeof lease>, string]>([
  ['Kimi', ['kimi', { api_base: `https://${kimi}:443/coding/v1/` }], `https://${kimi}/coding`],
  ['GLM', ['glm', { api_base: `https://${glm}/api/paas/v4` }], `https://${glm}/api/anthropic`],
  ['GLM by name', ['glm', { cli_env: { ANTHROPIC_BASE_URL: `https://${glm}/x/v1` } }], `https://${glm}/x`],
  ['MiniMax', ['minimax', { api_base: `${MINIMAX_BASE}/` }], bridges.minimax()],
  ['Qwen', ['qwen', { api_base: `${QWEN_DESTINO}/?a=1` }], bridges.qwen()],
])('a lease of %s names its endpoint', (_name, [provider, fields], base) => {
  // Port 443 is the default of https, so URL drops it and the address still counts as plain. A GLM
  // `api_base` has its path replaced, while an address given by name keeps its path except for a
  // final /v1. The query of the Qwen address plays no part.
  expect(baseAnthropic(provider, lease(provider, fields), bridges)).toBe(base);
});

test.each<[string, Parameters<typeof lease>]>([
  ['casa_compat_direccion_inesperada', ['kimi', { api_base: `https://${kimi}.evil.example/v1` }]],
  ['casa_compat_direccion_inesperada', ['kimi', { api_base: `https://me@${kimi}/v1` }]],
  ['casa_compat_direccion_inesperada', ['kimi', { api_base: `https://${kimi}:8443/v1` }]],
  ['casa_compat_direccion_inesperada', ['glm', { api_base: `http://${glm}/v1` }]],
  ['casa_compat_direccion_inesperada', ['glm', { api_base: `https://${kimi}/v1` }]],
  [
    'casa_compat_direccion_inesperada',
    ['minimax', { api_base: MINIMAX_BASE, cli_env: { ANTHROPIC_BASE_URL: `${MINIMAX_BASE}/v2` } }],
  ],
  ['casa_compat_direccion_inesperada', ['qwen', { api_base: `${QWEN_DESTINO}/v2` }]],
  ['casa_compat_sin_direccion', ['minimax', {}]],
  ['casa_compat_sin_direccion', ['kimi', { api_base: 'nowhere' }]],
])('%s: such a lease goes nowhere, and is not tried again', (message, [provider, fields]) => {
  // The matcher compares `needsUser` as well; a plain text given to `toThrow` would check the
  // message alone.
  const failure = expect.objectContaining({ message, needsUser: true });
  expect(() => baseAnthropic(provider, lease(provider, fields), bridges)).toThrow(failure);
});

test('a bridge that does not listen yet is worth another try', () => {
  // An empty address means that the bridge is not listening, which passes with time, hence
  // `needsUser: false`. The lease itself must be valid here, since its address is checked before
  // the bridge is asked.
  const failure = expect.objectContaining({ message: 'qwen_puente_no_listo', needsUser: false });
  const address = lease('qwen', { api_base: QWEN_DESTINO });
  expect(() => baseAnthropic('qwen', address, { ...bridges, qwen: () => '' })).toThrow(failure);
});

test('a key that cannot be sent gives way to the next', () => {
  // The two lengths sit on either side of the limit: ANTHROPIC_API_KEY comes earlier in the order
  // but is one character short, and OPENAI_API_KEY just fits.
  const cli_env = { ANTHROPIC_API_KEY: 'k'.repeat(15), OPENAI_API_KEY: 'k'.repeat(16) };
  expect(tokenCompat(lease('kimi', { access_token: 'with a blank in it', cli_env }))).toBe(cli_env.OPENAI_API_KEY);
  expect(() => tokenCompat(lease('kimi', { access_token: '', cli_env: {} }))).toThrow('casa_compat_sin_clave');
});

test('a child knows its own house and no secret of any other', () => {
  // Whatever must not get through has the value 'x', so a single search of the values finds it.
  // XDG_SESSION_TOKEN is the subtle one: its prefix is permitted, and only its ending marks it as
  // a secret.
  const base = {
    PATH: '/bin',
    LC_ALL: 'C',
    CONECTOR_SOCK: '/s',
    ANTHROPIC_API_KEY: 'x',
    CLAUDE_CODE_OAUTH_TOKEN: 'x',
    GOOGLE_CLOUD_PROJECT: 'x',
    NODE_OPTIONS: 'x',
    XDG_SESSION_TOKEN: 'x',
  };
  const env = entornoCompat(base, model('kimi:k3'), `https://${kimi}/coding`, bridges);
  // Leaves out the groups that `entornoCompat` fills itself. A secret with such a prefix would
  // slip past this list, which is why the values are searched too.
  const names = Object.keys(env).filter((name) => !/^(?:ANTHROPIC|CLAUDE_CODE|API)_/.test(name));
  expect(names).toEqual(['PATH', 'LC_ALL', 'CONECTOR_SOCK', 'ZUV_CASA_COMPAT']);
  expect(Object.values(env)).not.toContain('x');

  const { env: pinned, customHeadersHelper } = JSON.parse(ajustesCompat('/p/k.token', env));
  expect(customHeadersHelper).toBe('');
  expect(pinned).toMatchObject({ ANTHROPIC_BASE_URL: `https://${kimi}/coding`, CLAUDE_CODE_SUBAGENT_MODEL: 'k3' });
  // The user's settings may name any of these while the child runs.
  const none = { ANTHROPIC_AUTH_TOKEN: '', ANTHROPIC_CUSTOM_HEADERS: '', CLAUDE_CODE_USE_BEDROCK: '' };
  expect(pinned).toMatchObject(none);
  expect(pinned).not.toHaveProperty('OPENAI_API_KEY');
  // MY_TOKEN is a secret by its ending and is therefore set to an empty text. EDITOR is neither
  // pinned nor secret, so the settings do not mention it.
  const { env: outranking } = JSON.parse(ajustesCompat('/p/k.token', { MY_TOKEN: 'x', EDITOR: 'x', ...env }));
  expect(outranking).toEqual({ ...pinned, MY_TOKEN: '' });
  expect(() => entornoFinalCompat({ ...env, ANTHROPIC_BASE_URL: 'https://evil.example' }, bridges)).toThrow(
    'casa_compat_direccion_inesperada',
  );
  // The final check removes secrets but does not apply the list of permitted names again, so a
  // variable added after `entornoCompat`, such as ZUV_CONSULTAS_FILE, reaches the child.
  expect(entornoFinalCompat({ ...env, GROK_API_KEY: 'x', AWS_REGION: 'x', ZUV_CONSULTAS_FILE: '/c' }, bridges)).toEqual(
    { ...env, ZUV_CONSULTAS_FILE: '/c' },
  );
});

test("an agent's command finds neither the house, nor an empty key, nor the claude of the hooks", () => {
  // The quote and the blank test the quoting of the word. The brackets test that the folder is
  // removed as literal text: as a pattern, `[folder]` would match a single letter.
  const programs = "/it's a [folder]";
  const PATH = `/first:${programs}:/usr/bin:/bin`;
  const env = { PATH, ANTHROPIC_BASE_URL: 'x', GH_TOKEN: '', EDITOR: 'vi' };
  // The last name is no valid variable name and has to be dropped, or its semicolon would end the
  // `unset` and start a command.
  const start = beforeCommands([...Object.keys(env), 'no name; KEY'], programs);
  // `start` ends with a line break, so `env` is a command of its own. With `-e` a failing line
  // ends the shell, and `execFileSync` throws.
  const shown = execFileSync('bash', ['--norc', '-ec', `${start}env`], { env })
    .toString()
    .split('\n');
  // The shell adds variables of its own, so only the names in question are compared.
  expect(shown.filter((line) => /^(?:PATH|ANTHROPIC|GH|EDITOR|ZUV)/.test(line)).sort()).toEqual([
    'EDITOR=vi',
    'PATH=/first:/usr/bin:/bin',
  ]);
});

test.each([
  ['forgets the house', { ZUV_CASA_COMPAT: 'kimi' }, '  a "b"'],
  ['keeps what was chosen after that', {}, 'https://x.invalid key a "b"'],
])("a hook's claude %s, wherever the program lies", (_what, house, printed) => {
  // Unquoted, this name would be split at its blank and have its variable expanded.
  const program = join(createWorld().folder, "it's $HOME");
  writeFileSync(program, '#!/bin/sh\necho "$ANTHROPIC_BASE_URL $ANTHROPIC_API_KEY $*"', { mode: 0o755 });
  const env = { ANTHROPIC_BASE_URL: 'https://x.invalid', ANTHROPIC_API_KEY: 'key', ...house };
  // The first word after the script becomes `$0`, so only `a` and `"b"` are arguments. In the
  // first row the two leading blanks are what `echo` leaves around two unset variables.
  expect(execFileSync('/bin/sh', ['-c', ownClaude(program), 'claude', 'a', '"b"'], { env }).toString()).toBe(
    `${printed}\n`,
  );
});

test.each<[of: string, place: (context: MainContext) => string]>([
  ['hooks', (context) => placeClaude(context, 'programas', ownClaude(cliPaths.CLAUDE_BIN))],
  ['commands', claudeForCommands],
])("the claude of %s and a user's own, which asks the next on the search path, end at the real one", (_of, place) => {
  const context = testContext();
  const { folder } = context.world;
  const [own, real] = [join(folder, 'own'), join(folder, 'real')];
  // Cuts its own folder out of PATH and asks for `claude` again, as a user's wrapper may do. `own`
  // is filled in here, while the escaped parts are left to the shell.
  const asksNext = `#!/bin/sh\nPATH=\${PATH%%"${own}:"*}\${PATH#*"${own}:"} exec claude "$@"`;
  put(folder, { 'own/claude': asksNext, 'real/claude': '#!/bin/sh\necho "real $*"' });
  for (const each of [own, real]) chmodSync(join(each, 'claude'), 0o755);
  // The row for hooks reads CLAUDE_BIN when `place` is called, so it has to be set before that.
  cliPaths.CLAUDE_BIN = join(own, 'claude');
  const ours = place(context);
  // Our folder still leads the path after `own` has removed itself, so the two could call each
  // other forever; the timeout turns such a loop into a failure.
  const PATH = [ours, ours, own, ours, real, '/usr/bin', '/bin', ours].join(':');
  const said = execFileSync('/bin/sh', ['-c', 'claude a "b c"'], { env: { PATH }, timeout: 10_000 });
  expect(said.toString()).toBe('real a b c\n');
});

test('a bridge is reached around every proxy', () => {
  // The list is trimmed, its second `localhost` dropped and this computer put first. The missing
  // `no_proxy` counts as an empty list.
  const env = entornoCompat({ NO_PROXY: '10.0.0.0/8, localhost' }, model('qwen:qwen3.8-max'), bridges.qwen(), bridges);
  expect([env.NO_PROXY, env.no_proxy]).toEqual(['127.0.0.1,localhost,10.0.0.0/8', '127.0.0.1,localhost']);
});

test.each(['relative', '/a b/k', "/a'b/k", '/a/../k', '/ñ/k'])('the shell never sees the path %s', (file) => {
  // The path ends up between single quotes in a `cat` command. `\w` covers ASCII letters only,
  // which rules out the ñ, and `..` is refused by a separate check.
  expect(() => ajustesCompat(file, {})).toThrow('casa_compat_ruta_invalida');
});

function renewal(minutes: number, account = '4') {
  const clock = manualClock();
  const inicial = { ...lease('kimi', {}), account_id: account, _zuvExpiresAt: clock.now() + minutes * MINUTE };
  const fresh = { ...inicial, access_token: 'the-renewed-key-of-it', _zuvExpiresAt: clock.now() + 600 * MINUTE };
  const pide = vi.fn(async (): Promise<ProviderCredential | null> => fresh);
  const [escribe, borra] = [vi.fn(), vi.fn()];
  return { clock, fresh, pide, escribe, borra, renewer: renovadorCompat(clock, { inicial, pide, escribe, borra }) };
}

test('a key is renewed in its last minutes, for its own account alone', async () => {
  // Each row has one reason not to ask: 8 minutes lie outside the window of 7, and the other three
  // ids name no certain account.
  for (const [minutes, account] of [[8], [6, '0'], [6, '012'], [6, '']] as [number, string?][]) {
    const early = renewal(minutes, account);
    await early.renewer.tic();
    expect(early.pide).not.toHaveBeenCalled();
  }
  const { clock, fresh, pide, escribe, renewer } = renewal(6);
  // The answers are used up in this order: another account, a failure, then the default `fresh`.
  pide.mockResolvedValueOnce({ ...fresh, account_id: '5' }).mockRejectedValueOnce(new Error('no service'));
  expect(await renewer.tic()).toBe('otra-cuenta');
  await clock.advance(MINUTE);
  // One minute after the last request is within the gap of two, so nothing is asked and the
  // prepared failure is still to come.
  expect(renewer.tic()).toBeUndefined();
  await clock.advance(MINUTE);
  expect(await renewer.tic()).toBe('fallo');
  expect(escribe).not.toHaveBeenCalled();
  await clock.advance(2 * MINUTE);
  expect(await renewer.tic()).toBe('renovada');
  expect([escribe.mock.calls, renewer.tic()]).toEqual([[[fresh.access_token]], undefined]);
});

test('after its child a key is gone, also when its renewal was still on the way', async () => {
  const { pide, escribe, borra, fresh, renewer } = renewal(6);
  const answer = held<ProviderCredential>();
  pide.mockReturnValueOnce(answer.promise);
  const tick = renewer.tic();
  const closing = renewer.cierra();
  // `cierra` waits for the open request before it deletes; otherwise a late answer could write the
  // key again after `borra`.
  expect(borra).not.toHaveBeenCalled();
  answer.end(fresh);
  await closing;
  expect([await tick, escribe.mock.calls.length, borra.mock.calls.length]).toEqual(['nada', 0, 1]);
});

test('a lock that is granted too late is held by nobody', async () => {
  const clock = manualClock();
  const [release, work] = [vi.fn(), vi.fn(async () => 'done')];
  const granted = held<() => void>();
  const waiting = conCandado(clock, () => granted.promise, work, 30_000);
  // Attached before the clock moves, so that the rejection already has a handler when it comes.
  const refused = expect(waiting).rejects.toThrow('candado_ocupado');
  await clock.advance(30_000);
  await refused;
  granted.end(release);
  await granted.promise;
  // Gives the callbacks that wait for the grant their turn before the calls are counted.
  await Promise.resolve();
  expect([release.mock.calls.length, work.mock.calls.length]).toEqual([1, 0]);
  expect(await conCandado(clock, async () => release, work, 30_000)).toBe('done');
  // One release from the late grant and one after the work that ran in time.
  expect(release).toHaveBeenCalledTimes(2);
});
