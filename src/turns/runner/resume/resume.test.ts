/*
 * Drives the resume logic through a whole runner whose clock, board and agent requests are in the
 * test's hands. A first runner stores a chat, a second one opens it as after a restart, and the
 * clock is then moved by hand until the timers of the resume are due. What the agent was asked
 * for, in order, is the main evidence; an empty list proves that nothing went on by itself. Some
 * tests change the panel, the board or a part of the runner between the opening and the timer,
 * because the resume must look at the state again when it fires.
 */
import { expect, test } from 'vitest';
import { memoryBoard, openRunner, restart, type Scripted } from '../../../../test/runner.ts';
import { unjudged } from '../../../../test/unjudged.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { ReplyOutcome } from '../../../outcome/reply-outcome.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { LeftTurns } from '../parts.ts';

const said = (content: string, more?: Partial<ChatMessage>): ChatMessage => ({ role: 'user', content, ...more });
const reply = (content: string, more?: Partial<ChatMessage>): ChatMessage => ({ role: 'assistant', content, ...more });

const CUT = reply('⚠ Interrumpido — se detuvo antes de terminar (el proceso no informó del motivo).');
const ANSWERED = [said('Pinta'), reply('Pintado')];

interface Stored {
  /**
   * Cloned before use, since the runner changes messages and arrays in place and the tests share
   * their constants.
   */
  history: ChatMessage[];
  /**
   * Runs before the save, for state that the chat must already have when the second runner opens
   * it.
   */
  mark?: (host: ChatHost) => void;
  ports?: Scripted;
}

/** The application starts, and opens a chat that it finds so. */
async function start({ history, mark = () => {}, ports }: Stored) {
  const before = openRunner();
  const chat = before.chat(structuredClone(history));
  mark(chat.host);
  await chat.host.save();
  return restart(before, chat, ports);
}

type Page = Awaited<ReturnType<typeof start>>;

const contents = (messages: readonly ChatMessage[] = []) => messages.map(({ content }) => content);

test('a task that a restart cut goes on, and the chat shows nothing of the cut', async () => {
  const page = await start({ history: [said('Pinta'), CUT] });
  // The mark is taken off the screen at once, while the turn itself still has its wait ahead.
  expect(page.seen).toContainEqual(['undraw', CUT]);
  // Should this page end before the turn begins, the next one finds the same task.
  const next = restart(page, page.chat);
  // This page has its own clock, so the first one has not moved yet. It finds no mark any more,
  // adds no restart note, and asks with the bare task.
  await next.clock.advance(600);
  expect(contents(next.asked[0]?.request.messages)).toEqual(['Pinta']);

  // The wait after opening is 600 ms: nothing may be asked at 599, and the next millisecond starts
  // the turn.
  await page.clock.advance(599);
  expect(page.asked).toEqual([]);
  await page.clock.advance(1);
  expect(contents(page.asked[0]?.request.messages)).toEqual([
    'Pinta',
    expect.stringMatching(/^\[Telvano was RESTARTED.*CONTINUE the task now/),
  ]);
  await page.asked[0]?.answer('Pintado');
  // The restart note was for the agent alone; the stored chat keeps just the task and its answer.
  expect(contents(page.disk.chats.get('c1')?.messages)).toEqual(['Pinta', 'Pintado']);
});

// The last column holds the final message of each request. An empty list means that the event made
// the due resume give up, for instance because the panel holds another chat, an answer has arrived
// or the user has stopped the task.
test.each<[event: string, happen: (page: Page) => unknown, tasks: string[]]>([
  ['nothing happens', () => {}, ['Pinta']],
  ['the chat is loaded anew', ({ runner, host }) => runner.resume.maybeResume(host), ['Pinta']],
  ['the user writes, and finds the task at work', ({ write, chat }) => write(chat, 'Y barniza'), ['Pinta']],
  ['its panel is closed', ({ panel }) => Object.assign(panel, { _disposed: true }), []],
  ['its panel gets another chat', ({ panel }) => Object.assign(panel, { convId: 'c2', history: [said('Otra')] }), []],
  ['it is answered on another road', ({ panel }) => panel.history.push(reply('Pintado')), []],
  ['it is stopped', ({ runner, host }) => runner.stops.markUserStopped(host), []],
])('a resume that is due looks again: %s', async (_event, happen, tasks) => {
  // Without a mark to drop no restart note is pushed, so the last message of the request is the
  // task itself.
  const page = await start({ history: [said('Pinta')] });
  await happen(page);
  // Far beyond the 600 ms of the wait, so that a second start would show up as a second entry.
  await page.clock.advance(10_000);
  expect(page.asked.map(({ request }) => request.messages?.at(-1)?.content)).toEqual(tasks);
});

test.each<[string, Partial<LeftTurns>]>([
  ['is taken up', { takeUp: () => true }],
  ['can not be taken up yet', { takeUp: () => false, isWaiting: () => true }],
])('a turn whose agent is still there is not run again when it %s', async (_name, left) => {
  const { runner, clock, host, panel, asked } = await start({ history: ANSWERED });
  panel.history.push(said('Barniza'));
  // Either method returning true settles the chat before maybeResume gets to set a timer, although
  // the new task is unanswered.
  Object.assign(runner.leftTurns, left);
  runner.resume.maybeResume(host);
  await clock.advance(10_000);
  expect(asked).toEqual([]);
});

const cutReply = (host: ChatHost) => host.setPendingContinuation({ acts: ['Creó a.ts'], dirs: ['d1'] });

test('a reply that was cut is continued, told what it had done, once its chat is free', async () => {
  const { asked, clock, panel, runner, host } = await start({ history: ANSWERED, mark: cutReply });
  panel.busy = true;
  await clock.advance(60_000);
  // A busy chat uses up tries of the timer but no repair, since a repair is counted when the turn
  // begins.
  expect([asked.length, runner.repairs.getRepairs('c1')]).toEqual([0, 0]);
  panel.busy = false;
  await clock.advance(3000);
  expect(asked[0]?.request.messages?.at(-1)?.content).toMatch(/^\[Telvano VERIFIER .*Creó a\.ts.*CONTINUE NOW/);
  // The empty object matches an object with whatever content but not null, so the continuation
  // must still be pending while its turn runs.
  expect([panel._contDirs, runner.repairs.getRepairs('c1'), host.pendingContinuation()]).toMatchObject([['d1'], 1, {}]);
});

test('a cut reply that was sent back twice, or whose chat never gets free, is left to the user', async () => {
  const spent = await start({ history: ANSWERED });
  // Two counted repairs exhaust MAX_REPAIR_ATTEMPTS, so maybeResume does not even set the timer.
  spent.runner.repairs.bumpRepairs('c1');
  spent.runner.repairs.bumpRepairs('c1');
  cutReply(spent.host);
  spent.runner.resume.maybeResume(spent.host);
  await spent.clock.advance(200_000);

  const busy = await start({ history: ANSWERED, mark: cutReply });
  busy.panel.busy = true;
  // The first look and its 40 retries all fall within this time. The last one sets no further
  // timer, so freeing the chat afterwards wakes nothing.
  await busy.clock.advance(121_000);
  busy.panel.busy = false;
  await busy.clock.advance(200_000);
  expect([spent.asked, busy.asked]).toEqual([[], []]);
});

test('a long plan in progress is pushed once for each chat', async () => {
  const pushed: unknown[] = [];
  const outcome: ReplyOutcome = {
    ...unjudged,
    continuaTareaLarga: ({ panel }, hasReported) => void pushed.push([panel.convId, hasReported]),
  };
  const plan = PLAN_LARGO.nuevo({ titulo: 'Reglas', total: 40 });
  const { runner, host } = await start({ history: ANSWERED, mark: (chat) => chat.setPlan(plan), ports: { outcome } });
  // The opening has already pushed the plan and put the chat into _resumedFor, which keeps this
  // second look from pushing it again.
  runner.resume.maybeResume(host);
  expect(pushed).toEqual([['c1', true]]);
});

/**
 * By default a card is idle, belongs to chat c1 and has noAutoRecover set, so a revival shows in
 * two fields that it flips.
 */
const card = (id: string, more: Partial<KanbanCard> = {}): KanbanCard => ({
  id,
  title: id,
  content: '',
  images: [],
  priority: 'none',
  agentConvId: 'c1',
  agentTitle: '',
  workspaceId: '',
  workspaceName: '',
  createdAt: 0,
  updatedAt: 0,
  createdBy: 'user',
  column: 'progress',
  runState: 'idle',
  noAutoRecover: true,
  ...more,
});

test('the cards of a resumed task run again, unless something has happened to them since', async () => {
  const cards = [
    card('free'),
    card('again', { executionId: 'e2' }),
    card('parked', { column: 'review' }),
    card('finished', { column: 'done' }),
    card('stopped', { paradaPorTi: true }),
    card('given', { agentConvId: 'c2' }),
    card('foreign'),
  ];
  // Leaves out "foreign", which has the right chat but is not named by the task.
  const kbCardIds = cards.slice(0, -1).map(({ id }) => id);
  // The task remembers run e1 of "again" while the board has e2, so that card belongs to another
  // run.
  const task = said('Pinta', { kbCardIds, kbCardSnaps: { again: { title: 'again', content: '', executionId: 'e1' } } });
  const board = memoryBoard(cards);
  const { runner, clock, host } = await start({ history: [task], ports: { board } });
  // A real start would bind the task's cards too; without it, the changes and the single save come
  // from the revival.
  runner.runs.start = () => {};
  await clock.advance(600);
  const revived = cards.filter(({ runState, noAutoRecover }) => runState === 'running' && !noAutoRecover);
  expect([revived.map(({ id }) => id), board.saves, host.panel._resumed]).toEqual([['free'], 1, true]);
});

test('after an error the user goes on with another model, and a wait of that turn wakes again', async () => {
  // The text names no interruption, so the opening leaves the error in place, at index 1.
  const { runner, host, asked, clock, disk } = await start({ history: [said('Pinta'), reply('⚠ Falta algo')] });
  expect(runner.resume.resumableAfterError(host)).toBe(1);
  runner.resume.continueAfterError(host);
  await clock.advance(0);
  expect(asked[0]?.request.messages?.at(-1)?.content).toMatch(/^\[The task above was interrupted by an error/);
  // A restart in the middle finds the error again.
  expect(disk.chats.get('c1')?.messages?.at(-1)).toMatchObject(reply('⚠ Falta algo'));
  // A lost connection makes the turn wait and try again by itself, which gives the second request
  // within these 8 seconds.
  await asked[0]?.fail('fetch failed');
  await clock.advance(8000);
  expect(asked).toHaveLength(2);

  // The stop is asked about before the history is read, so it rules out going on whatever error
  // the chat ends on.
  runner.stops.markUserStopped(host);
  expect(runner.resume.resumableAfterError(host)).toBeUndefined();
});
