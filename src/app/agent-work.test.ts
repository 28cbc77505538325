// The whole road below a turn, with real processes: scope, lease, slot, CLI, result.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { HOUSES, type House, openAgentWork } from '../../test/agent-work.ts';
import { filesIn, put, treeOf } from '../../test/files.ts';
import { isRunning } from '../../test/processes.ts';
import { startAccountsService } from '../../test/standins/accounts.ts';
import type { Step } from '../../test/standins/index.ts';
import { createWorld } from '../../test/world.ts';
import { _subscriptionRuntime, subscriptionsFolder, turnsFolder } from '../accounts/main/turn-scope.ts';
import { killRunsOf, markStopped, procRegistry } from '../agents/main/running-turns.ts';
import { systemClock } from '../base/clock.ts';
import { randomHex } from '../base/ids.ts';

/**
 * Stands in the environment as the user's own key. No CLI may be given it, yet an answer that
 * quotes it must stay whole, since it is not the leased token.
 */
const OWN_KEY = 'the-users-own-key';
/**
 * The variable in which the CLI of each house receives its leased token.
 */
const TOKEN_VARIABLE = { claude: 'CLAUDE_CODE_OAUTH_TOKEN', codex: 'ZUV_CODEX_SUBSCRIPTION_TOKEN' };
/** Too little memory for a second agent. */
const ONE_SLOT = { 'proc/meminfo': 'MemTotal: 1000 kB\nMemAvailable: 50 kB\n' };

/**
 * The gate's name is also the answer, so a result with that text proves that the run got past its
 * gate.
 */
const heldAt = (name: string): Step[] => [
  { do: 'gate', name },
  { do: 'say', text: name },
];

/**
 * Builds everything for one house: a world with the user's own keys in its environment, a service
 * with five accounts, and helpers that name a run by its account number. A test can therefore have
 * one run for each account at a time.
 */
async function road(house: House) {
  const world = createWorld();
  Object.assign(world.env, { ANTHROPIC_API_KEY: OWN_KEY, OPENAI_API_KEY: OWN_KEY });
  const service = await startAccountsService({
    accounts: [1, 2, 3, 4, 5].map((id) => ({ id, provider: house, token: undefined as string | undefined })),
  });
  const work = await openAgentWork(world, service);
  const { agents } = work;
  onTestFinished(agents.processes.killAllRuns);
  const cli = world[house];
  // The process and lease registries are module state that the tests of this file share. A random
  // prefix keeps account 1 of one test apart from account 1 of the next.
  const prefix = randomHex(4);

  return {
    ...work,
    world,
    service,
    cli,
    /** Starts a run on the account of that number. */
    start: (account: number, prompt: string) => work.run(house, { reqId: `${prefix}${account}`, account, prompt }),
    // Rebuilds the request id that start made. It also serves for runs that have no process yet:
    // the tests below stop one that waits for a slot and one that waits for its lease.
    stop(account: number) {
      markStopped(systemClock, `${prefix}${account}`);
      killRunsOf(`${prefix}${account}`);
    },
    // Available memory drops to 50 of 1000 kB, which is 5 %. The poll holds the test until the
    // pressure reading has followed; a run started sooner could still find the old number of
    // slots.
    async onlyOneSlot() {
      put(world.folder, ONE_SLOT);
      await expect.poll(agents.pressure.presionMemoria).toBe(2);
    },
    // Takes a fresh reading at each call, which is what lets the tests poll it. It covers live
    // processes with their grandchildren, both process registries, slots, leases, and the files in
    // the turn, consultas and temporary folders.
    leftovers: () => ({
      processes: cli
        .runs()
        .flatMap(({ pid, grandchildren }) => [pid, ...grandchildren])
        .filter(isRunning),
      tracked: agents.processes.liveProcs.size + procRegistry.size,
      slots: agents.slots.counts(),
      leases: _subscriptionRuntime.size,
      files: Object.keys({
        ...treeOf(turnsFolder(world.profile)),
        ...treeOf(join(subscriptionsFolder(world.profile), 'consultas')),
      }).concat(readdirSync(join(world.folder, 'tmp'))),
    }),
  };
}

/**
 * What leftovers gives when a turn has left no trace. The tests compare the whole object, so a
 * single forgotten file or lease fails them.
 */
const NOTHING = { processes: [], tracked: 0, slots: { live: 0, reserved: 0, waiting: 0 }, leases: 0, files: [] };

describe.each(HOUSES)('%s', (house) => {
  test('five runs share three slots, and each sees its own credential alone', async () => {
    const { agents, world, service, cli, start, leftovers } = await road(house);
    // The spies keep what was logged, so that the search for secrets below can cover the console
    // too.
    const logs = (['log', 'warn', 'error'] as const).map((level) => vi.spyOn(console, level));
    // So short that every run is given a new one when its slot comes, the last two by another run's end.
    service.life = 30;
    const accounts = [1, 2, 3, 4, 5];
    const runs = accounts.map((id) => start(id, `account${id} ${cli.marker(heldAt('go'))}`));
    // All three must stand at the gate before it opens. Otherwise an early one could finish and
    // hand on its slot before the counts are read.
    await expect.poll(() => cli.runs('turn').map(({ waitingAt }) => waitingAt)).toEqual(['go', 'go', 'go']);
    expect(agents.slots.counts()).toEqual({ live: 3, reserved: 0, waiting: 2 });
    cli.open('go');
    const results = await Promise.all(runs);

    expect(results.map(({ text }) => text)).toEqual(accounts.map(() => 'go'));
    // Ten leases for five runs: one at the start and one renewal each.
    expect([cli.runs('turn').length, service.leases.length, service.overlapped]).toEqual([5, 10, false]);
    const secrets = [service.key, OWN_KEY, ...service.leases.map(({ token }) => token)];
    // Gives back the secrets found anywhere in the value, not just a yes or no, so that a failed
    // comparison shows which one got out.
    const secretsIn = (value: unknown) => secrets.filter((secret) => JSON.stringify(value).includes(secret));
    for (const { stdin, env, args } of cli.runs('turn')) {
      // The newest lease of an account is the one its CLI must hold. The prompt begins with the
      // account number, and as the numbers have one digit, account1 cannot match another account.
      const renewed = service.leases.findLast(({ accountId }) => stdin.startsWith(`account${accountId}`))?.token;
      // The environment holds the renewed token and no other secret, neither the service's key nor
      // the user's own; the arguments hold none at all.
      expect([env[TOKEN_VARIABLE[house]], secretsIn(env), secretsIn(args)]).toEqual([renewed, [renewed], []]);
    }
    expect(secretsIn([results, filesIn(world.home), logs.map(({ mock }) => mock.calls)])).toEqual([]);
    await expect.poll(leftovers).toEqual(NOTHING);
  });

  test('a stop ends a stubborn run and a waiting one, and the next starts', async () => {
    const { agents, cli, start, stop, onlyOneSlot, leftovers } = await road(house);
    await onlyOneSlot();
    const stubborn = start(1, 'standin:stubborn');
    // The first run must hold the single slot before the others start, or one of them could take
    // it.
    await expect.poll(() => cli.runs('turn')[0]?.waitingAt).toBe('hang');
    const [waiting, next] = [start(2, 'never'), start(3, 'next')];
    await expect.poll(() => agents.slots.counts().waiting).toBe(2);
    // The waiting run is stopped while the slot is still taken, so the third run is the one left
    // to get it. The list of prompts below confirms that the second never reached a CLI.
    stop(2);
    stop(1);

    expect(await Promise.all([stubborn, waiting])).toMatchObject([{ aborted: true }, { aborted: true }]);
    expect(await next).toMatchObject({ text: 'Done.' });
    expect(cli.runs('turn').map(({ stdin }) => stdin)).toEqual(['standin:stubborn', 'next']);
    await expect.poll(leftovers).toEqual(NOTHING);
  });

  test('a stop does not wait for a renewal, and the late lease leaves nothing', async () => {
    const { service, cli, start, stop, leftovers, accounts } = await road(house);
    service.life = 30;
    // The first credential request is answered as usual and the second, the renewal, is held at
    // the gate. Two requests at the service therefore mean that the run is waiting for the
    // renewal.
    service.script('credential', 'usual', { gate: 'lease' });
    const run = start(1, 'never');
    await expect.poll(() => service.requests).toHaveLength(2);
    stop(1);
    // The gate is still closed here, so the run has ended without its lease.
    expect(await run).toMatchObject({ aborted: true });
    service.open('lease');
    // An empty pass through the provider's lock lets the late lease be dealt with first. Both
    // leases are counted, and the leftovers can be read at once, without a poll.
    await accounts.leases.withProviderLock(house, () => {});
    expect([service.leases.length, cli.runs('turn'), leftovers()]).toEqual([2, [], NOTHING]);
  });

  test('a credential that the CLI prints as it dies reaches neither the result nor a file', async () => {
    const { world, service, cli, start, leftovers } = await road(house);
    const token = 'short-token';
    // Fixes the token of account 1 beforehand, so that the script can print it.
    Object.assign(service.accounts[0] ?? {}, { token });
    const steps: Step[] = [
      { do: 'run', command: `deploy ${token}` },
      { do: 'stderr', text: `Error: 401 Unauthorized for ${token}\n` },
      { do: 'exit', code: 1 },
    ];
    const result = await start(1, cli.marker(steps));
    // The cause stays readable in the error while the token is gone from it. The turn may not be
    // replayed: a command had already run.
    expect(result).toMatchObject({ error: expect.stringContaining('401 Unauthorized'), safeToReplay: false });
    expect(JSON.stringify([result, filesIn(world.profile)].flat())).not.toContain(token);
    await expect.poll(leftovers).toEqual(NOTHING);
  });

  test('an answer that quotes the lease loses the token and no other word', async () => {
    const { service, cli, start } = await road(house);
    Object.assign(service.accounts[0] ?? {}, { token: 'short-token' });
    // The answer quotes two secrets, and just the leased one is replaced.
    const { text } = await start(1, cli.marker([{ do: 'say', text: `It is short-token, not ${OWN_KEY}.` }]));
    expect(text).toBe(`It is [redacted], not ${OWN_KEY}.`);
  });

  test('a spent account starts no CLI, and says that the turn may be tried again', async () => {
    const { service, cli, start, leftovers } = await road(house);
    Object.assign(service.accounts[0] ?? {}, { exhausted: true });
    // Nothing has been done on the user's behalf, so a repeat is harmless, unlike after the
    // command in the test on the dying CLI.
    expect(await start(1, 'Hola')).toMatchObject({ code: 'zuv_s4_cupo', safeToReplay: true, hadAction: false });
    expect([cli.runs('turn'), leftovers()]).toEqual([[], NOTHING]);
  });
});
