// One agent with two cards. What it did for one of them proves nothing of the other.
import { expect, test } from 'vitest';
import { openCards } from '../../../../test/cards.ts';
import type { AskedTurn } from '../../../../test/runner.ts';
import { card } from '../../../../test/tasks.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { RanTurn } from '../../records.ts';

type World = ReturnType<typeof openCards>;
type Reply = [text: string, did?: Partial<RanTurn>];

const EDITED = { actions: ['Editing parser.ts'], safeToReplay: false as const };
const done = (...ids: string[]) => ids.map((id) => `\n@@ZUV:kanban_done:[${id}]@@`).join('');
const claim = (...ids: string[]): Reply => [`I fixed the parser.${done(...ids)}`];

/** A turn for several cards answers each of them on its own. */
const delivered = (id: string) => `@@ZUV:delivery:[${id}]@@\nI fixed the parser.\n@@ZUV:end_delivery@@\n`;

const wordsOf = ({ request }: AskedTurn) => request.messages?.at(-1)?.content ?? '';
const isSentBack = (turn: AskedTurn) => wordsOf(turn).includes('REJECTED');

/** Plays both cards. The agent answers whatever it is asked within five hours. */
async function live(reply: (cardId: string, times: number, world: World) => Reply | undefined) {
  const cards = ['k1', 'k2'].map((id) => card(id, { column: 'waiting', runState: 'idle', agentConvId: 'a' }));
  const world = openCards(cards, { agents: { a: [] }, runner: { outcome: {} } });
  world.parts.watchdog.start();
  world.parts.play.kbRunCards(cards);
  const times: Record<string, number> = {};
  let asked = 'k1';
  for (let at = 0, minutes = 0; minutes < 5 * 60; minutes++) {
    await world.clock.advance(MINUTE);
    for (; at < world.asked.length; at++) {
      const turn = world.asked[at] as AskedTurn;
      asked = /\[(k\d)\]/.exec(wordsOf(turn))?.[1] ?? asked;
      times[asked] = (times[asked] ?? 0) + 1;
      const [text, did] = reply(asked, times[asked] ?? 0, world) ?? [];
      if (text === undefined) await turn.fail('Cortado', { ...EDITED, externalKill: true });
      else await turn.answer(text, did);
    }
  }
  return { ...world, columns: cards.map(({ column }) => column), sentBack: world.asked.filter(isSentBack).length };
}

test.each<[what: string, second: Reply]>([
  ['the other one', [`I fixed the lexer.${done('k2')}`, EDITED]],
  ['the other one, and calls both done', [`I fixed both.${done('k1', 'k2')}`, EDITED]],
])('a card for which nothing was done is not completed by an agent that did %s', async (_what, second) => {
  const { columns } = await live((id) => (id === 'k1' ? claim('k1') : second));
  expect(columns).toEqual(['review', 'done']);
});

test.each<[how: string, reply: Parameters<typeof live>[0]]>([
  ['in one go', (id) => [claim(id)[0], EDITED]],
  ['and calls it done only when it is asked', (id, times) => (times === 1 ? ['Voy por la mitad.', EDITED] : claim(id))],
  ['before it was cut', (id, times) => (times === 1 ? undefined : claim(id))],
  ['and is sent back for a promise', (id, times) => (times === 1 ? ["I'll check back later.", EDITED] : claim(id))],
  ['without any tool', (id) => [`Rojo, azul y verde.${done(id)}`]],
])('an agent that did the work %s is never told that it did not', async (_how, reply) => {
  const { columns, sentBack } = await live(reply);
  expect([columns, sentBack]).toEqual([['done', 'done'], 0]);
});

test('a turn for several cards proves each of them, also after the user has steered one into it', async () => {
  const { columns, sentBack, asked } = await live((_id, times, { agent, runner }) => {
    const { host, panel } = agent('a');
    const [waiting] = panel.queue;
    if (times > 1 || !waiting) return [delivered('k1') + delivered('k2') + done('k1', 'k2')];
    runner.queue.steerNow(host, waiting.msg);
    return ['', { ...EDITED, aborted: true, abortReason: 'información nueva del usuario' }];
  });
  expect([columns, sentBack, asked.length]).toEqual([['done', 'done'], 0, 2]);
});
