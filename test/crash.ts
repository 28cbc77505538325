import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { messageOf } from '../src/base/answer.ts';
import { createQueue } from '../src/base/queue.ts';
import { bundleTextForNode } from '../tools/build.ts';
import type { Fault, Order, Report } from './crash/child.ts';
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

const RUNS_AT_ONCE = 4;

const programs = new Map<string, Promise<string>>();

async function buildProgram(script: string): Promise<string> {
  const file = join(mkdtempSync(join(currentKit().folder, 'crash')), `${script}.cjs`);
  const source = `import * as acts from './test/crash/${script}.ts';
    import { play } from './test/crash/child.ts';
    play(acts);`;
  const standIn = resolve('test/crash/packages.ts');
  await bundleTextForNode(source, file, { vitest: standIn, esbuild: standIn });
  return file;
}

async function start({ script, ...order }: Act & Order): Promise<{ child: ChildProcess; reports: Readable }> {
  if (!programs.has(script)) programs.set(script, buildProgram(script));
  const child = spawn(process.execPath, [String(await programs.get(script)), JSON.stringify(order)], {
    env: order.world.env,
    stdio: ['pipe', 'pipe', 'pipe', 'pipe'],
  });
  return { child, reports: child.stdio[3] as Readable };
}

/** The act in a process of its own, for a test that reads what it prints and kills it when it likes. */
export async function startAct({ script, act, world }: Act & { world: World }): Promise<ChildProcess> {
  const { child, reports } = await start({ script, act, world });
  reports.resume();
  return child;
}

async function runOnce({ script, act, prepare, check }: CrashMatrix, fault?: Fault): Promise<string[]> {
  const world = createWorld();
  await prepare(world);
  const { child, reports } = await start({ script, act, world, fault });
  child.stdout?.resume();
  const [lines, errors, [code, signal]] = await Promise.all([
    text(reports),
    text(child.stderr as Readable),
    once(child, 'exit'),
  ]);
  const said = (lines.match(/.+/g) ?? []).map((line): Report => JSON.parse(line));
  const operations = said.flatMap((line) => ('operation' in line ? [line.operation] : []));
  const end = said.find((line) => 'confirmed' in line);
  const operation = (fault && operations[fault.at]) ?? '';
  const how = fault?.how ?? 'none';
  try {
    if (code) throw new Error(`The process crashed:\n${errors}`);
    const killed = how === 'kill' && operation !== '' && signal === 'SIGKILL';
    if (!end && !killed) throw new Error('The act never came to its end.');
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
  const serial: CrashMatrix = {
    ...matrix,
    prepare: (world) => inTurn(() => matrix.prepare(world)),
    check: (world, outcome) => inTurn(() => matrix.check(world, outcome)),
  };

  const operations = await runOnce(serial);
  if (operations.length === 0) throw new Error(`${matrix.act} touched no file after arm().`);
  const faults = operations.flatMap((_, at): Fault[] => [
    { how: 'fail', at },
    { how: 'kill', at },
  ]);

  async function work(): Promise<void> {
    try {
      for (let fault = faults.shift(); fault; fault = faults.shift()) await runOnce(serial, fault);
    } finally {
      faults.length = 0;
    }
  }
  const ends = await Promise.allSettled(Array.from({ length: RUNS_AT_ONCE }, work));
  for (const end of ends) if (end.status === 'rejected') throw end.reason;
}
