import { expect, it, onTestFinished } from 'vitest';
import { HOUSES, MODELS, openAgentWork, openTurns } from '../../../../test/agent-work.ts';
import { answered } from '../../../../test/at-desk.ts';
import { openChat } from '../../../../test/chat.ts';
import { manualClock } from '../../../../test/clock.ts';
import { setDesk } from '../../../../test/desk.ts';
import { startHeadless } from '../../../../test/headless.ts';
import { startAccountsService } from '../../../../test/standins/accounts.ts';
import type { Step } from '../../../../test/standins/index.ts';
import { historyOf, promptOf, turnOf } from '../../../../test/turns.ts';
import { createWorld } from '../../../../test/world.ts';
import { killRunsOf, markStopped } from '../../../agents/main/running-turns.ts';
import { createTwoModels } from './index.ts';
import type { Order } from './order.ts';

const say = (text: string): Step[] => [{ do: 'say', text }];

async function setUp(message: string) {
  const world = createWorld();
  const { accounts, agents, run } = await openAgentWork(world);
  const twoModels = createTwoModels({
    ...accounts,
    ...agents,
    setting: { systemString: () => '<system>' },
  });
  const turn = turnOf({ messages: historyOf(message) });
  const { reqId = '' } = turn;
  const prompt = promptOf({ folder: world.root, carpetaDocs: '' });
  world.codex.signIn();
  const order = twoModels.orderFor(turn) as Order;
  expect(order).toBeDefined();
  const start = () => accounts.leases.inTurn('claude', reqId, () => twoModels.run(turn, prompt, order));
  return { world, agents, reqId, start, runAlone: run };
}

it('debates in a resumed turn: Claude ends its cut work, and then really reads ChatGPT', async () => {
  const { world, agents, reqId, start, runAlone } = await setUp('use both models and debate');
  const { sesion = '' } = await runAlone('claude', { reqId });
  agents.continuation.setResumeEntry(reqId, {
    sid: sesion,
    acciones: [],
    skills: [],
    codexRan: false,
    nota: 'Go on',
  });
  world.claude.script(say('C1'), say('C2'), say('End'));
  world.codex.script(say('G1'), say('G2'));

  expect(await start()).toMatchObject({ text: 'End', tokens: 0, gptRan: true, hadAction: true, safeToReplay: false });
  expect(world.claude.runs('turn').slice(1)).toMatchObject([
    { stdin: 'Go on', args: expect.arrayContaining(['--resume', sesion]) },
    { stdin: expect.stringContaining('"""G1"""') },
    { stdin: expect.stringContaining('"""G2"""'), args: expect.arrayContaining(['--tools', '']) },
  ]);
  expect(world.codex.runs('turn')[1]?.stdin).toMatch(/^<system>\n\n<convo>.*"""C1"""/s);
});

it('stops both programs of a compare, which run at the same time', async () => {
  const { world, agents, reqId, start } = await setUp('usa los dos modelos para revisar esto');
  world.claude.script('hang');
  world.codex.script('hang');
  const outcome = start();
  for (const cli of [world.claude, world.codex]) await expect.poll(() => cli.runs('turn')[0]?.waitingAt).toBe('hang');

  markStopped(manualClock(), reqId);
  killRunsOf(reqId);
  expect(await outcome).toEqual({ text: '', tokens: 0, aborted: true, actions: [], gptRan: true, hadAction: false });
  await expect.poll(agents.isBusy).toBe(false);
});

it.each(HOUSES)('in a turn on %s, every round of that house has the lease, and none of the other', async (house) => {
  const world = createWorld();
  const service = await startAccountsService();
  const { channels } = await openTurns(world, service);
  // A lease stands for the sign-in.
  if (house === 'claude') world.codex.signIn();
  const answer = await openChat(channels, { model: MODELS[house] }).say('use both models and debate');
  expect(answer).toMatchObject({ ok: true, text: 'Done.' });

  const leasedRuns = (cli: typeof house) =>
    world[cli].runs('turn').map(({ env }) => service.leases.some(({ token }) => Object.values(env).includes(token)));
  expect(leasedRuns(house)).toEqual([true, true, true]);
  expect(leasedRuns(house === 'claude' ? 'codex' : 'claude')).toEqual([false, false]);
});

it.each([
  ['usa ChatGPT', 'codex', 'ChatGPT no ha contestado', 'Claude'],
  ['usa los dos modelos', 'claude', 'Claude no ha contestado', 'ChatGPT'],
] as const)('"%s" with %s at its limit: the other one works, and nobody only reads', async (words, spent, why, who) => {
  const { world, agents, start } = await setUp(words);
  const other = spent === 'codex' ? 'claude' : 'codex';
  world[spent].script([{ do: 'limit' }]);
  // The one that reads beside a spent house is not waited for.
  if (words !== 'usa ChatGPT') world[other].script('hang');
  const { text } = await start();
  expect(text).toMatch(new RegExp(`^${why} \\(.+\\)\\. Responde ${who}:\n\nDone\\.`));
  expect(text).not.toContain(' + ');
  expect(world[other].runs('turn').at(-1)?.args.join(' ')).toMatch(/--dangerously-(skip-permissions|bypass-approvals)/);
  await expect.poll(agents.isBusy).toBe(false);
});

it.each(HOUSES)(
  'hands the task of a spent %s account to the next one, whatever the other house says',
  async (house) => {
    const world = createWorld();
    const service = await startAccountsService({
      accounts: [1, 2].map((id) => ({ id, provider: house })),
    });
    const { channels } = await openTurns(world, service);
    world.codex.signIn();
    world[house].script([{ do: 'limit' }]);
    const answer = await openChat(channels, { model: MODELS[house] }).say('use both models');
    expect(answer).toMatchObject({ ok: true, text: expect.stringMatching(/^Done\./) });
    expect(new Set(service.leases.map(({ accountId }) => accountId)).size).toBe(2);
  },
);

it.each(
  HOUSES.flatMap((house) => [
    { house, accounts: [{ id: 1, provider: house }] },
    { house, accounts: [] },
  ]),
)('has the other house do a task for both when no account of $house serves: $accounts', async ({ house, accounts }) => {
  const world = createWorld();
  const service = await startAccountsService({ accounts });
  const { channels } = await openTurns(world, service);
  world.codex.signIn();
  world[house].script(...Array<Step[]>(9).fill([{ do: 'limit' }]));
  const answer = await openChat(channels, { model: MODELS[house] }).say('use both models');
  const name = house === 'claude' ? 'GPT' : 'Opus';
  expect(answer).toMatchObject({
    ok: true,
    text: expect.stringMatching(new RegExp(`^Done\\.\n\n\\*.*: ${name}[^+]*$`)),
  });
});

it.each([
  ['claude', 'codex', 'Pregunta a ChatGPT qué le parece'],
  ['codex', 'claude', 'Pregunta a Claude qué le parece'],
] as const)('a chat on %s knows what %s has answered in between, and goes on as before', async (own, other, order) => {
  const world = createWorld();
  const service = await startAccountsService();
  const { channels } = await openTurns(world, service);
  world.codex.signIn();
  const chat = openChat(channels, { model: MODELS[own] });
  await chat.say('Hola');
  world[other].script(say('Me parece bien'));
  expect(await chat.say(order)).toMatchObject({ text: expect.stringMatching(/^Me parece bien/) });

  const before = world[own].runs('turn').length;
  for (const word of ['Sigue', 'Gracias']) await chat.say(word);
  const [first, second] = world[own].runs('turn').slice(before);
  expect(first?.stdin).toMatch(/User: Hola.*Me parece bien.*User: Sigue/s);
  expect([first, second].map((run) => run?.args.some((arg) => /^(--)?resume$/.test(arg)))).toEqual([false, true]);
  const tokens = service.leases.map(({ token }) => token);
  expect([first, second].map((run) => Object.values(run?.env ?? {}).some((value) => tokens.includes(value)))).toEqual([
    true,
    true,
  ]);
});

it.each(['is steered', 'goes on after a stop'])(
  'who acts for the user stays the same when the task %s',
  async (how) => {
    const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
    world.codex.signIn();
    const { api, context, runner, ...app } = await startHeadless(world);
    onTestFinished(context.agents.processes.killAllRuns);
    const { write, host, panel } = await app.openChat('a');
    world.codex.script('hang');
    world.claude.script('hang');
    await write('Pide a ChatGPT que mande el correo a Luis');
    await expect.poll(() => world.codex.runs('turn')[0]?.waitingAt).toBe('hang');
    if (how === 'is steered') {
      await write('con copia a Eva');
      for (const { msg } of panel.queue) runner.queue.steerNow(host, msg);
    } else {
      runner.stops.markUserStopped(host);
      void api.abort(panel.reqId ?? '');
      await expect.poll(() => panel.busy).toBe(false);
      await write('continúa');
    }
    await expect.poll(() => world.codex.runs('turn')[1]?.stdin).toMatch(/You alone do this task/);
    await expect.poll(() => panel.busy).toBe(false);
  },
);
