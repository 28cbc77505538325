import { expect, test } from 'vitest';
import { openCards } from '../../../../test/cards.ts';
import { manualClock } from '../../../../test/clock.ts';
import { openInstallation, space } from '../../../../test/newcomers.ts';
import { memoryStorage, openRunner, openStored } from '../../../../test/runner.ts';
import { unjudged } from '../../../../test/unjudged.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { Api } from '../../../bridge/api.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { storeQueue } from '../../../conversations/record/stored-queues.ts';
import type {
  ChatMessage,
  Conversation,
  ConversationIndexEntry,
  QueuedMessage,
} from '../../../conversations/records.ts';
import { waits } from '../../../conversations/waits.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { Companions } from '../../../workspaces/newcomers/records.ts';

const said = (content: string, more?: Partial<ChatMessage>): ChatMessage => ({ role: 'user', content, ...more });
const reply = (content: string): ChatMessage => ({ role: 'assistant', content });
const queued = (text: string): QueuedMessage => ({ role: 'user', content: text, text, ts: 1, _qid: `q-${text}` });

const CUT = reply('⚠ Interrumpido — se detuvo antes de terminar (el proceso no informó del motivo).');

/** A data root that was copied here, with these chats. Its pages follow each other, and only the disks outlive them. */
function copiedRoot(chats: Record<string, ChatMessage[]>) {
  const installation = openInstallation();
  installation.state.workspaces = [space('w')];
  const { storage } = installation;
  const disk = new Map<string, Conversation>();
  for (const [id, messages] of Object.entries(chats)) disk.set(id, { id, messages });
  let now = 1_000_000;

  /** `shown` are the chats that have a panel. */
  async function open(shown: string[] = [...disk.keys()]) {
    const clock = manualClock(now);
    const { newcomers, questions, log } = installation.start(clock);
    const api: Partial<Api> = {
      convGet: async (id) => structuredClone(disk.get(id)?.messages ?? []),
      convNewest: async (id, count) => structuredClone(disk.get(id)?.messages?.slice(-count) ?? []),
    };
    /** The chats whose long plan is pushed on. */
    const pushed: (string | null)[] = [];
    const outcome = { ...unjudged, continuaTareaLarga: ({ panel }: ChatHost) => void pushed.push(panel.convId) };
    const opened = openRunner({ newcomers, storage, outcome, api: api as Api }, clock);
    const { runner, asked } = opened;
    const isWritable = { closed: true };
    Object.assign(opened.chats, {
      index: () => [...disk.values()] as ConversationIndexEntry[],
      async saveClosed(patch: Conversation) {
        const set = Object.entries({ ...disk.get(patch.id), ...patch }).filter(([, value]) => value !== null);
        if (isWritable.closed) disk.set(patch.id, Object.fromEntries(set) as unknown as Conversation);
        return isWritable.closed;
      },
    });
    for (const part of [runner.failures, runner.limits, runner.newcomers, runner.watches]) part.start();
    newcomers.meet();

    /** Loads a chat into a panel as the page does. */
    function load(id: string) {
      const chat = openStored(opened, id, disk.get(id));
      chat.disk.chats = disk;
      clock.after(waits.drainAfterLoad, () => void runner.queue.panelDrainOne(chat.host));
      runner.resume.maybeResume(chat.host);
      return chat;
    }
    const panels = Object.fromEntries(shown.map((id) => [id, load(id)]));
    return {
      ...opened,
      log,
      pushed,
      questions,
      isWritable,
      load,
      panel: (id: string) => panels[id] as ReturnType<typeof load>,
      /** What the agents were told last, by chat. */
      tasks: () => asked.map(({ request }) => `${request.convId}: ${request.messages?.at(-1)?.content}`),
      async pass(ms: number) {
        await clock.advance(ms);
        now = clock.now();
      },
    };
  }
  return { ...installation, disk, open };
}

test('what came unfinished rests until the user lets it in, and then goes on as after a restart', async () => {
  const root = copiedRoot({
    cut: [said('Pinta', { _taskPending: true })],
    failed: [said('Barre'), CUT],
    waits: [said('Hola'), reply('Hola')],
    planned: [said('Revisa'), reply('Llevo 3')],
    done: [said('Hola'), reply('Hola')],
    closed: [said('Lija')],
  });
  storeQueue(root.storage, 'waits', [queued('Friega')]);
  const planLargo = PLAN_LARGO.nuevo({ titulo: 'Reglas', total: 40 });
  root.disk.set('planned', { ...root.disk.get('planned'), id: 'planned', title: 'Las reglas', planLargo });
  const page = await root.open(['cut', 'failed', 'waits', 'planned', 'done']);
  await page.pass(5 * MINUTE);
  expect([...page.tasks(), ...page.pushed]).toEqual([]);
  expect(page.questions.map(({ about }) => about)).toEqual([
    ['Carpeta raíz de datos: 5 chats con una tarea sin terminar: «Las reglas»'],
  ]);
  const rests = (id: string) => page.panel(id).panel._nextTry?.reason ?? '';
  expect([rests('cut'), rests('done')]).toEqual([expect.stringContaining('aún no la has permitido'), '']);

  await page.questions[0]?.answer('yes');
  await page.pass(MINUTE);
  expect(page.tasks().sort()).toEqual([
    'cut: Pinta',
    expect.stringMatching(/^failed: \[Telvano was RESTARTED/),
    'waits: Friega',
  ]);
  expect([rests('cut'), page.pushed]).toEqual(['', ['planned']]);
});

test('what the user writes is answered at once, and is his own also after a reload', async () => {
  const root = copiedRoot({ cut: [said('Pinta', { _taskPending: true })], rest: [said('Lija')] });
  storeQueue(root.storage, 'cut', [queued('Friega')]);
  const page = await root.open();
  await page.pass(MINUTE);
  await page.write(page.panel('cut'), 'Hola');
  const fresh = page.chat([], null);
  await page.write(fresh, 'Crea');
  expect(page.tasks()).toEqual(['cut: Hola', expect.stringMatching(/: Crea$/)]);
  const working = page.panel('cut').panel._turnTaskUsers?.map(({ content }) => content);
  expect(working).toEqual(['Hola']);
  await page.asked[0]?.answer('Hola');
  await page.pass(HOUR);
  expect(page.tasks().length).toBe(2);

  // The page ends while the new chat is at work.
  const id = fresh.panel.convId ?? '';
  root.disk.set(id, fresh.disk.chats.get(id) as Conversation);
  const next = await root.open();
  await next.pass(MINUTE);
  expect(next.tasks()).toEqual([`${id}: Crea`]);
  expect(next.questions[0]?.about).toEqual(['Carpeta raíz de datos: Un chat con una tarea sin terminar']);

  await next.write(next.panel('rest'), 'continúa');
  expect(next.panel('rest').panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Lija']);
});

test('after a no nothing of it ever starts by itself, and its words stay in their chats', async () => {
  const root = copiedRoot({
    open: [said('Pinta', { _taskPending: true })],
    closed: [{ ...queued('Lija'), _sinLanzar: true }],
  });
  storeQueue(root.storage, 'open', [queued('Friega open')]);
  // One of them had just reached the chat.
  storeQueue(root.storage, 'closed', [queued('Lija'), queued('Friega closed')]);
  const page = await root.open(['open']);
  await page.pass(MINUTE);
  page.isWritable.closed = false;
  await page.questions[0]?.answer('no');
  expect(root.disk.get('closed')?.userStopped).toBeUndefined();
  page.isWritable.closed = true;
  await page.pass(2 * MINUTE);
  for (const [id, task] of [
    ['open', 'Pinta'],
    ['closed', 'Lija'],
  ]) {
    const stored = root.disk.get(id as string);
    expect(stored?.userStopped).toBe(1);
    expect(stored?.messages?.map(({ content }) => content)).toEqual([task, `Friega ${id}`]);
  }
  await page.write(page.load('closed'), 'Hola');
  await page.asked[0]?.answer('Hola');
  await page.pass(HOUR);
  expect(page.tasks()).toEqual(['closed: Hola']);
  await page.write(page.panel('open'), 'continúa');
  expect(page.panel('open').panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Pinta']);

  // Which is at work when the page ends.
  const next = await root.open();
  await next.pass(MINUTE);
  expect([next.questions, next.asked.length]).toEqual([[], 1]);
});

test('a no stops no chat that the user opens and goes on with meanwhile', async () => {
  const root = copiedRoot({ first: [said('Pinta')], second: [said('Lija')] });
  const page = await root.open([]);
  await page.pass(MINUTE);
  const { saveClosed } = page.chats;
  page.chats.saveClosed = async (patch) => {
    if (patch.id === 'first') await page.write(page.load('second'), 'Hola');
    return saveClosed(patch);
  };
  await page.questions[0]?.answer('no');
  await page.pass(MINUTE);
  expect(page.tasks()).toEqual(['second: Hola']);
  expect(root.disk.get('first')?.userStopped).toBe(1);
  expect(root.disk.get('second')?.userStopped).toBeFalsy();
  expect(root.disk.get('second')?.messages?.find(({ content }) => content === 'Hola')?._taskStopped).toBeFalsy();
});

test('in the user’s own data root nothing waits for the main process to tell what is new', async () => {
  const { newcomers } = openInstallation('').start();
  const opened = openRunner({ newcomers });
  const cut = openStored(opened, 'cut', { id: 'cut', messages: [said('Pinta', { _taskPending: true })] });
  const left = openStored(opened, 'left', { id: 'left', messages: [said('Lija', { _taskPending: true })] });
  await opened.write(left, 'Hola');
  expect(left.host.history().some(({ _taskStopped }) => _taskStopped)).toBe(false);
  opened.runner.resume.maybeResume(cut.host);
  await opened.clock.advance(MINUTE);
  expect(opened.asked.map(({ request }) => request.convId).sort()).toEqual(['cut', 'left']);
});

test('the manager’s task waits like any other, and no chat goes on under its name', async () => {
  const storage = memoryStorage();
  storage.setItem('zuvHistory', JSON.stringify([said('Reparte', { _taskPending: true })]));
  const state = { isKnown: false };
  const kinds: Companions[] = [];
  const newcomers = { add: (kind: Companions) => void kinds.push(kind), isKnown: () => state.isKnown };
  const { runner, manager, agent, clock, asked, write } = openCards([], {
    agents: { __zuv_manager__: [said('Lija')] },
    runner: { storage, newcomers },
  });
  for (const part of [runner.newcomers, runner.watches]) part.start();
  for (const { host } of [manager, agent('__zuv_manager__')]) runner.resume.maybeResume(host);
  await clock.advance(HOUR);
  expect(asked).toEqual([]);
  await write(manager, 'Hola');
  expect(manager.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Hola']);
  await asked[0]?.answer('Hola');
  await clock.advance(HOUR);
  expect(asked.length).toBe(1);

  state.isKnown = true;
  for (const kind of kinds) kind.welcome?.({ root: true, workspaces: [] });
  await clock.advance(MINUTE);
  expect(asked.at(-1)?.request.messages?.at(-1)?.content).toBe('Lija');
});
