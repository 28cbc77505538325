// A pass on the real engine, with its programs.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { HOUSES, MODELS, openTurns } from '../../../test/agent-work.ts';
import { filesIn } from '../../../test/files.ts';
import { openLoops, storedLoop } from '../../../test/loops.ts';
import { memoryStorage } from '../../../test/runner.ts';
import { createWorld } from '../../../test/world.ts';
import { NOTA_REINICIO } from '../../agents/main/continuation/notes.ts';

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

test.each(HOUSES)('after a kill, %s goes on with the pass and knows what it had done', async (house) => {
  const world = createWorld();
  world[house].signIn();
  const storage = memoryStorage();
  const stored = [storedLoop({ model: MODELS[house], agentPlan: { workers: 1, reviewers: 1, why: '' } })];

  async function start() {
    const { channels, agents, invoke } = await openTurns(world);
    onTestFinished(agents.processes.killAllRuns);
    await invoke('chat:left');
    const page = await openLoops({ stored, ports: { requestTurn: channels.send, storage } });
    page.loopTick();
    return { ...page, agents };
  }

  world[house].script([{ do: 'run', command: 'echo "Correo a Ana"', meanwhile: [{ do: 'hang' }] }]);
  const first = await start();
  const files = ['turnos-en-curso.json', 'sesiones-turno.json'].map((name) => join(world.profile, name));
  await expect.poll(() => files.map((file) => readFileSync(file, 'utf8')).join()).toMatch(/Correo a Ana[\s\S]*"sid"/);
  const left = files.map((file) => readFileSync(file));
  const kept = storage.getItem('loopMemory:lp1') ?? '';
  await first.agents.processes.killAllRuns();
  await expect.poll(() => first.LOOPS[0]?._running).toBe(false);
  for (const [at, file] of files.entries()) writeFileSync(file, left[at] ?? '');
  storage.setItem('loopMemory:lp1', kept);

  world[house].script([{ do: 'say', text: 'Correo mandado.' }], [{ do: 'say', text: 'VEREDICTO: BIEN' }]);
  const { LOOPS } = await start();
  await expect.poll(() => LOOPS[0]?.runs?.[0]?.state, { timeout: 20_000 }).toBe('ok');
  const [cut, resumed, review] = world[house].runs('turn');
  expect(review?.stdin).toContain('"""Correo mandado."""');
  if (house === 'claude') expect([resumed?.session, resumed?.stdin.trim()]).toEqual([cut?.session, NOTA_REINICIO]);
  // Without an account of its own, a thread of Codex is not resumed.
  else expect(resumed?.stdin).toMatch(/COMPRUEBA cómo quedó antes de repetirlo: [^\]]*Correo a Ana/);
});
