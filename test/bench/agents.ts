// What the application adds to an agent CLI: time for a run, time for each event, and memory that stays.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { cliPaths } from '../../src/accounts/main/cli-paths.ts';
import { killRunsOf } from '../../src/agents/main/running-turns.ts';
import { randomHex } from '../../src/base/ids.ts';
import { keepHeapTight } from '../../src/base/main/heap.ts';
import { HOUSES, type House, openAgentWork } from '../agent-work.ts';
import type { Kit } from '../kit.ts';
import { isRunning } from '../processes.ts';
import type { Scenario, Step } from '../standins/index.ts';
import { createWorld, type World } from '../world.ts';
import { ownArguments, PROGRAM, runBare, sideBySide, timed } from './bare.ts';
import { besideLimit, type Figure, median, percentile } from './figures.ts';
import { megabytesInUse } from './memory.ts';

const RUNS = 100;
const STREAMS = 15;
const EVENTS = 10_000;

type Run = (prompt?: string, reqId?: string) => Promise<void>;

/**
 * Takes the arguments from the first recorded turn, so the house must have run once before.
 */
const argumentsOf = (world: World, house: House) => ownArguments(world, world[house].runs('turn')[0]);

async function benchRuns(world: World, house: House, run: Run): Promise<Figure[]> {
  const args = argumentsOf(world, house);
  // The bare side splits the output into lines as well, but does nothing with them.
  const { ours, bare } = await sideBySide(RUNS, run, () => runBare(world, house, args, () => {}));
  const figure = (name: string, percent: number, aimAbove: number): Figure => ({
    name: `${house} run${name}`,
    unit: 'ms',
    value: percentile(ours, percent),
    yardstick: { name: 'the CLI alone', value: percentile(bare, percent) },
    aimAbove,
  });
  return [figure('', 50, 20), figure(', 95th percentile', 95, 50)];
}

/** A recorded stream is played back by `cat`, so that the reader is what takes the time. No two commands are alike. */
async function benchEvents(world: World, house: House, run: Run): Promise<Figure> {
  // 10,000 / 4 gives 2,500 rounds of three steps. The count in the figure's name comes from the
  // lines really recorded.
  const steps = Array.from({ length: EVENTS / 4 }, (_, n): Step[] => [
    { do: 'think', text: `The test of module ${n} has not been run since the last change, so it comes next.` },
    { do: 'run', command: `npm test -- src/module${n} --reporter dot`, output: '✓ a test that passed\n'.repeat(20) },
    { do: 'say', text: `El módulo ${n} está en verde. Sigo con el siguiente.` },
  ]).flat();
  const recorded: string[] = [];
  // The scenario travels in the prompt, and the lines that the CLI prints for it become the
  // recording.
  await runBare(world, house, argumentsOf(world, house), (line) => recorded.push(line), world[house].marker(steps));
  const player = join(world.folder, `${house}-player`);
  writeFileSync(`${player}.jsonl`, `${recorded.join('\n')}\n`);
  // The script finds its recording by its own path plus `.jsonl`, ignores its arguments, and
  // `exec` leaves no shell waiting beside `cat`.
  writeFileSync(player, '#!/bin/sh\nexec cat "$0.jsonl"\n', { mode: 0o755 });

  cliPaths[PROGRAM[house]] = player;
  const { ours, bare } = await sideBySide(STREAMS, run, () => runBare(world, house, [], JSON.parse));
  cliPaths[PROGRAM[house]] = world[house].path;
  const yardstick = { name: 'split and parse', value: median(bare) };
  return { name: `${house}, ${recorded.length} events`, unit: 'ms', value: median(ours), yardstick, aim: 2 };
}

/** From the stop until the run has answered, and the CLI and the process that it started are both gone. */
async function timeToStop(world: World, house: House, run: Run, scenario: Scenario): Promise<number> {
  // With n turns recorded so far, the new one will stand at index n.
  const earlier = world[house].runs('turn').length;
  const running = run(world[house].marker(scenario), 'stopped');
  const started = () => world[house].runs('turn')[earlier];
  // Stopping before the CLI hangs would measure its start instead, and might miss the process that
  // it starts.
  while (started()?.waitingAt !== 'hang') await pause(10);
  // The process ids are gathered before the stop, while the run is known to be alive.
  const group = [started()?.pid ?? 0, ...(started()?.grandchildren ?? [])];
  return timed(async () => {
    killRunsOf('stopped');
    await running;
    while (group.some(isRunning)) await pause(1);
  });
}

async function benchStop(world: World, house: House, run: Run): Promise<Figure[]> {
  // The grandchild comes before the hang, so it exists by the time the stop is sent.
  const willing: Step[] = [{ do: 'grandchild' }, { do: 'hang' }];
  return [
    besideLimit(`${house} stop, group gone`, await timeToStop(world, house, run, willing), 300),
    besideLimit(`${house} stop, TERM ignored`, await timeToStop(world, house, run, 'stubborn'), 2500),
  ];
}

export async function benchAgents(kit: Kit): Promise<Figure[]> {
  keepHeapTight();
  const world = createWorld(kit);
  const work = await openAgentWork(world);
  const runOf =
    (house: House): Run =>
    async (prompt, reqId = randomHex(6)) => {
      // A failed run must throw, or its short time would count as a good one.
      const { error } = await work.run(house, { reqId, prompt, onProgress() {} });
      if (error) throw new Error(error);
    };
  // One run of each house before the clock starts: it leaves the arguments that `argumentsOf`
  // reads, and keeps the cost of a first run out of the times and of the memory at the start.
  for (const house of HOUSES) await runOf(house)();

  const figures: Figure[] = [];
  const atStart = await megabytesInUse();
  for (const house of HOUSES) figures.push(...(await benchRuns(world, house, runOf(house))));
  const yardstick = { name: 'at the start', value: atStart };
  // Memory is read before the long streams and the stops, so that it reflects the short runs
  // alone: 100 for each house.
  figures.push({
    name: `memory after ${RUNS * HOUSES.length} runs`,
    unit: 'MB',
    value: await megabytesInUse(),
    yardstick,
  });
  for (const house of HOUSES) {
    figures.push(await benchEvents(world, house, runOf(house)), ...(await benchStop(world, house, runOf(house))));
  }
  return figures;
}
