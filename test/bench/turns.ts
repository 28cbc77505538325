// What the main process adds to a whole turn, from `chat:send` to its answer; the way from the page is not in it.
// A chat with a history sends it once, so its median is a turn that goes on in its session. A long one is summarized
// meanwhile, which counts against the turn.
import { setTimeout as pause } from 'node:timers/promises';
import { keepHeapTight } from '../../src/base/main/heap.ts';
import { HOUSES, type House, MODELS, openTurns } from '../agent-work.ts';
import { openChat, type TurnChannels } from '../chat.ts';
import { put } from '../files.ts';
import type { Kit } from '../kit.ts';
import { historyOf } from '../turns.ts';
import { createWorld, type World } from '../world.ts';
import { ownArguments, runBare, timed } from './bare.ts';
import { besideLimit, type Figure, measure, median } from './figures.ts';

const SENTENCE = 'El módulo está en verde y sigo con el siguiente. ';
/** For the last CLI to end, as it has long before a person writes again. */
const BETWEEN_TURNS = 30;

const CHATS = [
  { name: 'first turn', messages: 0, turns: 60, aimAbove: 20 },
  { name: 'next turn', messages: 40, turns: 60, aimAbove: 20 },
  { name: 'turn, 1 MB chat', messages: 500, turns: 30, aimAbove: 20 },
  { name: 'turn, 20 MB chat', messages: 10_000, turns: 9 },
];

async function benchChat(world: World, channels: TurnChannels, house: House, shape: (typeof CHATS)[number]) {
  const request = { model: MODELS[house], cwd: world.root, ctx: SENTENCE.repeat(200), ctxTail: SENTENCE.repeat(20) };
  let chat = openChat(channels, request);
  chat.messages.push(...historyOf(...Array.from({ length: shape.messages }, (_, at) => at + SENTENCE.repeat(42))));

  const [ours, bare, standstills]: [number[], number[], number[]] = [[], [], []];
  for (let turn = 0; turn < shape.turns; turn++) {
    if (shape.messages === 0) chat = openChat(channels, request);
    const { time, standstill } = await measure(async () => {
      const answer = await chat.say('Sigue');
      if (!answer.ok) throw new Error(answer.error);
    });
    ours.push(time);
    standstills.push(standstill);
    await pause(BETWEEN_TURNS);
    const run = world[house].runs('turn').findLast(({ args }) => args.includes(MODELS[house]));
    if (!run) throw new Error(`The turn did not run on ${house}.`);
    bare.push(await timed(() => runBare(world, house, ownArguments(world, run), () => {}, run.stdin)));
  }

  const name = `${house} ${shape.name}`;
  const yardstick = { name: 'the CLI alone', value: median(bare) };
  const time: Figure = { name, unit: 'ms', value: median(ours), yardstick, aimAbove: shape.aimAbove };
  return shape.aimAbove ? [time] : [time, besideLimit('  longest standstill, median', median(standstills), 16)];
}

export async function benchTurns(kit: Kit): Promise<Figure[]> {
  keepHeapTight();
  const figures: Figure[] = [];
  for (const house of HOUSES) {
    for (const shape of CHATS) {
      const world = createWorld(kit);
      const { channels } = await openTurns(world);
      put(world.root, { 'PROMPT.md': SENTENCE.repeat(100) });
      figures.push(...(await benchChat(world, channels, house, shape)));
    }
  }
  return figures;
}
