import { expect, onTestFinished, test } from 'vitest';
import { MODELS } from '../../../../test/agent-work.ts';
import { answered } from '../../../../test/at-desk.ts';
import { setDesk } from '../../../../test/desk.ts';
import { startHeadless } from '../../../../test/headless.ts';
import type { Step } from '../../../../test/standins/index.ts';
import { createWorld } from '../../../../test/world.ts';

const WORDS = 'Hazlo con calma y anota lo que falte. '.repeat(65);
const TASK = `Revisa 300 fichas. ${WORDS}NUNCA toques la carpeta legal. ${WORDS}`.trim();

const reply = (done: number): Step[] => [
  { do: 'run', command: `revisa ${done}` },
  {
    do: 'say',
    text: `Hasta la ${done}. ${'La ficha está completa. '.repeat(2500)}\n@@ZUV:progreso:${done}/300|Fichas|${done}@@`,
  },
];

async function open(house: keyof typeof MODELS) {
  const world = setDesk(createWorld(), { uno: ['a'] }, [{ ...answered('a'), model: MODELS[house] }]);
  world.codex.signIn();
  const app = await startHeadless(world);
  onTestFinished(app.context.agents.processes.killAllRuns);
  return { world, ...(await app.openChat('a')) };
}

test('every request of a long task holds it whole, also for another model, and none grows without end', async () => {
  const { world, write, panel, host } = await open('claude');
  world.claude.script(reply(60), [{ do: 'gate', name: 'second' }, ...reply(120)]);
  world.codex.script(reply(180), reply(240), reply(300));

  await write(TASK);
  await expect.poll(() => world.claude.runs('turn')[1]?.waitingAt).toBe('second');
  panel.model = MODELS.codex;
  world.claude.open('second');
  await expect.poll(() => host.plan()?.abierto).toBe(false);

  const runs = [...world.claude.runs('turn').slice(0, 2), ...world.codex.runs('turn')];
  expect(runs.map(({ stdin }) => stdin.split(TASK).length - 1)).toEqual([1, 1, 1, 1, 1]);
  expect(Math.max(...runs.map(({ stdin }) => stdin.length))).toBeLessThan(135_000);
  expect(panel.history.find(({ content }) => content === TASK)).toMatchObject({ _taskPending: false });
});

test.each([
  ['claude', 'prompt is too long: 250000 tokens > 200000 maximum'],
  ['codex', "Codex ran out of room in the model's context window. Start a new thread or clear earlier history."],
] as const)('a task that %s has no room for is never cut: the user reads why, and goes on', async (house, message) => {
  const { world, write, texts, panel } = await open(house);
  world[house].script([{ do: 'apiError', status: 400, message }]);
  const task = 'línea de un registro\n'.repeat(10_000).trim();
  await write(task);
  await expect
    .poll(() => texts().at(-1))
    .toMatch(/Tu encargo tiene 209\.999 caracteres y no cabe.*Guarda el texto en un archivo/);
  expect(world[house].runs('turn').map(({ stdin }) => stdin.includes(task))).toEqual([true]);

  await write('Lee registro.txt');
  await expect.poll(() => [texts().at(-1), panel.busy]).toEqual(['Done.', false]);
  expect(world[house].runs('turn')[1]?.stdin.length).toBeLessThan(50_000);
});
