import { expect, test } from 'vitest';
import { memoryBoard, openRunner, restart } from '../../../../test/runner.ts';
import { card } from '../../../../test/tasks.ts';
import { SEE_ITS_CHAT } from '../../../board/lifecycle/reasons.ts';
import { troubleOf } from '../../../conversations/record/derive.ts';
import type { FailedTurn } from '../../records.ts';
import type { RunnerPorts } from '../ports.ts';

const KILLED = { externalKill: true, safeToReplay: false, actions: ['Editing a.ts'] };
const DONE = /NO las repitas.*Editing a\.ts/;

/** A chat whose first turn has just failed. */
async function failedTurn(error: string, more?: Partial<FailedTurn>, ports?: Partial<RunnerPorts>) {
  const opened = openRunner(ports);
  const chat = opened.chat();
  const { asked, clock, write } = opened;
  await write(chat, 'Trabaja');
  await asked.at(-1)?.fail(error, more);
  return {
    ...opened,
    ...chat,
    chat,
    /** What the user has got to read. */
    shown: () => chat.seen.flatMap(([call, what]) => (call === 'draw' ? (what as { content: string }).content : [])),
    /** What its status line has said between two tries; undefined for nothing. */
    rests: () => chat.seen.flatMap(([call, reason]) => (call === 'showRest' ? [reason] : [])),
    /** How often the engine was asked by the time that the wait ends, and just before. */
    async around(wait: number) {
      await clock.advance(wait - 1);
      const before = asked.length;
      await clock.advance(1);
      return [before, asked.length];
    },
  };
}

test('a killed agent goes on after a growing wait, told what it had done, and the chat shows nothing of it', async () => {
  const { asked, around, panel, shown } = await failedTurn('El sistema cortó el proceso', KILLED);
  const seconds = [8, 16, 32, 64, 128, 256, 300, 300];
  for (const [cuts, wait] of seconds.entries()) {
    const { reintentando } = troubleOf(panel.history);
    expect(reintentando).toBe(cuts < 4 ? '' : 'El sistema cortó el proceso Continúo yo solo desde donde se quedó.');
    expect(await around(wait * 1000)).toEqual([cuts + 1, cuts + 2]);
    expect(asked.at(-1)?.request.messages?.at(-1)).toMatchObject({
      role: 'user',
      content: expect.stringMatching(DONE),
    });
    await asked.at(-1)?.fail('El sistema cortó el proceso', KILLED);
  }
  // A night without a connection leaves no thousand notes.
  expect(panel.history).toHaveLength(3);
  await around(300_000);
  await asked.at(-1)?.answer('Hecho');
  expect([shown(), troubleOf(panel.history).reintentando]).toEqual([['Trabaja', 'Hecho'], '']);
});

type Failed = Awaited<ReturnType<typeof failedTurn>>;

test.each<[event: string, happen: (turn: Failed) => unknown, next: string | undefined]>([
  ['nothing', () => {}, 'Trabaja'],
  ['a message of the user, which waits behind the task', ({ write, chat }) => write(chat, 'Después'), 'Trabaja'],
  [
    'a stop of the user',
    ({ runner, host, rests }) => {
      runner.stops.markUserStopped(host);
      expect(rests()).toEqual(['socket hang up', undefined]);
    },
    undefined,
  ],
  ['the end of its panel', ({ panel }) => void Object.assign(panel, { _disposed: true }), undefined],
  [
    'an answer on another road, and a message that waits',
    async ({ write, chat, panel }) => {
      await write(chat, 'Después');
      panel.history.push({ role: 'assistant', content: 'Hecho' });
    },
    'Después',
  ],
])('while a cut task waits to go on: %s', async (_event, happen, next) => {
  const turn = await failedTurn('socket hang up');
  const { asked, clock } = turn;
  await happen(turn);
  await clock.advance(8000);
  await clock.advance(0);
  const tasks = asked.map(({ request }) => request.messages?.findLast(({ _hidden, _system }) => !_hidden && !_system));
  expect(tasks.slice(1).map((task) => task?.content)).toEqual(next ? [next] : []);
});

test('a request that is refused each time ends after three more tries, with its reason, whatever cut it before', async () => {
  const { asked, clock, shown } = await failedTurn('El sistema cortó el proceso', KILLED);
  const errors = [...Array(5).fill('El sistema cortó el proceso'), ...Array(9).fill('Prompt is too long')];
  for (const error of errors) {
    await clock.advance(300_000);
    await asked.at(-1)?.fail(error, KILLED);
  }
  expect([asked.length, shown().at(-1)]).toEqual([10, expect.stringMatching(/^⚠ Prompt is too long — .*Reenvía/)]);
});

test('a stopped chat counts a cut, and does not go on', async () => {
  const { runner, host, panel, around } = await failedTurn('¿Qué?', { needsUser: true });
  runner.stops.markUserStopped(host);
  const { length } = panel.history;
  expect(runner.failures.reanudaTrasCorteExterno(host, { ok: false, error: 'ZUV_TURNO_PARADO' })).toBe(false);
  expect([panel._cortesExternos, panel.history.length, await around(8000)]).toEqual([1, length, [1, 1]]);
});

test('a spent account is told once on screen, and the chat waits until its limit lifts', async () => {
  const limit = "You've hit your token limit — resets in 3 h 37 min (14:30).";
  const safe = { safeToReplay: true };
  const { asked, clock, disk, panel, shown, runner, host } = await failedTurn(limit, safe);
  expect(shown()).toEqual(['Trabaja', expect.stringContaining(`⏳ ${limit} — Se reanudará automáticamente`)]);
  expect(disk.chats.get('c1')?.messages).toHaveLength(1);

  const waits = [panel._tokenResetAt];
  for (const words of ['Usage limit reached', 'Usage limit reached, try again at Jan 3rd, 2026 5:08 PM.']) {
    runner.runs.start(host, { automatic: true });
    await clock.advance(0);
    await asked.at(-1)?.fail(words, safe);
    waits.push(panel._tokenResetAt);
  }
  expect(waits).toEqual([clock.now() + 13_020_000, clock.now() + 900_000, Date.parse('Jan 3, 2026 5:08 PM')]);
  expect(shown()).toHaveLength(2);
});

test.each([
  ['another word', 'Buenas noches', false, true],
  ['"continúa"', 'continúa', false, false],
  ['the same task once more', 'Trabaja', false, false],
  ['another word, after ✕', 'Buenas noches', true, false],
])('when %s waits for a limit, its notice says what does not go on', async (_name, word, isStopped, isLeft) => {
  const limit = "You've hit your token limit — resets in 1 h 0 min (14:30).";
  const { asked, chat, host, runner, shown, write } = await failedTurn(limit, { safeToReplay: false });
  if (isStopped) {
    await write(chat, 'continúa');
    runner.stops.markUserStopped(host);
    await asked.at(-1)?.answer('', { aborted: true, abortReason: 'lo detuviste tú' });
  }
  await write(chat, word);
  await asked.at(-1)?.fail(limit, { safeToReplay: true });
  expect(shown().at(-1)).toMatch(/^⏳ .* Se reanudará automáticamente/);
  expect(shown().at(-1)?.includes('La tarea anterior quedó sin terminar')).toBe(isLeft);
});

test('a lost connection is told between two tries, and its tasks go on as soon as it is back', async () => {
  let comesBack = () => {};
  const { asked, around, clock, runner, rests } = await failedTurn(
    'fetch failed',
    {},
    { onOnline: (run) => (comesBack = run) },
  );
  runner.failures.start();
  for (const seconds of [8, 16, 32, 64]) {
    await around(seconds * 1000);
    await asked.at(-1)?.fail('fetch failed');
  }
  expect(rests().at(-1)).toBe('fetch failed');
  await clock.advance(3000);
  comesBack();
  expect(await around(2000)).toEqual([5, 6]);
  // Only what is cut is woken.
  await asked.at(-1)?.answer('Hecho');
  comesBack();
  expect([await around(300_000), rests().at(-1)]).toEqual([[6, 6], undefined]);
});

test("a missing program is told after three more tries, and the queue waits for the user's next message", async () => {
  const error = 'spawn [local path] ENOENT';
  const { asked, around, chat, panel, shown, write } = await failedTurn(error);
  await write(chat, 'Después');
  for (const seconds of [8, 16, 32]) {
    await around(seconds * 1000);
    await asked.at(-1)?.fail(error);
  }
  expect(shown()).toEqual(['Trabaja', expect.stringMatching(/^⚠ El programa «claude» no está instalado/)]);
  expect([await around(900_000), panel.queue.length]).toEqual([[4, 4], 1]);
  await write(chat, 'Ya está');
  await asked.at(-1)?.answer('Hecho');
  const last = asked.slice(-2).map(({ request }) => request.messages?.at(-1)?.content);
  expect(last).toEqual(['Ya está', 'Después']);
});

test('a failing provider is asked again by longer and longer waits, until the user writes', async () => {
  const { asked, around, chat, panel, shown, write } = await failedTurn('Overloaded', { authRequired: true });
  for (const [tries, seconds] of [150, 225, 337.5, 506.25, 759.375, 900, 900].entries()) {
    expect(await around(seconds * 1000)).toEqual([tries + 1, tries + 2]);
    await asked.at(-1)?.fail('Overloaded', { authRequired: true });
  }
  expect(shown()).toEqual(['Trabaja', expect.stringContaining('⏳ Overloaded — es un error del proveedor')]);
  await write(chat, 'Otra cosa');
  expect([panel.queue.length, await around(900_000)]).toEqual([1, [8, 9]]);
  await asked.at(-1)?.answer('Hecho');
  await asked.at(-1)?.fail('Overloaded', { authRequired: true });
  expect([shown().length, await around(150_000)]).toEqual([4, [10, 11]]);
});

test('a turn goes on with another account at once, told what it had done', async () => {
  const flags = { cuentaSaturada: true, cuentaSinSesion: '3', safeToReplay: false, actions: ['Editing a.ts'] };
  const { asked, panel, shown } = await failedTurn('La cuenta 3 se quedó sin sesión', flags);
  expect(asked[1]?.request.messages).toMatchObject([
    { content: 'Trabaja' },
    { role: 'assistant', content: expect.stringMatching(/^↻ La cuenta 3.* — esa cuenta se quedó sin sesión/) },
    { role: 'user', content: expect.stringMatching(DONE) },
  ]);
  await asked[1]?.fail('La cuenta 3 se quedó sin sesión', flags);
  expect([asked.length, shown().length, panel.history.at(-1)?._unsafe]).toEqual([2, 2, true]);
});

test.each<[name: string, error: string, more: Partial<FailedTurn>, ending: string, isParked: boolean, goesOn: boolean]>(
  [
    ['acted', 'Token limit', { safeToReplay: false }, 'este intento ya ejecutó acciones reales', true, false],
    ['acted and ended without a word', '', { safeToReplay: false }, 'ya ejecutó acciones reales', true, false],
    ['lost its session', 'Sin sesión.', { sesionSuscripcion: true }, 'Sin sesión.', true, false],
    ['is refused for good', 'Plan ended · pay, and try again', { lasting: true }, 'Plan ended', true, false],
    ['has a model that no account may use', 'model_not_found', {}, 'ninguna de tus cuentas', false, false],
    ['needs an installation', 'installed Grok binary failed validation', {}, 'failed validation', true, true],
    ['needs the user', 'Not logged in.', {}, 'Entra desde el menú Cuentas', false, true],
  ],
)('a turn that %s is closed with a note', async (_name, error, more, ending, isParked, goesOn) => {
  const cards = ['own', 'next'].map((id) => card(id, { agentConvId: 'c1' }));
  const { runner, asked, chat, clock } = openRunner({ board: memoryBoard(cards) });
  const { host, panel } = chat();
  host.setPendingContinuation({ acts: [], dirs: [] });
  await runner.queue.sendMessage(host, { text: 'Trabaja', kbCard: 'own' });
  await clock.advance(0);
  await asked[0]?.fail(error, more);
  const _unsafe = more.safeToReplay === false;
  expect(panel.history.at(-1)).toMatchObject({ role: 'assistant', content: expect.stringMatching(/^⚠ /), _unsafe });
  expect(panel.history.at(-1)?.content).toContain(ending);
  expect(cards.map(({ noAutoRecover }) => Boolean(noAutoRecover))).toEqual([isParked, false]);
  expect(Boolean(cards[0]?.revisarMotivo)).toBe(isParked);
  // The provider's own words may have the user wait for what never comes.
  expect(cards[0]?.revisarMotivo === SEE_ITS_CHAT).toBe(_unsafe);
  expect(host.pendingContinuation() !== null).toBe(goesOn);
});

test('a task that is refused for good is over: what waits begins, and no restart takes it up again', async () => {
  const opened = openRunner();
  const { asked, clock, write } = opened;
  const chat = opened.chat();
  await write(chat, 'Trabaja');
  await write(chat, 'Después');
  const refusal = { lasting: true, safeToReplay: true };
  await asked[0]?.fail('Plan ended · pay, and try again', refusal);
  expect(asked[1]?.request.messages?.at(-1)?.content).toBe('Después');
  await asked[1]?.fail('Plan ended · pay, and try again', refusal);
  await clock.advance(900_000);
  expect([asked.length, chat.panel.history.at(-1)?.content]).toEqual([2, '⚠ Plan ended · pay, and try again']);

  const later = restart(opened, chat);
  await later.clock.advance(60_000);
  expect(later.asked).toEqual([]);
  // The user may find another model that takes it.
  expect(later.runner.resume.resumableAfterError(later.host)).toEqual(expect.any(Number));
});

test('a fault in the care for an old engine ends the turn with its note, and what waits goes on', async () => {
  const { runner, asked, chat, write } = openRunner();
  runner.engines.manejaMotorViejo = () => Promise.reject(new Error('¡Ay!'));
  const opened = chat();
  await write(opened, 'Trabaja');
  await write(opened, 'Después');
  await asked[0]?.fail('Claude Code 2.1.0 does not support this model');
  const contents = asked[1]?.request.messages?.map(({ content }) => content);
  expect(contents?.slice(0, 2)).toEqual(['Trabaja', '⚠ Claude Code 2.1.0 does not support this model']);
  expect(contents?.at(-1)).toBe('Después');
});
