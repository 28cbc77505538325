// The application ends while cards are on their way to their agents.
import { expect, test } from 'vitest';
import { boardOf, type Desk, emptyDesk, killEngine, openMortalCards } from '../../../test/mortal-cards.ts';
import { card, task } from '../../../test/tasks.ts';
import { MINUTE } from '../../base/durations.ts';

const SECONDS = 1000;

const EARLIER = [task('Lija', { _taskPending: false }), { role: 'assistant', content: 'Lijada.', ts: 1 }] as const;

const idle = (id: string, fields: Parameters<typeof card>[1]) =>
  card(id, { agentConvId: '', column: 'waiting', runState: 'idle', executionId: undefined, ...fields });

/** Two of one agent, one that is found by its title, one for a new agent, one without a title, and one of the manager. */
const newDesk = () =>
  emptyDesk(
    [
      idle('k1', { agentConvId: 'a' }),
      idle('k2', { agentConvId: 'a' }),
      idle('k3', { title: 'Barco azul' }),
      idle('k4', { title: 'Pinta la casa' }),
      idle('k5', { title: '(sin título)', content: 'Barre el taller' }),
      idle('k6', { title: 'Poda dos setos' }),
    ],
    [
      { id: 'a', title: 'Taller', messages: [...EARLIER] },
      { id: 'b', title: 'Barco azul', messages: [...EARLIER] },
    ],
    [
      { id: 'w1', name: 'Uno', folder: '/data/uno', panels: ['a', 'b'] },
      { id: 'w2', name: 'Dos', folder: '/data/borrada', panels: [] },
    ],
  );

type Page = Awaited<ReturnType<typeof openMortalCards>>;

/** The cards that were given to a chat, each as often as it was. */
function given({ agent, index, manager }: Page): string[] {
  const hosts = [...index.flatMap(({ id }) => agent(id)?.host ?? []), manager.host];
  const messages = hosts.flatMap(({ panel, history }) => [
    ...new Set([...history(), ...panel.queue.map(({ msg }) => msg)]),
  ]);
  return messages.flatMap(({ kbCard }) => kbCard ?? []).sort();
}

/** Answers whether the page lived to its end. */
async function dieAfter(effects: number, isWhole: boolean): Promise<boolean> {
  const desk: Desk = newDesk();
  const page = await openMortalCards(desk);
  page.life.effects = effects;
  page.parts.play.kbRunCards(page.cards);
  await page.clock.advance(3 * SECONDS);
  const hasLived = page.life.effects > 0;
  if (isWhole) killEngine(desk);

  const next = await openMortalCards(desk);
  await next.clock.advance(5 * SECONDS);
  // All of them, unless the application ended before it had stored the ▶.
  const all = boardOf(desk).cards.flatMap(({ id, executionId }) => (executionId ? id : []));
  const where = `after ${effects} effects, ${isWhole ? 'all' : 'the page'}`;
  expect(given(next), where).toEqual(all);
  await next.clock.advance(10 * MINUTE);
  expect(given(next), where).toEqual(all);
  expect(desk.storage.getItem('kbResolveQueue'), where).toBeNull();
  return hasLived;
}

test('a page storage that is full costs no card, only the time until the watchdog looks for it', async () => {
  const desk = newDesk();
  const { storage } = desk;
  desk.storage = {
    ...storage,
    setItem(key, value) {
      if (key === 'kbResolveQueue') throw new Error('QuotaExceededError');
      storage.setItem(key, value);
    },
  };
  const page = await openMortalCards(desk);
  page.life.effects = 8;
  page.parts.play.kbRunCards(page.cards);
  await page.clock.advance(3 * SECONDS);
  const next = await openMortalCards(desk);
  await next.clock.advance(10 * MINUTE);
  expect(given(next)).toEqual(next.cards.map(({ id }) => id));
});

test.each([
  ['page ends', false],
  ['application is killed', true],
])('wherever the %s, the next one brings each card to its agent within seconds, once', async (_what, isWhole) => {
  let effects = 0;
  while (!(await dieAfter(effects, isWhole))) effects++;
  expect(effects).toBeGreaterThan(20);
});
