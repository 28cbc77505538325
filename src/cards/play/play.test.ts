import { expect, test } from 'vitest';
import { type CardScene, openCards } from '../../../test/cards.ts';
import { memoryChat } from '../../../test/chat-host.ts';
import type { AskedTurn } from '../../../test/runner.ts';
import { card } from '../../../test/tasks.ts';
import { MINUTE } from '../../base/durations.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { waits } from '../../turns/waits.ts';
import type { CardPorts } from '../ports.ts';

const NOT_STARTED = 'La tarjeta no pudo iniciarse — pulsa ▶ de nuevo';
const BUSY = 'Su agente ya está con ello';

type Cards = [KanbanCard, ...KanbanCard[]];

/** "title" or "title@agent", each idle in "Planificado" and called k1, k2 and so on. */
const deal = (...named: string[]) =>
  named.map((name, at) => {
    const [title = '', agentConvId = ''] = name.split('@');
    const rest = { column: 'waiting', runState: 'idle', executionId: undefined } as const;
    return card(`k${at + 1}`, { ...rest, title, agentConvId, workspaceId: '', workspaceName: '' });
  }) as Cards;

function open(cards: Cards, scene?: CardScene) {
  const opened = openCards(cards, scene);
  const { asked, clock, parts } = opened;
  return {
    ...opened,
    async play(...wanted: KanbanCard[]) {
      parts.play.kbRunCards(wanted, { unpark: true });
      await clock.advance(10);
    },
    /** Each request so far: the chat, and the card of its newest task. */
    sent: () =>
      asked.map(({ request }) => {
        const { convId, messages } = request as unknown as { convId: string; messages: { content: string }[] };
        return `${convId}: ${messages.flatMap(({ content }) => /\[(k\d)\]/.exec(content)?.[1] ?? []).at(-1)}`;
      }),
  };
}

const ports = (agents: Partial<CardPorts['agents']>): CardScene => ({
  ports: { agents: { open: async () => undefined, hasFolder: async () => true, claim: () => undefined, ...agents } },
});

test('cards reach one agent in the order of their ▶, and its next one waits for its turn', async () => {
  const cards = deal('uno@a', 'dos@a');
  const { play, sent, order, asked, agent } = open(cards, { agents: { a: [] } });
  await play(...cards);
  expect([sent(), order.progress, order.waiting]).toEqual([['a: k1'], ['k2', 'k1'], []]);
  expect(cards.map(({ runReqId }) => runReqId)).toEqual([agent('a').panel.reqId, null]);
  await asked[0]?.answer('Hecho');
  expect(sent()).toEqual(['a: k1', 'a: k2']);
});

test.each<[when: string, arrange: (host: ChatHost, correct: () => void) => void]>([
  ['while it waits for its agent', (_host, correct) => correct()],
  [
    'while its task cannot be saved',
    (host, correct) => {
      const { saveProven } = host;
      host.saveProven = async (proof) => {
        if (!proof.messages?.some(({ kbCard }) => kbCard === 'k2')) return saveProven(proof);
        host.saveProven = saveProven;
        correct();
        return false;
      };
    },
  ],
])('a card that the user corrects %s is done as it reads now', async (_when, arrange) => {
  const cards = deal('uno@a', 'dos@a');
  const { play, asked, order, clock, agent } = open(cards, { agents: { a: [] }, runner: { outcome: {} } });
  await play(...cards);
  arrange(agent('a').host, () => Object.assign(cards[1] ?? {}, { content: 'de azul' }));
  for (const [at, id] of ['k1', 'k2'].entries()) {
    await asked[at]?.answer(`Pintada y repasada.\n@@ZUV:kanban_done:[${id}]@@\n@@ZUV:summary:Pintada@@`);
    await clock.advance(waits.queueRetry);
  }
  expect([order.done, asked.length]).toEqual([['k2', 'k1'], 2]);
  const told = asked[1]?.request.messages?.find(({ content }) => content?.includes('de azul'));
  expect(told?.content).toMatch(/^\[The user has edited the board card \[k2\].*\ndos\nde azul\]$/s);
});

test.each<[when: string, end: (turn: AskedTurn, reply: string) => Promise<void>]>([
  ['while its agent works on it', (turn, reply) => turn.answer(reply)],
  ['before its agent tries again', (turn) => turn.fail('API Error: 529 overloaded')],
])('a card that the user corrects %s is done as it reads now, in the next turn', async (_when, end) => {
  const cards = deal('uno@a');
  const { play, asked, order, clock } = open(cards, { agents: { a: [] }, runner: { outcome: {} } });
  await play(...cards);
  const reply = 'Pintada y repasada.\n@@ZUV:kanban_done:[k1]@@\n@@ZUV:summary:Pintada@@';
  cards[0].content = 'de azul';
  await end(asked[0] as AskedTurn, reply);
  await clock.advance(MINUTE);
  expect(asked[1]?.request.messages?.at(-1)?.content).toMatch(/^\[The user has edited .*\nuno\nde azul\]$/s);
  await asked[1]?.answer(reply);
  await clock.advance(MINUTE);
  expect([order.done, asked.length]).toEqual([['k1'], 2]);
});

test('a card whose agent’s chat could not be read keeps its agent, and starts no other', async () => {
  const [one] = deal('Web@lost');
  const nobody = {
    all: () => [],
    manager: () => undefined,
    isShared: () => false,
    hasWorkspaceFolder: () => true,
    openFailures: () => () => false,
  };
  const chats = { ...nobody, index: () => [], isWhole: () => false };
  const { play, toasts, asked } = open([one], { ports: { chats } });
  await play(one);
  expect([one, toasts, asked.length]).toMatchObject([{ agentConvId: 'lost', runState: 'idle' }, [NOT_STARTED], 0]);
});

test('two cards of one title share a new agent, which may close its card in its first turn', async () => {
  const cards = deal('Web', 'Web');
  const { play, sent, asked, clock, order } = open(cards, { runner: { outcome: {} } });
  await play(...cards);
  expect(cards.map(({ agentConvId, agentTitle, workspaceId }) => [agentConvId, agentTitle, workspaceId])).toEqual([
    ['nuevo1', 'Web', 'w1'],
    ['nuevo1', 'Web', 'w1'],
  ]);
  await asked[0]?.answer('La web está hecha y publicada.\n@@ZUV:kanban_done:[k1]@@\n@@ZUV:summary:Web hecha@@');
  await clock.advance(1000);
  expect([order.done, sent()]).toEqual([['k1'], ['nuevo1: k1', 'nuevo1: k2']]);
});

test('cards without a title get an agent each, named after what they ask for', async () => {
  const cards = deal('(sin título)', '(sin título)');
  for (const [at, content] of ['Pinta', 'Barre'].entries()) Object.assign(cards[at] ?? {}, { content });
  const { play } = open(cards);
  await play(...cards);
  expect(cards.map(({ agentTitle }) => agentTitle)).toEqual(['Pinta', 'Barre']);
});

test.each<[second: string, when: 'at once' | 'waiting' | 'working', toasts: string[]]>([
  ['on its way', 'at once', []],
  ['waiting behind another', 'waiting', []],
  ['at work', 'working', [BUSY]],
])('a second ▶ on a card that is %s has it done once', async (_what, when, told) => {
  const cards = deal('uno@a', 'dos@a');
  const { play, parts, sent, asked, clock, toasts } = open(cards, { agents: { a: [] } });
  const [first, second] = cards;
  parts.play.kbRunCards(cards);
  if (when === 'at once') parts.play.kbRunCards([second as KanbanCard]);
  await clock.advance(10);
  if (when === 'waiting') await play(second as KanbanCard);
  if (when === 'working') await play(first);
  for (let turn = 0; turn < 4; turn++) await asked.at(-1)?.answer('Hecho');
  expect([sent(), toasts]).toEqual([['a: k1', 'a: k2'], told]);
});

test('a card that was stopped before its agent got it, and played again, is done once', async () => {
  const cards = deal('uno@a', 'dos@a');
  const { parts, sent, asked, clock } = open(cards, { agents: { a: [] } });
  parts.play.kbRunCards(cards);
  Object.assign(cards[1] ?? {}, { runState: 'idle', paradaPorTi: true });
  parts.play.kbRunCards(cards.slice(1));
  await clock.advance(10);
  for (let turn = 0; turn < 3; turn++) await asked.at(-1)?.answer('Hecho');
  expect([sent(), cards[1]?.paradaPorTi]).toEqual([['a: k1', 'a: k2'], undefined]);
});

test('a card that is stopped as its agent takes it up, and played again, is done once', async () => {
  const cards = deal('uno@a', 'dos@a');
  const { play, parts, sent, asked, agent, toasts } = open(cards, { agents: { a: [] } });
  await play(...cards);
  const { host } = agent('a');
  const { saveProven } = host;
  host.saveProven = (proof) => {
    const saving = saveProven(proof);
    if (proof.messages) {
      parts.stops.kbStopCard(cards[1] as KanbanCard);
      parts.play.kbRunCards(cards.slice(1));
    }
    return saving;
  };
  for (let turn = 0; turn < 3; turn++) await asked.at(-1)?.answer('Hecho');
  expect([sent(), cards[1]?.runState, toasts]).toEqual([['a: k1', 'a: k2'], 'running', []]);
});

test('▶ lifts the stop of its agent, and waits for the turn that still ends', async () => {
  const cards = deal('uno@a');
  const { play, sent, asked, runner, agent } = open(cards, { agents: { a: [] } });
  await play(...cards);
  runner.stops.markUserStopped(agent('a').host);
  Object.assign(cards[0], { runState: 'idle', paradaPorTi: true });
  await play(...cards);
  await asked[0]?.answer('', { aborted: true, abortReason: 'lo detuviste tú', safeToReplay: false });
  expect([sent(), cards[0].runState, cards[0].noAutoRecover]).toEqual([['a: k1', 'a: k1'], 'running', false]);
});

test.each<[what: string, scene: CardScene]>([
  ['has no agent that can be opened', ports({})],
  [
    'loses each new agent to the user',
    ports({ claim: () => ({ host: memoryChat([], null).host, holds: () => false, release() {} }) }),
  ],
])('a card that %s goes to the manager, whose draft stays', async (_what, scene) => {
  const cards = deal('uno');
  const { play, manager, toasts, runner } = open(cards, scene);
  runner.stops.markUserStopped(manager.host);
  manager.composer.text = 'a medias';
  await play(...cards);
  const [message] = manager.host.history();
  expect(message?.content).toMatch(/^Estas son tareas .+ NO la marques hecha\.\n\n• \[k1\] uno — Media$/);
  expect([manager.composer.text, toasts, cards[0].runReqId]).toEqual(['a medias', [], manager.panel.reqId]);
  expect(manager.panel.busy).toBe(true);
});

test('an agent that never opens gives its place to the next card after a while, and gets nothing later', async () => {
  const cards = deal('uno@a', 'dos@b');
  let openLate = () => {};
  const scene = { agents: { a: [], b: [] } };
  const late = new Promise<void>((resolve) => {
    openLate = resolve;
  });
  const opened = open(cards, {
    ...scene,
    ...ports({
      async open(id) {
        if (id === 'a') await late;
        return opened.agent(id).host;
      },
      hasFolder: () => new Promise(() => {}),
    }),
  });
  const { play, sent, clock, toasts } = opened;
  await play(...cards);
  await clock.advance(90_000);
  openLate();
  await clock.advance(10_000);
  expect([sent(), cards.map(({ runState }) => runState), toasts]).toEqual([
    ['b: k2'],
    ['idle', 'running'],
    [NOT_STARTED],
  ]);
});

test('the stop of a chat that takes the panel while the pictures are copied is not lifted', async () => {
  const cards = deal('uno@a');
  const opened = open(cards, {
    agents: { a: [] },
    ports: {
      async kbCardAttachments() {
        Object.assign(opened.agent('a').panel, { convId: 'b', _userStopped: 1 });
        return [];
      },
    },
  });
  await opened.play(...cards);
  expect([opened.sent(), opened.agent('a').panel._userStopped, cards[0].runState]).toEqual([[], 1, 'idle']);
});

test('a card that is deleted while its pictures are copied is not begun, and leaves no copies', async () => {
  const cards = deal('uno@a');
  const deleted: string[] = [];
  const { play, sent, toasts } = open(cards, {
    agents: { a: [] },
    ports: {
      async kbCardAttachments() {
        cards.length = 0 as never;
        return [{ name: 'a.png', path: '/copias/a.png' }];
      },
      attachDelete: (path) => void deleted.push(path),
    },
  });
  await play(...cards);
  expect([sent(), deleted, toasts]).toEqual([[], ['/copias/a.png'], []]);
});

test('a card whose task was lost with its page is delivered in the same run, or waits for the user', async () => {
  const cards = [card('k1', { agentConvId: 'a' }), card('k2', { agentConvId: 'b' })] as Cards;
  const opened = open(cards, {
    agents: { a: [], b: [] },
    ...ports({ open: async (id) => (id === 'a' ? opened.agent(id).host : undefined) }),
  });
  const { parts, sent, clock, order } = opened;
  for (const each of cards) parts.play.deliver(each);
  expect(cards.map(parts.play.isDelivering)).toEqual([true, true]);
  await clock.advance(10);
  expect([sent(), order.review]).toEqual([['a: k1'], ['k2']]);
});

test('what is parked starts only by its own ▶, and keeps what was delivered meanwhile', () => {
  const answer = { text: 'Hecho', aparcada: true };
  const rest = { column: 'review', runState: 'idle', aparcadaEn: 1, revisarMotivo: 'Se atascó', restCount: 4 } as const;
  const parked = card('k1', { ...rest, doneAnswer: answer });
  const { parts, toasts, order } = open([parked]);
  parts.play.kbRunCards([parked]);
  expect([toasts, order.review]).toEqual([['No hay tarjetas que lanzar.'], ['k1']]);
  parts.play.kbRunCards([parked], { unpark: true });
  expect([order.progress, parked.restCount, parked.doneAnswer]).toEqual([['k1'], 0, answer]);
  expect([parked.aparcadaEn, parked.revisarMotivo]).toEqual([undefined, undefined]);
});

test('a page that ended between ▶ and the delivery leaves a card to the next one, which delivers it once', async () => {
  const cards = [card('k1', { agentConvId: 'a', runReqId: null }), card('k2', { runReqId: null })] as Cards;
  const { parts, sent, clock, manager } = open(cards, { agents: { a: [] } });
  parts.watchdog.start();
  await clock.advance(30 * 60_000);
  expect([sent(), manager.host.history()]).toEqual([['a: k1', 'nuevo2: k2'], []]);
});
