/*
 * Checks that cards already running when their data root arrived stay put until the user starts
 * them, they become known, or they are refused. openCopied starts the play and watchdog parts and
 * hands out a mutable state that says whether newcomers are known and whether the board can be
 * saved. The tests change that state, advance the clock and look at the requests asked of agents.
 */
import { expect, test } from 'vitest';
import { openCards } from '../../test/cards.ts';
import { memoryStorage } from '../../test/runner.ts';
import { HOUR, MINUTE } from '../base/durations.ts';
import type { KanbanCard } from '../board/records.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { cardCompanions } from './newcomers.ts';

/**
 * The run id comes from the card id, so running('coming') gets 'x-coming', the same run that the
 * stored queue entry names.
 */
const running = (id: string, more: Partial<KanbanCard> = {}) =>
  ({ id, title: id, content: '', column: 'doing', runState: 'running', executionId: `x-${id}`, ...more }) as KanbanCard;

const NEW = { root: true, workspaces: [] };

/** Three cards were at work where the data root comes from: one by an agent, one by the manager, one on its way. */
function openCopied() {
  // Read through closures at the time of each call, so a test can change either flag after the
  // world is built.
  const state = { isKnown: false, isWritable: true };
  const storage = memoryStorage();
  storage.setItem('kbResolveQueue', JSON.stringify([{ cardId: 'coming', ejec: 'x-coming' }]));
  const cards = [running('agents', { agentConvId: 'a' }), running('managers'), running('coming')];
  const history: ChatMessage[] = [{ role: 'user', content: 'Pinta', kbCard: 'agents', _taskPending: true }];
  const saveBoard = () => state.isWritable;
  const world = openCards(cards, {
    agents: { a: history },
    ports: { saveBoard },
    runner: { storage, newcomers: { add() {}, isKnown: () => state.isKnown } },
  });
  const { parts, board, live, runner } = world;
  parts.play.start();
  parts.watchdog.start();
  const companions = cardCompanions({ board, live, runner, saveBoard }, parts);
  return { ...world, cards, state, companions };
}

test('cards that were at work elsewhere wait for the user, who may start each by itself', async () => {
  const { companions, cards, clock, asked, parts, state } = openCopied();
  const before = structuredClone(cards);
  await clock.advance(5 * HOUR);
  expect([asked.length, cards]).toEqual([0, before]);
  expect(companions.describe(NEW)).toEqual(['3 tarjetas en proceso']);

  parts.play.kbRunCards(cards.slice(0, 1));
  await clock.advance(MINUTE);
  expect(asked.map(({ request }) => request.convId)).toEqual(['a']);
  expect(companions.describe(NEW)).toEqual(['2 tarjetas en proceso']);

  // Exactly one request stands so far, so anything above one was asked after this change.
  state.isKnown = true;
  await clock.advance(10 * MINUTE);
  expect(asked.length).toBeGreaterThan(1);
});

test('after a no they stand still, once the disk has that', async () => {
  const { companions, cards, clock, asked, state } = openCopied();
  // refuse answers with the result of saveBoard: the cards are told to stop, yet the answer is
  // false until a save succeeds.
  state.isWritable = false;
  expect(await companions.refuse(NEW)).toBe(false);
  state.isWritable = true;
  expect(await companions.refuse(NEW)).toBe(true);
  state.isKnown = true;
  // The newcomer check no longer holds the cards back here, so an empty list shows that the stop
  // itself lasts.
  await clock.advance(5 * HOUR);
  expect(asked).toEqual([]);
  expect(cards.map(({ runState, paradaPorTi }) => [runState, paradaPorTi])).toEqual(Array(3).fill(['idle', true]));
});
