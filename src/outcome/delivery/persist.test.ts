import { expect, test } from 'vitest';
import { emptyWorld, openMortalPage } from '../../../test/mortal-page.ts';
import { memoryBoard, openRunner, restart } from '../../../test/runner.ts';
import { card, user } from '../../../test/tasks.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const NOT_CONFIRMED =
  '⚠ No se pudo confirmar la respuesta en disco. La tarea sigue pendiente y el turno está detenido.';

const verifyTurn = () => ({ ok: true, issues: [], styleOnly: false });

async function openTalk(cardIds: string[] = []) {
  const cards = cardIds.map((id) => card(id, { agentConvId: 'c1' }));
  const opened = openRunner({ board: memoryBoard(cards), outcome: { verifyTurn } });
  const talk = opened.chat([user('Pinta', cardIds.length > 0 ? { kbCardIds: cardIds } : {})]);
  opened.runner.runs.start(talk.host, { automatic: false });
  await opened.clock.advance(0);
  return { ...opened, ...talk, talk, cards, reply: async (text: string) => opened.asked.at(-1)?.answer(text) };
}

test('an answer, its line and the end of its task take one save together', async () => {
  const { reply, host, disk, clock } = await openTalk();
  const { saveProven } = host;
  let saves = 0;
  host.save = async () => ++saves > 0;
  host.saveProven = (proof) => {
    saves++;
    return saveProven(proof);
  };
  await reply('Pintada');
  await clock.advance(1000);
  const stored = [{ _taskPending: false }, { content: 'Pintada', appRk: expect.any(String) }];
  expect([saves, disk.chats.get('c1')?.messages]).toMatchObject([1, stored]);
});

test('a save that fails for a moment is tried once more, and nobody hears of it', async () => {
  const { reply, host, disk, panel, runner } = await openTalk();
  const { saveProven } = host;
  host.saveProven = (proof) => {
    host.saveProven = saveProven;
    return proof.messages === undefined;
  };
  await reply('Pintada');
  expect(disk.chats.get('c1')?.messages).toMatchObject([{ _taskPending: false }, { content: 'Pintada' }]);
  expect([shown(panel.history), runner.stops.isUserStopped(host)]).toEqual([['Pinta', 'Pintada'], false]);
});

const shown = (history: ChatMessage[]) =>
  history.flatMap(({ content, _hidden, _system }) => (_hidden || _system ? [] : content));

test.each([
  ['a task', []],
  ['a card', ['k1']],
])(
  'an answer to %s that the store refuses completes nothing, stops the chat, and is there after a restart',
  async (_what, cardIds) => {
    const opened = await openTalk(cardIds);
    const { disk, reply, cards, panel, asked, clock, runner, host } = opened;
    runner.watches.start();
    disk.refuses = true;
    await reply(['Pintada', ...cardIds.map((id) => `@@ZUV:kanban_done:[${id}]@@`)].join('\n'));
    expect(shown(panel.history)).toEqual(['Pinta', `Pintada\n\n${NOT_CONFIRMED}`]);
    expect(panel.history[0]).toMatchObject({ _taskPending: true, _taskStopped: true });
    expect(cards.map(({ column }) => column)).toEqual(cardIds.map(() => 'progress'));
    await clock.advance(600_000);
    expect([asked.length, runner.stops.isUserStopped(host)]).toEqual([1, true]);

    const next = restart(opened, { panel, disk: { ...disk, refuses: false } });
    await next.clock.advance(600_000);
    expect(next.asked).toHaveLength(0);
    await next.write(next.chat, 'sigue');
    expect(shown(next.panel.history)).toEqual(['Pinta', `Pintada\n\n${NOT_CONFIRMED}`, 'sigue']);
    await next.asked[0]?.answer('Ya estaba');
    expect(next.disk.chats.get('c1')?.messages?.[0]).toMatchObject({ content: 'Pinta', _taskPending: false });
  },
);

test.each([
  ['refused', true],
  ['taken', false],
])('a task is open again when its answer was %s while the user stopped the chat: %s', async (_what, isOpen) => {
  const { disk, reply, panel, host, runner } = await openTalk();
  const { saveProven } = host;
  disk.refuses = isOpen;
  host.saveProven = (proof) => {
    const saving = saveProven(proof);
    runner.stops.markUserStopped(host);
    return saving;
  };
  await reply('Pintada');
  expect([panel.history[0]?._taskPending, shown(panel.history)]).toEqual([isOpen, ['Pinta', 'Pintada']]);
});

test('wherever a page dies whose store refuses the answer, the answer is there once when the user goes on', async () => {
  for (let effects = 0, isOver = false; !isOver; effects++) {
    const world = emptyWorld();
    const page = openMortalPage(world, { outcome: { verifyTurn } });
    await page.write(page.chat, 'Pinta');
    page.disk.refuses = true;
    page.life.effects = effects;
    await page.reply('Pintada');
    isOver = page.life.effects > 0;

    const next = openMortalPage(world, { outcome: { verifyTurn } });
    await next.resume();
    await next.write(next.chat, 'sigue');
    const answers = shown(next.panel.history).filter((text) => text?.startsWith('Pintada'));
    expect([answers.length, next.asked.length], `after ${effects} effects`).toEqual([1, 1]);
  }
});

test('parts of a task that cannot be put together stop the turn, and the task stays open', async () => {
  const { reply, panel, disk, runner, host } = await openTalk();
  panel.history.unshift({ role: 'assistant', content: 'Uno', _hidden: true, _deliveryScopes: 'damaged' as never });
  await reply('Pintada');
  const record = { content: expect.stringMatching(/^Pintada\n\n⚠ No se pudieron componer/), _assemblyFailure: true };
  for (const history of [panel.history, disk.chats.get('c1')?.messages]) expect(history?.at(-1)).toMatchObject(record);
  expect([panel.history[1]?._taskPending, runner.stops.isUserStopped(host)]).toEqual([true, true]);
});
