/*
 * Takes chats through turns that fail for their model and checks what follows: an engine update, a
 * question to the provider, another turn or a closing note. `failedTurn` brings a chat to its
 * first failure and leaves each update pending, so that a test can let other things happen before
 * it ends the update. The length of `asked` then shows whether a turn ran again, and `last()`
 * gives the text with which the chat ended.
 */
import { expect, test } from 'vitest';
import { openRunner, restart } from '../../../../test/runner.ts';
import type { CliUpdateResult } from '../../../agents/records.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { Api } from '../../../bridge/api.ts';
import type { FailedTurn } from '../../records.ts';

/**
 * The wording has to match both patterns of `versionsIn`, or the failure would name no versions.
 */
const tooOld = (ran: string) => `Claude Code ${ran} does not support this model; version 2.2.0 or newer is required`;
const INVALID = 'It may not exist or you may not have access to it.';
const RETRY = 'No cambio tu modelo: reenvía tu mensaje para reintentar.';
const NAME = 'claude-opus-5';

type Ids = Awaited<ReturnType<Api['modelsFresh']>>;

/** A chat whose turn has failed, and updates that the test ends. */
async function failedTurn(error: string, model = NAME, listed: Ids = { ok: false }) {
  const updates: { minVersion?: string; end(result: CliUpdateResult | Error): Promise<void> }[] = [];
  // Reads `opened` only when an update ends, by which time it is set, though it is declared
  // further down.
  const cliUpdate = ({ minVersion }: { minVersion?: string }) =>
    new Promise<CliUpdateResult>((resolve, reject) => {
      async function end(result: CliUpdateResult | Error): Promise<void> {
        if (result instanceof Error) reject(result);
        else resolve(result);
        // Lets the code that waits for the update run on, so that a test can look at the chat
        // right after `end`.
        await opened.clock.advance(0);
      }
      updates.push({ minVersion, end });
    });
  const opened = openRunner({ api: { cliUpdate, modelsFresh: async () => listed } as unknown as Api });
  const agent = opened.chat();
  agent.panel.model = model;
  const { asked, write } = opened;
  // Fails the latest turn, so after another try the same function fails that one.
  const fail = (said: string, more?: Partial<FailedTurn>) => asked.at(-1)?.fail(said, more);
  await write(agent, 'Trabaja');
  // Only this first failure has an action by default. Later tests look for it to see that the next
  // agent learns what was done.
  await fail(error, { actions: ['Editing a.ts'] });
  return { ...opened, ...agent, agent, updates, fail, last: () => agent.panel.history.at(-1)?.content };
}

test('an engine that is too old is updated, and the turn runs again with its model, told what it had done', async () => {
  const { asked, fail, last, panel, updates } = await failedTurn(tooOld('2.1.0'));
  expect([updates[0]?.minVersion, panel._nextTry?.reason]).toEqual(['2.2.0', 'Actualizando el motor de Claude…']);
  await updates[0]?.end({ ok: true, after: '2.2.3' });
  expect([asked[1]?.request.model, panel._nextTry?.reason]).toEqual([asked[0]?.request.model, undefined]);
  expect(asked[1]?.request.messages?.at(-1)?.content).toContain('Editing a.ts');

  // The hour is not over, but 2.1.0 is lower than the 2.2.3 that the last update left, so a second
  // update is due. It leaves 2.2.3 again, which was already tried, and the turn closes with both
  // versions.
  await fail(tooOld('2.1.0'));
  await updates[1]?.end({ ok: true, after: '2.2.3' });
  expect(last()).toBe(
    `⚠ ${NAME} necesita el motor de Claude 2.2.0 o más nuevo y el turno corrió con el 2.1.0, aunque el instalado es ` +
      `2.2.3. ${RETRY}`,
  );
  expect(asked).toHaveLength(2);
});

test('the newest engine that still fails is not updated again', async () => {
  const { asked, fail, last, updates } = await failedTurn(tooOld('2.1.0'));
  // A failed update still counts when the version it leaves is not below the needed one, here
  // 2.2.0 for 2.2.0, so the turn runs again.
  await updates[0]?.end({ ok: false, after: '2.2.0', error: 'npm' });
  // Names no needed version, and 2.2.0 is what the last update left, so none is due. The provider
  // gives no list, which counts as still offered, and the tried engine is told as failing.
  await fail('Claude Code 2.2.0 does not support this model');
  expect([asked.length, updates.length]).toEqual([2, 1]);
  expect(last()).toBe(
    `⚠ ${NAME} sigue fallando (motor de Claude 2.2.0, que ya llega): Claude Code 2.2.0 does not support this model ${RETRY}`,
  );
});

const NEEDS = `${NAME} necesita el 2.2.0 o más nuevo; el instalado es el`;

// The version in each note shows its source: 2.1.5 is what the update left, and 2.1.0 is the one
// the turn ran with, used when the update told none. The last row succeeds, so it passes as an
// update, and only `decide` finds 2.1.5 below 2.2.0.
test.each<[name: string, result: CliUpdateResult | Error | undefined, said: string]>([
  ['fails', { ok: false, error: 'sin red', after: '2.1.5' }, `No se pudo actualizar …: sin red. ${NEEDS} 2.1.5.`],
  ['cannot be made', new Error('No handler'), `No se pudo actualizar …: ?. ${NEEDS} 2.1.0.`],
  ['never ends', undefined, `No se pudo actualizar …: tiempo agotado. ${NEEDS} 2.1.0.`],
  [
    'brings nothing newer',
    { ok: true, after: '2.1.5' },
    `${NAME} necesita … 2.2.0 o más nuevo; el que se usa es el 2.1.5 y actualizarlo no dio uno más nuevo.`,
  ],
])('an update that %s is told', async (_name, result, said) => {
  const { asked, clock, last, panel, updates } = await failedTurn(tooOld('2.1.0'));
  // Without a result the clock has to pass `waits.engineUpdate`, after which the update counts as
  // timed out.
  if (result) await updates[0]?.end(result);
  else await clock.advance(6 * MINUTE);
  expect(last()).toBe(`⚠ ${said.replace('…', 'el motor de Claude')} ${RETRY}`);
  // The note of what was done is taken off the history before the ending is added; left there, it
  // would make one message more.
  expect([asked.length, panel.history.length]).toEqual([1, 3]);
});

test('a chat that waits for the user is not started by an update', async () => {
  const { asked, last, runner, updates } = await failedTurn(tooOld('2.1.0'));
  // Set while the update runs, since whether the chat may go on is asked only after it. The update
  // names no version, hence 'desconocido'.
  runner.tasks.taskWaitOnly = () => true;
  await updates[0]?.end({ ok: true });
  expect([asked.length, last()]).toEqual([
    1,
    `⚠ ${NAME} necesita el motor de Claude 2.2.0 o más nuevo y el turno corrió con el 2.1.0, aunque el instalado es ` +
      `desconocido. ${RETRY}`,
  ]);
});

type Failed = Awaited<ReturnType<typeof failedTurn>>;

// In the first three rows the failed turn is no longer current when its update ends, so it neither
// runs again nor closes. In the last row the second failure starts its own update and takes over
// from the first: one turn failed, one written by the user and one run again make three.
test.each<[event: string, happen: (turn: Failed) => unknown, turns: number, updates: number]>([
  ['the user stops the chat', ({ runner, host }) => runner.stops.markUserStopped(host), 1, 1],
  ['the chat is closed', ({ panel }) => void Object.assign(panel, { _disposed: true }), 1, 1],
  ['the user writes', ({ write, agent }) => write(agent, 'Después'), 2, 1],
  [
    'the next try fails too',
    async ({ write, agent, fail }) => {
      await write(agent, 'Después');
      await fail(tooOld('2.1.0'));
    },
    3,
    2,
  ],
])('while the engine is being updated %s', async (_event, happen, turns, count) => {
  const turn = await failedTurn(tooOld('2.1.0'));
  const { asked, panel, updates } = turn;
  await happen(turn);
  for (const update of updates) await update.end({ ok: true, after: '2.2.0' });
  expect([asked.length, updates.length]).toEqual([turns, count]);
  // The version is recorded even for a turn that is no longer current, so that the next failure
  // can build on it. No assistant message means that no note was written.
  expect([panel._cliIntento?.version, panel.history.some(({ role }) => role === 'assistant')]).toEqual([
    '2.2.0',
    false,
  ]);
});

test.each<[event: string, goOn: (turn: Failed) => Promise<Failed['asked']>]>([
  [
    'the user writes',
    async ({ agent, asked, write }) => {
      await write(agent, 'Después');
      return asked;
    },
  ],
  [
    'the application starts again',
    async (turn) => {
      // The `asked` of the restarted runner, not the one from before.
      const { asked, clock } = restart(turn, turn);
      await clock.advance(MINUTE);
      return asked;
    },
  ],
])('when %s during an update, the agent is told what it had done', async (_event, goOn) => {
  // The update never ends here, so the note has to be in the history from the moment of the
  // failure, not from the next try.
  const asked = await goOn(await failedTurn(tooOld('2.1.0')));
  expect(asked.at(-1)?.request.messages?.map(({ content }) => content)).toContainEqual(
    expect.stringContaining('Editing a.ts'),
  );
});

// The failure names no versions, so only age decides. A skipped update counts as 50 minutes older:
// after 9 minutes it is 59 old and holds, after 11 it is 61 and a new one is due.
test('an update that was skipped may be made again after ten minutes', async () => {
  const failure = 'issue with the selected model';
  const { clock, fail, updates, write, agent } = await failedTurn(failure);
  await updates[0]?.end({ ok: true, skipped: true, after: '2.2.0' });
  await clock.advance(9 * MINUTE);
  await fail(failure);
  expect(updates).toHaveLength(1);
  // The failure before this closed the turn, as 2.2.0 had been tried, so a new message is needed
  // to have a turn that can fail.
  await write(agent, 'Otra vez');
  await clock.advance(2 * MINUTE);
  await fail(failure);
  expect(updates).toHaveLength(2);
});

// The list gives 'grok-9' without its house and still matches 'grok:grok-9'. Without a usable list
// the model counts as offered, so it gets its second try; only a list that lacks it ends the turn
// at once.
test.each<[name: string, listed: Ids, tries: number, ending: string]>([
  ['is still offered', { ok: true, ids: ['grok-9'] }, 2, `⚠ ${INVALID}`],
  ['cannot be asked about', { ok: false }, 2, `⚠ ${INVALID}`],
  [
    'is gone',
    { ok: true, ids: ['grok:grok-8'] },
    1,
    `⚠ ${INVALID} — No cambio tu modelo: elige otro o reenvía tu mensaje para reintentar.`,
  ],
])('a model that the provider calls invalid and that %s', async (_name, listed, tries, ending) => {
  const { asked, fail, last } = await failedTurn(INVALID, 'grok:grok-9', listed);
  if (tries > 1) await fail(INVALID);
  expect([asked.length, last()]).toEqual([tries, ending]);
});

// The hint is added only where the sentence does not already say how to go on.
test.each([
  [
    'La cuenta se quedó sin sesión. Pulsa ▶ para reintentar.',
    'La cuenta se quedó sin sesión. Pulsa ▶ para reintentar.',
  ],
  ['Sin sesión.', 'Sin sesión. Pulsa ▶ para seguir.'],
])('a lost session tells how to go on: %s', (error, sentence) => {
  const { runner } = openRunner();
  expect(runner.engines.textoDeSesion({ ok: false, error })).toBe(sentence);
});
