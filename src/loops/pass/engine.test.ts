// A pass on the real engine, with its programs.
import { expect, onTestFinished, test } from 'vitest';
import { HOUSES, MODELS, openTurns } from '../../../test/agent-work.ts';
import { filesIn } from '../../../test/files.ts';
import { openLoops, storedLoop } from '../../../test/loops.ts';
import { createWorld } from '../../../test/world.ts';

test.each(HOUSES)('%s works for a loop until it is stopped, and starts nothing afterwards', async (house) => {
  const world = createWorld();
  world[house].signIn();
  const { channels, agents, abort } = await openTurns(world);
  onTestFinished(agents.processes.killAllRuns);
  world[house].script(
    [{ do: 'say', text: '{"workers":2,"reviewers":1}' }],
    [{ do: 'say', text: 'Hecho' }],
    [{ do: 'gate', name: 'review' }],
  );
  const { LOOPS, list, passes, aborted } = await openLoops({
    stored: [storedLoop({ model: MODELS[house], folder: world.root })],
    folders: [world.root],
    ports: { requestTurn: channels.send },
    api: {
      abort(reqId) {
        aborted.push(reqId);
        abort(reqId);
      },
    },
  });
  const [loop = storedLoop()] = LOOPS;
  const passing = passes.runLoop(loop, true);
  const runs = () => world[house].runs('turn');
  await expect.poll(() => runs()[2]?.waitingAt, { timeout: 20_000 }).toBe('review');
  expect(runs()[2]?.stdin).toContain('LO QUE DICE EL AGENTE DE TRABAJO:\n"""Hecho"""');
  list.switchLoop(loop, false);
  await passing;
  expect(loop).toMatchObject({ agentPlan: { workers: 2, reviewers: 1 }, lastResult: '', _running: false });

  // As a stop that overtakes its request does.
  const [reqId] = aborted;
  const late = await channels.send({
    reqId: `${reqId}_fix`,
    convId: 'loop:lp1_fix',
    model: MODELS[house],
    messages: [],
  });
  expect(late).toMatchObject({ ok: true, aborted: true });
  expect(runs()).toHaveLength(3);
  expect(filesIn(world.profile)['sesiones-turno.json']).toBe('{}');
});
