// A night in minutes: loops with gates, reviewers and limits, and a kill and a quit in between.
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from '../../test/app.ts';
import { answered, written } from '../../test/at-desk.ts';
import { setDesk } from '../../test/desk.ts';
import { storedLoop } from '../../test/loops.ts';
import { procFile } from '../../test/processes.ts';
import type { Run, Step } from '../../test/standins/index.ts';
import { playAgent } from '../../test/standins/mind.ts';
import { createWorld, type World } from '../../test/world.ts';
import { attempt } from '../base/answer.ts';
import { MINUTE } from '../base/durations.ts';

const says = (text: string): Step => ({ do: 'say', text });

/** Only the page's clock is moved, and the provider goes by the real one. */
const soon = () => Date.now() + 5000;

/** What becomes of the first try of a loop's work. */
const TROUBLES: Record<string, (work: Step[]) => Step[]> = {
  bien: (work) => [...work, says('Mandado el correo de bien.')],
  limite: () => [{ do: 'limit', resetsAt: soon() }],
  tarde: (work) => [...work, { do: 'limit', resetsAt: soon() }],
  muere: (work) => [...work, { do: 'kill', signal: 'SIGKILL' }],
  saturado: () => [{ do: 'apiError', status: 529, message: 'Overloaded' }],
  cuelga: (work) => [...work, { do: 'hang' }],
  corte: (work) => [...work, { do: 'hang' }],
};
/** Their work is done at the first try, and their reviewers have the trouble. */
const REVIEWED = ['revision', 'rechazo'];
const SAID: Record<string, string> = { rechazo: 'Añadido el saludo.' };
const BROKEN = 'roto';
const MAILS = [...Object.keys(TROUBLES), ...REVIEWED];

/** An agent that sends a mail unless it knows that it has done so, or looks and finds it sent. */
function mindOf(log: string, sent: () => string[]) {
  const memory = new Map<string | undefined, string>();
  const tried = new Set<string>();
  const isFirst = (what: string) => !tried.has(what) && Boolean(tried.add(what));

  return ({ stdin, session }: Run): Step[] => {
    const [talk = ''] = stdin.split('\n\n[OUTPUT LANGUAGE');
    const known = `${memory.get(session) ?? ''}\n${talk}`;
    memory.set(session, known);
    const [, id = ''] = [...known.matchAll(/\bcorreo de (\w+)/g)].at(-1) ?? [];
    if (talk.includes('VEREDICTO: BIEN')) {
      if (id === 'revision' && isFirst('review')) return [{ do: 'limit', resetsAt: soon() }];
      return [says(id === 'rechazo' ? 'VEREDICTO: MAL — falta el saludo' : 'VEREDICTO: BIEN')];
    }
    if (talk.includes('han rechazado la pasada')) {
      const hasAll = talk.includes('enviar rechazo') && talk.includes('Mandado el correo de rechazo');
      return [says(hasAll ? (SAID.rechazo ?? '') : 'No sé qué se ha hecho.')];
    }
    if (!id) return [says('Leído.')];
    const goesOn = !talk.includes(`correo de ${id}`) || stdin.includes(`enviar ${id}`);
    const isDone = goesOn && sent().includes(id);
    const real: Step = { do: 'shell', command: `echo ${id} >> '${log}'` };
    const work: Step[] = isDone ? [] : [{ do: 'run', command: `enviar ${id}`, meanwhile: [real] }];
    const trouble = isFirst(id) ? TROUBLES[id] : undefined;
    return trouble?.(work) ?? [...work, says(`Mandado el correo de ${id}.`)];
  };
}

/** Each gate tells of its mail once, and moves it away. */
function putLoops(world: World): void {
  const inbox = join(world.folder, 'inbox');
  mkdirSync(inbox);
  const loops = MAILS.map((name) => {
    writeFileSync(join(inbox, name), '');
    return storedLoop({
      name,
      id: `l-${name}`,
      task: 'Contesta lo que haya',
      gate: `rm '${join(inbox, name)}' && echo correo de ${name}`,
    });
  });
  loops.push(storedLoop({ name: BROKEN, id: BROKEN, task: 'Contesta', gate: 'no-existe-este-programa' }));
  const agentPlan = { workers: 1, reviewers: 1, why: '' };
  const text = JSON.stringify(loops.map((loop) => ({ ...loop, agentPlan })));
  writeFileSync(join(world.root, '.zuv/loops.json'), text);
}

async function open(world: World): Promise<App> {
  const app = await startApp({ world });
  // The reload would cut a gate that has moved its mail away, and has not told of it yet.
  await app.page.waitForFunction((names) => names.every((name) => localStorage.getItem(`loopMemory:l-${name}`)), MAILS);
  await app.page.clock.install({ time: Date.now() });
  await app.page.reload();
  await app.page.waitForFunction(() => window.zuv?.chatState.panels.length > 0);
  await app.page.waitForFunction(() => window.zuv.chatState.panels.every(({ _layoutConvId }) => !_layoutConvId));
  return app;
}

/** Ends the application and its agents in one moment. */
async function kill({ page, world, kill }: App): Promise<void> {
  const atWork = world.claude.runs('turn').filter(({ pid }) => procFile(pid, 'cmdline').includes(world.claude.path));
  const signal = (name: NodeJS.Signals) => {
    for (const { pid } of atWork) attempt(() => process.kill(-pid, name));
  };
  signal('SIGSTOP');
  await written(page);
  await kill();
  signal('SIGKILL');
}

test('after a night with everything at once, each mail was sent once, and what was found or failed can be read', async () => {
  const world = setDesk(createWorld(), { casa: ['a', 'b'] }, [answered('a'), answered('b')]);
  const log = join(world.folder, 'sent.log');
  const sent = () => (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : []);
  putLoops(world);
  playAgent(world.claude, mindOf(log, sent));

  let app = await open(world);
  await expect.poll(sent, { timeout: 60_000 }).toContain('cuelga');
  await kill(app);
  app = await open(world);
  await expect.poll(sent, { timeout: 60_000 }).toContain('corte');
  await app.control.choose('Telvano', 'Salir de Telvano');
  await app.exitCode;

  app = await open(world);
  const { page } = app;
  const found = () =>
    page.evaluate(
      (names) => names.filter((name) => localStorage.getItem(`loopMemory:l-${name}`)?.includes('findings')),
      MAILS,
    );
  for (let step = 0; step < 60 && (await found()).length < MAILS.length; step++) {
    await page.clock.fastForward(10 * MINUTE);
    await page.waitForTimeout(1000);
  }
  expect(sent().sort()).toEqual([...MAILS].sort());
  expect(await found()).toEqual(MAILS);
  await page.click('#tbLoops');
  for (const name of MAILS) await page.click(`.loop-name >> text="${name}"`);
  const readable = async () => (await page.locator('.loop-gist').allTextContents()).sort();
  await expect.poll(readable).toEqual(MAILS.map((name) => SAID[name] ?? `Mandado el correo de ${name}.`).sort());
  const told = await page.locator('#loopChatMsgs .msg').allTextContents();
  expect(told.filter((line) => line.includes(BROKEN))).toEqual([
    expect.stringMatching(/no funciona, corrígelo con «Editar»/),
  ]);
}, 600_000);
