// Thirty cards, their agents and the manager, left alone for a night in which anything may happen, the end of every process
// included. Some of the cards are deleted meanwhile.
import { expect, test } from 'vitest';
import {
  boardOf,
  type Desk,
  type EngineTurn,
  emptyDesk,
  endTurn,
  killEngine,
  openMortalCards,
} from '../../../test/mortal-cards.ts';
import { randomFrom } from '../../../test/random.ts';
import { RAN } from '../../../test/runner.ts';
import { card } from '../../../test/tasks.ts';
import { DAY, HOUR, MINUTE } from '../../base/durations.ts';
import { ANSWER_FIRST, LEFT_UNFINISHED } from '../../board/lifecycle/reasons.ts';
import { readOwnHistory } from '../../conversations/record/own-history.ts';
import { REASONS } from './texts.ts';

const fail = (error: string, safeToReplay?: boolean) => (turn: EngineTurn) =>
  endTurn(turn, { ok: false, error, ...(safeToReplay !== undefined && { safeToReplay }) });

const say = (text: string) => (turn: EngineTurn) => endTurn(turn, { ...RAN, text });

const deliveryOf = (id: string) => `El cartel de ${id} ya dice lo que pedías.`;

function finish(turn: EngineTurn): void {
  const [id = ''] = turn.cardIds;
  say(`${deliveryOf(id)}\n@@ZUV:kanban_done:[${id}]@@\n@@ZUV:summary:Cartel cambiado@@`)(turn);
}

const ask = (turn: EngineTurn) =>
  say(`@@ZUV:await_user:[${turn.cardIds[0]}]:¿Cuál de los dos precios vale para la tienda?@@`)(turn);

/** What becomes of a turn. */
const DEEDS = {
  finish,
  finishSoon: finish,
  finishAtLast: finish,
  finishWell: finish,
  refuse: fail('400 invalid_request_error: prompt is too long', true),
  die: fail('Caído'),
  reachLimit: fail("You've hit your session limit"),
  findNoServer: fail('API Error: 529 overloaded_error'),
  breakOff: fail('Se cortó', false),
  lie: say('Todo hecho.'),
  leaveOpen: say('Los precios están revisados; faltan las fotos.'),
  ask,
  hang() {},
  vanish: (turn: EngineTurn) => void Object.assign(turn, { isLost: true }),
};

type Deed = keyof typeof DEEDS;

const NAMES = Object.keys(DEEDS) as Deed[];

const FAILURES: readonly Deed[] = ['refuse', 'die', 'reachLimit', 'findNoServer', 'breakOff', 'hang'];
const LEFT_OPEN: readonly Deed[] = ['lie', 'leaveOpen'];

/** A card that is parked for this reason has seen one of these. */
const CAUSES: readonly (readonly [reason: string, deeds: readonly Deed[]])[] = [
  [ANSWER_FIRST, ['ask']],
  ['el proceso terminó sin devolver respuesta', ['vanish']],
  ['sin avance en el último intento', LEFT_OPEN],
  [LEFT_UNFINISHED, LEFT_OPEN],
  // An error before another turn of the chat, or before a restart, counts as an end.
  [REASONS.notClosed, [...LEFT_OPEN, ...FAILURES, 'vanish']],
  [REASONS.groupNotClosed, [...LEFT_OPEN, ...FAILURES, 'vanish']],
  [REASONS.failed, FAILURES],
  [REASONS.noProgress, FAILURES],
  [REASONS.groupNoProgress, FAILURES],
];

const WORDS =
  'alba barco cedro duna erizo faro grulla hielo iris jarra kiosco lince mirlo nube olivo perla quinoa roble sauce tilo ' +
  'urraca valle wolframio xenon yegua zorro abeto brisa coral delfin';

const DELETED = 'a3';

/** How many cards are deleted, here or on another computer. */
const DELETED_CARDS = 4;

/** Most cards have an agent. One in eight is found by its title, one gets a new agent, and one is the manager's. */
function newDesk(): Desk {
  const words = WORDS.split(' ');
  const agents = words.slice(0, 10).map((word, n) => ({ id: `a${n}`, title: `Agente ${word}`, messages: [] }));
  const cards = words.map((word, n) => {
    const agent = agents[n % agents.length];
    // No agent can be opened in the workspace that the last one's title names.
    const ways = [{ title: `${agent?.title}` }, {}, { title: `Cartel ${word} dos` }];
    const way = ways[n % 8] ?? { agentConvId: agent?.id };
    return card(`k${n}`, { title: `Cartel ${word}`, agentConvId: '', column: 'waiting', runState: 'idle', ...way });
  });
  return emptyDesk(cards, agents, [
    { id: 'w1', name: 'Uno', folder: '/data/uno', panels: agents.map(({ id }) => id) },
    { id: 'w2', name: 'Dos', folder: '/data/borrada', panels: [] },
  ]);
}

async function liveThrough(seed: number) {
  const { below: roll, pick } = randomFrom(seed);
  const desk = newDesk();
  const deeds = new Map<string, Deed[]>();
  const hung = new Set<string>();
  const due = new Map<EngineTurn, number>();
  const faults: string[] = [];
  const deletedAt = new Map<string, number>();
  let kills = roll(6);
  let page = await openMortalCards(desk);

  function begin(turn: EngineTurn): void {
    due.set(turn, page.clock.now() + (1 + roll(3)) * MINUTE);
    for (const other of desk.turns.values()) {
      if (other === turn || other.state !== 'running' || other.isLost) continue;
      const doubled = turn.cardIds.filter((id) => other.cardIds.includes(id));
      faults.push(...doubled.map((id) => `${id} had two agents at once`));
    }
    const asked = turn.request.messages?.findLast(({ kbCard, _paraTarjetas }) => kbCard ?? _paraTarjetas);
    const ids = asked?._paraTarjetas ?? [asked?.kbCard ?? ''];
    const late = ids.filter((id) => turn.startedAt > (deletedAt.get(id) ?? Number.POSITIVE_INFINITY));
    faults.push(...late.map((id) => `${id} was asked for after it was deleted`));
  }

  function end(turn: EngineTurn): void {
    due.set(turn, Number.POSITIVE_INFINITY);
    const { convId, cardIds } = turn;
    const drawn = pick(NAMES);
    // A task is begun anew only so often because it hangs. Then that is the user's to judge.
    const deed = drawn === 'hang' && hung.has(convId) ? 'die' : drawn;
    if (deed === 'hang') hung.add(convId);
    for (const id of cardIds) deeds.set(id, [...(deeds.get(id) ?? []), deed]);
    DEEDS[deed](turn);
  }

  /**
   * Chooses after how many more of its effects the page is killed. Half of the kills come in the busy first minutes.
   */
  function chooseEnd(): void {
    page.life.effects = kills-- > 0 ? 1 + roll(2 ** (1 + roll(11))) : Number.POSITIVE_INFINITY;
  }

  /** Their chats hear of it only if the page lives on. */
  async function deleteCard(): Promise<void> {
    const { id } = pick(page.cards);
    const gone = page.bury(id);
    page.board.save();
    await page.clock.advance(0);
    if (boardOf(desk).cards.some((card) => card.id === id)) return;
    deletedAt.set(id, page.clock.now());
    page.parts.stops.kbCardsGone(gone);
  }

  async function openNext(): Promise<void> {
    desk.now = page.clock.now() + roll(3) * roll(100) * MINUTE;
    if (roll(2) > 0) {
      killEngine(desk);
      // Another program deletes an agent meanwhile.
      desk.chats.delete(DELETED);
    }
    page = await openMortalCards(desk);
    chooseEnd();
  }

  page.parts.play.kbRunCards(page.cards);
  // What the user has asked for is on disk.
  await page.clock.advance(0);
  chooseEnd();
  const { now: start } = desk;
  let lastWork = start;
  while (page.clock.now() - lastWork < HOUR && page.clock.now() - start < 2 * DAY) {
    for (const turn of [...desk.turns.values()].filter(({ state }) => state === 'running')) {
      if (!due.has(turn)) begin(turn);
      else if ((due.get(turn) ?? 0) <= page.clock.now()) end(turn);
    }
    await page.clock.advance(MINUTE);
    if (deletedAt.size < DELETED_CARDS && roll(8) === 0) await deleteCard();
    const isDead = page.life.effects <= 0;
    if (isDead) await openNext();
    if (isDead || page.cards.some(({ runState }) => runState === 'running')) lastWork = page.clock.now();
  }
  return { desk, deeds, faults };
}

/** What became of cards that should not have. */
function faultsOf({ desk, deeds, faults }: Awaited<ReturnType<typeof liveThrough>>): string[] {
  const { cards, order } = boardOf(desk);
  const chats = [...desk.chats.values()].map(({ messages = [] }) => messages);
  const messages = [...chats, readOwnHistory(desk.storage, 'zuvHistory') ?? []].flat();
  for (const { id, agentConvId, doneAnswer, revisarMotivo = '', runState } of cards) {
    const seen = deeds.get(id) ?? [];
    const tell = (what: string) => void faults.push(`${id} ${what} (${agentConvId}: ${seen})`);
    const column = Object.keys(order)
      .filter((name) => order[name]?.includes(id))
      .join();
    const cause = CAUSES.find(([reason]) => revisarMotivo.startsWith(reason))?.[1];
    if (column === 'done') {
      if (!doneAnswer?.text.includes(deliveryOf(id))) tell('is done without its answer');
    } else if (column !== 'review') tell(`was forgotten in "${column}", ${runState}`);
    else if (revisarMotivo === REASONS.noAgent ? agentConvId !== DELETED : !cause?.some((deed) => seen.includes(deed)))
      tell(`is parked without cause: ${revisarMotivo}`);

    const orders = messages.filter(({ kbCard }) => kbCard === id).length;
    if (orders !== 1 && !(orders === 0 && agentConvId === DELETED)) tell(`was given ${orders} times`);
    const deliveries = messages.filter(({ content, _hidden }) => !_hidden && content.includes(deliveryOf(id))).length;
    if (deliveries > 1) tell(`was delivered ${deliveries} times`);
  }
  return faults;
}

const NIGHTS = 24;

test.each(Array.from({ length: NIGHTS }, (_, seed) => seed))(
  'each card ends done with its answer, or with the user and a true reason, and none runs twice (%i)',
  async (seed) => {
    expect(faultsOf(await liveThrough(seed))).toEqual([]);
  },
);
