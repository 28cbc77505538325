// What becomes of an agent's reply: it counts, or it is sent back, with real processes and without a window.
import { expect, onTestFinished, test } from 'vitest';
import { answered } from '../../test/at-desk.ts';
import { setDesk } from '../../test/desk.ts';
import { startHeadless } from '../../test/headless.ts';
import type { Step } from '../../test/standins/index.ts';
import { createWorld } from '../../test/world.ts';

const says = (text: string): Step[] => [{ do: 'say', text }];
const RULE = `@@ZUV:rule_add:${Buffer.from('{"text":"Trata de usted"}').toString('base64')}@@`;
const WORK: Step = { do: 'edit', path: 'a.ts' };
const FIXED = 'He arreglado el fichero a.ts.';

test('one answer is enough where it is one, only one of two models acts, and nothing but work counts as work', async () => {
  const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
  world.codex.signIn();
  const { context, openChat } = await startHeadless(world);
  onTestFinished(context.agents.processes.killAllRuns);
  const { write, panel, texts } = await openChat('a');

  /** What the chat shows for the message, and how many runs that took. */
  async function ask(text: string, ...replies: Step[][]) {
    world.claude.script(...replies);
    const before = [world.claude, world.codex].map((cli) => cli.runs('turn').length);
    await write(text);
    await expect.poll(() => [panel.busy, panel.queue.length, texts().at(-1) === text]).toEqual([false, 0, false]);
    const runs = [world.claude, world.codex].map((cli, at) => cli.runs('turn').length - (before[at] ?? 0));
    return [texts().at(-1), ...runs];
  }

  expect(await ask('Arregla el fichero a.ts', [WORK, ...says(FIXED)])).toEqual([FIXED, 1, 0]);
  expect(await ask('Arregla el fichero a.ts', says(FIXED), [WORK, ...says('Ahora sí.')])).toEqual(['Ahora sí.', 2, 0]);
  const later = says('Te aviso cuando termine.');
  expect(await ask('Publica la web', [WORK, ...later], says('Publicada.'))).toEqual(['Publicada.', 2, 0]);
  expect(await ask('Apunta una regla: de usted', says(RULE))).toEqual([
    expect.stringMatching(/^Regla añadida\./),
    1,
    0,
  ]);
  expect(await ask('gracias', says('👍'))).toEqual(['👍', 1, 0]);
  expect(await ask('Usa la API de OpenAI para resumir los correos', says('Resumidos.'))).toEqual(['Resumidos.', 1, 0]);

  world.codex.script(says('Me gusta.'));
  expect(await ask('Pregunta a ChatGPT qué le parece este texto')).toEqual([
    expect.stringMatching(/^Me gusta\./),
    0,
    1,
  ]);
  const steps = 'Arregla el fichero a.ts. Que lo revise ChatGPT';
  expect(await ask(steps, [WORK, ...says(FIXED)])).toEqual([FIXED, 1, 0]);
});
