/*
 * Checks how agents that a hard-killed application left running are found and ended. The table
 * cases give `leftoversOf` hand-made rows and touch no process. The other tests start real ones,
 * and a later application on the same world finds them through the journal in its profile. Its
 * clock moves only by hand, so waits are advanced while outcomes are polled for.
 */
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { describe, expect, test } from 'vitest';
import { endWithTest, openProcesses } from '../../../../test/agent-processes.ts';
import { startAct } from '../../../../test/crash.ts';
import { isRunning, procFile } from '../../../../test/processes.ts';
import { createWorld, type World } from '../../../../test/world.ts';
import { waits } from '../../waits.ts';
import { _barreraCli } from '../barriers.ts';
import { leftoversOf } from './left-behind.ts';
import type { ProcessRow } from './process-table.ts';

describe('of what still runs', () => {
  const notes = [{ pid: 100, started: 'boot 5', mark: 'a' }];
  const row = (pid: number, group: number, started = '', mark = '', more = {}): ProcessRow => {
    // An empty start or mark proves nothing, so a case names only what it is about; `more` comes
    // last and may replace the parent.
    return { pid, parent: 1, group, started, mark, inUse: false, ...more };
  };

  // The two lists are the expected runs and strays: -100 is the whole group, 100 the process
  // alone. In the editor case 300, 301 and 302 share the eldest marked ancestor 300, so the one
  // row in use spares all three and only 400 is returned.
  test.each<[string, ProcessRow[], number[], number[]]>([
    ['the agent with its whole group', [row(100, 100, 'boot 5'), row(101, 100)], [-100], []],
    ['the rest of a group whose leader is gone', [row(101, 100, '', 'a'), row(102, 100)], [-100], []],
    ['an agent that never had a group of its own', [row(100, 1, 'boot 5', 'a'), row(1, 1)], [100], []],
    ['what has left the group is told apart', [row(100, 100, 'boot 5'), row(300, 300, '', 'a')], [-100], [300]],
    [
      'an editor that the user may be working in is spared, with its parent and its children',
      [
        row(300, 300, '', 'a'),
        row(301, 301, '', 'a', { parent: 300, inUse: true }),
        row(302, 302, '', 'a', { parent: 301 }),
        row(400, 400, '', 'a'),
      ],
      [],
      [400],
    ],
    ['another process under the same id is not', [row(100, 100, 'boot 9'), row(101, 100)], [], []],
    ['nor one after a restart of the machine', [row(100, 100, 'reboot 5')], [], []],
    ['nor another group under the same id', [row(101, 100), row(102, 100, '', 'b')], [], []],
    ['nor anything where the system tells no start', [row(100, 100), row(7, 7)], [], []],
  ])('%s', (_, table, runs, strays) => {
    // Each case needs a `proven` set of its own: group 100, proven by the first, would otherwise
    // make the `boot 9` case return -100.
    expect(leftoversOf(notes, table, new Set())).toEqual({ runs, strays });
  });
});

/** The application with two agents at work, killed as the system does it when memory runs out. */
async function crash(world: World): Promise<Record<string, number>> {
  const application = await startAct({ script: 'agents', act: 'work', world });
  const lines: string[] = [];
  for await (const line of createInterface(application.stdout as Readable)) if (lines.push(line) === 7) break;
  const family: Record<string, number> = {};
  for (const [, name = '', pid] of lines.join('\n').matchAll(/^(\w+ \w+) (\d+)$/gm)) {
    family[name] = Number(pid);
    endWithTest(Number(pid));
  }
  // While a process turns into another program, nobody can read its environment.
  const isAsleep = ([name, pid]: [string, number]) =>
    name.endsWith('leader') || /^sleep/.test(procFile(pid, 'cmdline'));
  await expect.poll(() => Object.entries(family).every(isAsleep)).toBe(true);
  application.kill('SIGKILL');
  await expect.poll(() => isRunning(application.pid as number)).toBe(false);
  return family;
}

test('the start after a hard kill ends what the agents left, and nothing of another profile', async () => {
  const world = createWorld();
  const [family, other] = [await crash(world), await crash(createWorld())];
  expect(Object.values(family).every(isRunning)).toBe(true);
  // An agent often dies of its broken pipes, and what it started goes on.
  process.kill(family['second leader'] as number, 'SIGKILL');
  // No row has the noted start of this group any more, so from here only the mark of its members
  // proves it.
  await expect.poll(() => isRunning(family['second leader'] as number)).toBe(false);

  const { endLeftBehind, spawn, clock } = openProcesses(world);
  const over = endLeftBehind().then(() => 'over');
  // The journal is read and the barriers are held before `endLeftBehind` first waits, so they show
  // at once, and a child started now is not among the inherited notes.
  const held = [..._barreraCli.keys()];
  const ownChild = spawn('sleep', ['600'], { detached: true });
  // Both agents start at once, so either may have told its names first.
  const names = Object.keys(family).sort();
  const left = () => names.filter((name) => isRunning(family[name] as number));
  await expect.poll(left).toEqual(['first stubborn', 'second stubborn']);
  await expect
    .poll(async () => {
      // A single advance could come while the process table is still being read, before the next
      // pause has begun. Each round advances again, until a look past the deadline sends KILL.
      await clock.advance(waits.killAfterTerm);
      return left();
    })
    .toEqual([]);
  expect([await over, held, _barreraCli.size]).toEqual(['over', ['claude', 'codex', 'grok'], 0]);
  expect([ownChild.pid as number, ...Object.values(other)].every(isRunning)).toBe(true);

  // A second crash, right after: the first one's agents are no longer noted, the new one's are.
  const next = openProcesses(world);
  const end = next.endLeftBehind();
  await expect.poll(() => isRunning(ownChild.pid as number)).toBe(false);
  // TERM and the pause after it come in one go, so the pause has begun by now. One advance brings
  // the second look, which finds nothing.
  await next.clock.advance(waits.tableLook);
  await end;
});

test('an application that an agent started anew spares that agent, and so itself', async () => {
  const world = createWorld();
  const first = openProcesses(world);
  const agent = first.spawn('sh', ['-c', 'echo "$ZUV_RUN"; exec sleep 600'], { detached: true });
  const mark = await new Promise((resolve) => agent.stdout?.once('data', (line) => resolve(String(line).trim())));
  // The note with this mark is dropped on reading, so nothing is inherited and the call settles
  // without an advance of the clock.
  await openProcesses({ ...world, env: { ...world.env, ZUV_RUN: String(mark) } }).endLeftBehind();
  expect(isRunning(agent.pid as number)).toBe(true);
});
