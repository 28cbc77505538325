/*
 * Plays scripted Claude sessions against a test clock to see how long a turn stays open for
 * background work, and what becomes of an answer given in between. A turn waits while its tasks
 * run, unless they are servers or nothing has moved for two hours. The later tests call the parts
 * directly: `isService` tells servers from work that ends, and `createInterimAnswers` and
 * `sinCierre` mark an interim answer and take out directives that would otherwise be carried out
 * too early.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { credential, event, hang, lastCall, say, startClaudeDriver } from '../../../../test/claude-driver.ts';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import type { Step } from '../../../../test/standins/index.ts';
import { inTurnScope } from '../../../accounts/main/turn-scope.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { Fields } from '../../../base/json.ts';
import { waits } from '../../waits.ts';
import { createInterimAnswers, sinCierre } from './interim.ts';
import { isService } from './services.ts';

const LOCAL = { modes: { ZUV_LOCAL: true } };
const DONE = '@@ZUV:kanban_done:a1@@';

const result = (text: string, output_tokens: number): Step =>
  event({ type: 'result', subtype: 'success', result: text, usage: { input_tokens: 1, output_tokens } });
/**
 * Reports the tasks that are running, with ids `t0`, `t1` and so on. Without descriptions the list
 * is empty, which tells the turn that its background work is over.
 */
const tasks = (...descriptions: string[]): Step =>
  event({
    type: 'system',
    subtype: 'background_tasks_changed',
    tasks: descriptions.map((description, at) => ({ task_id: `t${at}`, description, task_type: 'local_bash' })),
  });

test('a turn waits for the answer that follows its background work, and counts all that it used', async () => {
  const t = await startClaudeDriver(LOCAL);
  const key = 'q7/zq.zq-zq';
  const steps: Step[] = [
    tasks(`Test with ${key}`),
    result('Las pruebas siguen', 10),
    lastCall,
    { do: 'gate', name: 'go' },
    tasks(),
    say('Todo pasa'),
  ];
  // The task's description contains this credential's key, so the progress summary has to show
  // `[redacted]` in its place.
  const scope = t.scopeOf(credential('claude', '7', key));
  const { result: outcome, progress, reachesLastCall } = inTurnScope(scope, () => t.run(steps));
  await reachesLastCall();
  // The time after the first result runs out while the gate still holds back the empty task list.
  // The turn must report the work that is going on instead of ending with the first text.
  await t.clock.advance(waits.afterResult);
  expect(progress).toContainEqual({ tokens: 11, summary: 'Trabajo de fondo en marcha: Test with [redacted]' });
  t.world.claude.open('go');
  // The first result brings 1 + 10 = 11 tokens, and two further lots of 120 follow, 100 of each
  // being input. That makes 251 in all and 201 for the input.
  expect(await outcome).toMatchObject({ text: 'Todo pasa', tokens: 11 + 2 * 120, inputTokens: 1 + 2 * 100 });
});

test('a server that was left running holds up nothing', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const t = await startClaudeDriver(LOCAL);
  // The script hangs after its result, so only the timer can end this turn.
  const { result: outcome } = t.run([tasks('npm run dev'), result('Arrancado', 1), hang]);
  await t.awaitsTimer(waits.afterResult);
  await t.clock.advance(waits.afterResult);
  expect((await outcome).text).toBe('Arrancado');
});

// Both kinds lead to the same `tasks` folder: a new session names the scratch folder beside it, a
// resumed one names an output file within it.
test.each<[string, (folder: string) => Fields]>([
  ['new', (folder) => ({ type: 'system', subtype: 'init', scratchpad_path: join(folder, 'scratch') })],
  [
    'resumed',
    (folder) => ({ type: 'user', tool_use_result: { backgroundOutputPath: join(folder, 'tasks/t0.output') } }),
  ],
])(
  'work of a %s session in which nothing moves for two hours is ended, and what was said closes nothing',
  async (kind, tellsPlace) => {
    const t = await startClaudeDriver(LOCAL);
    const session = kind === 'resumed' ? { cruce: await t.session() } : {};
    const folder = join(t.world.folder, 'tasks');
    mkdirSync(folder);
    // The name has to match the id `t0` that `tasks` gives to its first description, because
    // growth of this file is what counts as movement.
    writeFileSync(join(folder, 't0.output'), '');
    const { result: outcome, progress } = t.run(
      [
        event(tellsPlace(t.world.folder)),
        tasks('Entrenar el modelo'),
        result(`Sigue en marcha ${DONE}`, 1),
        lastCall,
        hang,
      ],
      session,
    );
    await t.hangs();
    await t.awaitsTimer(waits.backgroundLook);
    // A progress entry without a summary is a sign of life. An hour without change brings no
    // second one; writing to the file brings exactly one more.
    const signsOfLife = () => progress.filter(({ summary }) => !summary).length;
    for (let minute = 0; minute < 60; minute++) await t.clock.advance(MINUTE);
    expect(signsOfLife()).toBe(1);
    writeFileSync(join(folder, 't0.output'), 'época 1');
    for (let minute = 0; minute < 119; minute++) await t.clock.advance(MINUTE);
    expect(signsOfLife()).toBe(2);
    expect(t.context.services.clock.now()).toBeGreaterThan(0);
    // Awaiting the outcome here would block the test, so a flag records whether the turn has
    // ended. The write came after 60 minutes, and 119 quiet ones are still under the two hours;
    // two more make 121 and end it.
    let ended = false;
    void outcome.then(() => {
      ended = true;
    });
    await Promise.resolve();
    expect(ended).toBe(false);
    await t.clock.advance(2 * MINUTE);
    expect((await outcome).text).toBe('Sigue en marcha');
  },
);

// One command that ends is enough for a no, since the turn has to wait for its outcome. The last
// row puts such a command behind thirty flags, where it must still be noticed.
test.each<[string, boolean]>([
  ['Start the dev server', true],
  ['npm run dev', true],
  ['python3 -m http.server 8000', true],
  ['tail -f app.log', true],
  ['Arranca el servidor en puerto 3000 en segundo plano', true],
  ['vite --port 5173 --host (background)', true],
  ['Run the server tests', false],
  ['Start the dev server, then run the tests', false],
  ['npm run dev && pytest', false],
  ['npm run build', false],
  ['npm run dev -- --port 3000 --access-logfile - --host=0.0.0.0', true],
  [`npm run dev${' --flag'.repeat(30)} && pytest`, false],
])('"%s" is left running: %s', (description, expected) => {
  expect(isService(description)).toBe(expected);
});

test('the word of the local web server counts, and its failure costs no answer', () => {
  const context = testContext();
  put(context.services.folders.application, {
    'web/app/native/mac3/tarea-larga.js':
      "exports.interino = (text) => { if (text.includes('?')) throw new Error('broken'); return text.includes('Sigo'); };",
  });
  const { largo, cierre } = createInterimAnswers(context);
  expect(cierre({ text: `Sigo${DONE}` }, 'r1')).toEqual({ text: 'Sigo', interino: true });
  expect(['Sigo', 'Hecho', '?'].map((text) => largo()?.(text))).toEqual([true, false, false]);
});

test('an answer in between is marked once', () => {
  const { marcaInterino, cierre } = createInterimAnswers(testContext());
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const answer = { ok: true, text: `Sigo @@ZUV:summary:todo\nhecho@@${DONE}` };
  marcaInterino('r1');
  // The first call uses up the mark and strips both directives, even the one that runs over a line
  // end. The second finds no mark and hands back the very same object.
  expect(cierre(answer, 'r1')).toEqual({ ok: true, text: 'Sigo ', interino: true });
  expect(cierre(answer, 'r1')).toBe(answer);
  // Of 501 marks the oldest, `n0`, is forgotten while `n1` still counts, so 500 are kept.
  for (let n = 0; n < 501; n++) marcaInterino(`n${n}`);
  expect([cierre(answer, 'n0'), cierre(answer, 'n1')]).toEqual([answer, expect.objectContaining({ interino: true })]);
});

// A directive on its own line in a fenced block is a quotation and stays; between backticks within
// a line it is taken out. In the last text one `@@` both ends a directive and begins the next, so
// the removal must leave `progreso` its opening sign.
test('an answer in between keeps only those directives that nobody carries out', () => {
  const block = `\n\`\`\`\n${DONE}\n\`\`\`\n`;
  expect(sinCierre(`${DONE}${block}${DONE}`)).toBe(block);
  expect(sinCierre(`Escribiré \`${DONE}\` al final: \`\`\`${DONE}\`\`\``)).toBe('Escribiré `` al final: ``````');
  expect(sinCierre('Sigo @@ZUV:summary:todo@@ZUV:kanban_done:[a1]@@ZUV:progreso:1/2@@')).toBe(
    'Sigo @@ZUV:progreso:1/2@@',
  );
});
