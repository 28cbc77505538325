import { readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { type House, openAgentWork } from '../../../../test/agent-work.ts';
import { credential } from '../../../../test/claude-driver.ts';
import { put, treeOf } from '../../../../test/files.ts';
import type { Step } from '../../../../test/standins/index.ts';
import { createWorld } from '../../../../test/world.ts';
import { cliPaths } from '../../../accounts/main/cli-paths.ts';
import { createTurnScope, inTurnScope, turnsFolder } from '../../../accounts/main/turn-scope.ts';
import type { Environment } from '../../../base/main/services.ts';

const KEY = `sk-ant-it's "odd" $(touch made) \\ \`x\`\nend`;
/** Tells what a command sees, and has it ask another `claude`. */
const LOOK = 'printf %s "$ANTHROPIC_API_KEY|$OF_THE_USER" > seen.txt; claude -p standin:reply > /dev/null';

async function open(env: Environment) {
  const world = createWorld();
  Object.assign(world.env, { ANTHROPIC_API_KEY: KEY }, env);
  put(world.root, { 'own.sh': 'OF_THE_USER=yes' });
  const { agents, run, accounts } = await openAgentWork(world);
  onTestFinished(agents.processes.killAllRuns);
  const { claude } = world;
  return {
    ...{ world, claude, agents, accounts },
    run: (reqId: string, steps: Step[], house: House = 'claude') =>
      run(house, { reqId, prompt: world[house].marker(steps) }),
    /** Of each agent, in the order of their starts. */
    keys: () => claude.runs('turn').map((started) => started.env.ANTHROPIC_API_KEY),
    seen: () => readFileSync(join(world.root, 'seen.txt'), 'utf8'),
    left: () => treeOf(turnsFolder(world.profile)),
  };
}

const look: Step[] = [{ do: 'shell', command: LOOK }];

test.each([
  ['his environment', { CLAUDE_ENV_FILE: 'own.sh' }, {}],
  ['one with another provider turned off', { CLAUDE_ENV_FILE: 'own.sh', CLAUDE_CODE_USE_BEDROCK: '0' }, {}],
  ['his settings', {}, { '.claude/settings.json': '{"env":{"CLAUDE_ENV_FILE":"own.sh"}}' }],
])(
  'with a subscription the key is for commands alone, beside what the user names in %s',
  async (_where, env, files) => {
    const t = await open(env);
    put(t.world.home, files);
    t.claude.signIn();
    await t.run('one', look);
    expect([t.keys(), t.seen()]).toEqual([[undefined, undefined], `${KEY}|yes`]);
    await expect.poll(t.left).toEqual({});
  },
);

test.each<[string, Environment]>([
  ['without a subscription', {}],
  ['at another address', { ANTHROPIC_BASE_URL: 'https://gateway.invalid' }],
  ['at another provider', { CLAUDE_CODE_USE_BEDROCK: '1' }],
])('%s it stays where it was', async (_case, env) => {
  const t = await open(env);
  if (env.ANTHROPIC_BASE_URL || env.CLAUDE_CODE_USE_BEDROCK) t.claude.signIn();
  await t.run('one', look);
  expect([t.keys(), t.seen()]).toEqual([[KEY, KEY], `${KEY}|`]);
  expect(t.left()).toEqual({});
});

test("a `claude` that Codex's commands ask does without it, even at the very first run", async () => {
  const t = await open({});
  t.claude.signIn();
  await t.run('one', look, 'codex');
  expect([t.keys(), t.seen()]).toEqual([[undefined], `${KEY}|`]);
});

test('no failure shows it', async () => {
  const t = await open({ ANTHROPIC_API_KEY: 'sk-of-a-project' });
  t.claude.signIn();
  const steps: Step[] = [
    { do: 'shell', command: 'echo "refused: $ANTHROPIC_API_KEY" >&2' },
    { do: 'exit', code: 1 },
  ];
  expect(await t.run('one', steps)).toMatchObject({ error: expect.stringContaining('refused: [redacted]') });
});

test('each agent has its own private file as long as it runs, and no argument shows the key', async () => {
  const t = await open({});
  t.claude.signIn();
  const runs = ['one', 'two'].map((name) => t.run(name, [{ do: 'gate', name }, ...look]));
  await expect.poll(() => t.claude.runs('turn').filter(({ waitingAt }) => waitingAt).length).toBe(2);
  const files = t.claude.runs('turn').map(({ env }) => env.CLAUDE_ENV_FILE ?? '');
  expect(new Set(files).size).toBe(2);
  for (const file of files) {
    const folder = dirname(file);
    expect([statSync(folder).mode & 0o777, statSync(join(folder, 'clave.sh')).mode & 0o777]).toEqual([0o700, 0o600]);
    // The CLI makes this text a part of each command's arguments.
    expect(readFileSync(file, 'utf8')).not.toContain('sk-ant');
  }
  expect(JSON.stringify(t.claude.runs().map(({ args }) => args))).not.toContain('sk-ant');
  t.claude.open('one');
  await runs[0];
  await expect.poll(() => Object.keys(t.left()).length).toBe(3);
  t.claude.open('two');
  await runs[1];
  expect(t.seen()).toBe(`${KEY}|`);
  await expect.poll(t.left).toEqual({});
});

test("a subtask in another house's leased turn is paid by it where there is no subscription", async () => {
  const t = await open({});
  const scope = createTurnScope(t.world.profile, 'codex');
  scope.cred = credential('codex', '7', 'leased');
  const prompt = t.claude.marker('reply');
  await inTurnScope(scope, () => t.agents.runClaudeSubtask(prompt, 'claude-haiku-4-5'));
  expect(t.keys()).toEqual([KEY]);
});

test('the application finds the installed program also when an agent starts it', async () => {
  const t = await open({});
  t.claude.signIn();
  await t.run('one', [{ do: 'shell', command: 'printf %s "$PATH" > seen.txt' }]);
  Object.assign(t.world.env, { PATH: t.seen(), BASH_ENV: t.accounts.signIn.codexEnv().BASH_ENV });
  const next = await openAgentWork(t.world);
  onTestFinished(next.agents.processes.killAllRuns);
  expect(cliPaths.CLAUDE_ENV.BASH_ENV).toBeUndefined();
  await next.run('claude', { reqId: 'two', prompt: t.claude.marker(look) });
  expect([cliPaths.CLAUDE_BIN, t.keys()]).toEqual([t.claude.path, [undefined, undefined, undefined]]);
});
