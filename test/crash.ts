import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { messageOf } from '../src/base/answer.ts';
import { createQueue } from '../src/base/queue.ts';
import { bundleTextForNode } from '../tools/build.ts';
import type { Fault, Order, Report } from './crash/child.ts';
import { type Ending, HOST, openStarter, type Starter } from './crash/starter.ts';
import { currentKit } from './kit.ts';
import { createWorld, type World } from './world.ts';

export type { CrashAct } from './crash/child.ts';

interface Act {
  /** A file of `test/crash`, without its ending. */
  script: string;
  /** One of its exports. */
  act: string;
}

export interface CrashOutcome {
  confirmed: boolean;
  /** "none" for the one run without a fault. */
  how: Fault['how'] | 'none';
  /** The operation that failed or was cut, and its path. */
  operation: string;
}

interface CrashMatrix extends Act {
  prepare(world: World): unknown;
  check(world: World, outcome: CrashOutcome): unknown;
}

const PROCESSES_AT_ONCE = 4;

const programs = new Map<string, Promise<string>>();

async function buildProgram(script: string): Promise<string> {
  const file = join(mkdtempSync(join(currentKit().folder, 'crash')), `${script}.cjs`);
  const source = `import * as acts from './test/crash/${script}.ts';
    import { playAct } from './test/crash/child.ts';
    export const play = (order) => playAct(acts, order);`;
  const standIn = resolve('test/crash/packages.ts');
  await bundleTextForNode(source, file, { vitest: standIn, esbuild: standIn });
  return file;
}

function programOf(script: string): Promise<string> {
  const program = programs.get(script) ?? buildProgram(script);
  programs.set(script, program);
  return program;
}

const orderOf = (act: string, world: World, fault?: Fault): Order => {
  return { act, world, fault, reports: join(world.folder, 'reports') };
};

function writePlan(world: World, orders: Order[]): string {
  const plan = join(world.folder, 'plan');
  writeFileSync(plan, JSON.stringify(orders));
  return plan;
}

/** The act in a process of its own, for a test that reads what it prints and kills it when it likes. */
export async function startAct({ script, act, world }: Act & { world: World }): Promise<ChildProcess> {
  const program = await programOf(script);
  return spawn(process.execPath, [HOST, program, writePlan(world, [orderOf(act, world)])], { env: world.env });
}

/** Answers the operations of the run. */
async function judge({ check }: CrashMatrix, order: Order, { killed, errors }: Ending): Promise<string[]> {
  const { act, world, fault, reports } = order;
  const lines = (existsSync(reports) && readFileSync(reports, 'utf8').match(/.+/g)) || [];
  const said = lines.map((line): Report => JSON.parse(line));
  const operations = said.flatMap((line) => ('operation' in line ? [line.operation] : []));
  const end = said.find((line) => 'confirmed' in line);
  const operation = (fault && operations[fault.at]) ?? '';
  const how = fault?.how ?? 'none';
  try {
    const cut = killed && how === 'kill' && operation !== '';
    if (!end && !cut) throw new Error(`The act never came to its end. ${errors}`);
    if (!fault && !end?.confirmed) throw new Error(`The act was not confirmed. ${end?.thrown ?? ''}`);
    await check(world, { confirmed: end?.confirmed ?? false, how, operation });
  } catch (failure) {
    const where = fault ? `${how} at operation ${fault.at} (${operation})` : 'no fault';
    throw new Error(`${act}, ${where}: ${messageOf(failure)}`, { cause: failure });
  }
  rmSync(world.folder, { recursive: true, force: true });
  return operations;
}

/**
 * For each file operation of an act: lets it fail and, in another run, kills the process there. Every run has a world
 * of its own. `prepare` and `check` never overlap, because test contexts share the one `dataRoot`.
 */
export async function crashMatrix(matrix: CrashMatrix): Promise<void> {
  const inTurn = createQueue();
  const program = await programOf(matrix.script);

  async function prepared(fault?: Fault): Promise<Order> {
    const world = createWorld();
    await matrix.prepare(world);
    return orderOf(matrix.act, world, fault);
  }

  async function runAlone(starter: Starter): Promise<string[]> {
    const order = await prepared();
    return judge(matrix, order, await starter.run(writePlan(order.world, [order])));
  }

  /** Both runs share a process, which the second one ends. */
  async function failAndKill(starter: Starter, at: number): Promise<void> {
    const failing = await inTurn(() => prepared({ how: 'fail', at }));
    const dying = await inTurn(() => prepared({ how: 'kill', at }));
    const ending = await starter.run(writePlan(dying.world, [failing, dying]));
    await inTurn(() => judge(matrix, failing, ending));
    await inTurn(() => judge(matrix, dying, ending));
  }

  const starters = Array.from({ length: PROCESSES_AT_ONCE }, () => openStarter(program));
  try {
    const operations = await runAlone(starters[0] as Starter);
    if (operations.length === 0) throw new Error(`${matrix.act} touched no file after arm().`);
    const left = [...operations.keys()];
    const work = async (starter: Starter) => {
      try {
        for (let at = left.shift(); at !== undefined; at = left.shift()) await failAndKill(starter, at);
      } finally {
        left.length = 0;
      }
    };
    const ends = await Promise.allSettled(starters.map(work));
    for (const end of ends) if (end.status === 'rejected') throw end.reason;
  } finally {
    for (const starter of starters) starter.close();
  }
}
