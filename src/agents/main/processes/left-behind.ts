// After a hard end of the application (a KILL, no memory left) its agents work on, with credentials and without anyone
// who listens. So the ids of those that run stand in the profile, and the next start ends whatever is left of them.
import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import { numberOf, parseJson, recordsOf, textOf } from '../../../base/json.ts';
import { readFileBounded } from '../../../base/main/read.ts';
import { writeCache } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
import { holdAllClis } from '../barriers.ts';
import { withoutUsed } from './marked.ts';
import { type ProcessRow, processTable, RUN_MARK, startedAt } from './process-table.ts';

export interface RunNote {
  pid: number;
  started: string;
  mark: string;
}

export interface Leftovers {
  /** Ids to signal; a negative one means a whole group. */
  runs: number[];
  /** What has left its run's group, as the commands of an agent do, unless the user may be working in it. */
  strays: number[];
}

export interface LeftBehind {
  /** Notes a child that has just been started with this mark, and forgets it when its output has closed. */
  note(child: ChildProcess, mark: string): void;
  /** Ends what was left. Call it before the first child starts: until it settles no CLI gets a slot. Never rejects. */
  endLeftBehind(): Promise<void>;
}

const JOURNAL = 'zuv-running.json';

/**
 * What is left of the noted runs. An id alone proves nothing, since the system gives it out again. A group is ours when
 * its leader started at the noted time, or when one of its members carries the mark; `proven` keeps it so while its
 * members go one by one.
 */
export function leftoversOf(notes: RunNote[], table: ProcessRow[], proven: Set<number>): Leftovers {
  const noted = new Map(notes.map((note) => [note.pid, note]));
  const marks = new Set(notes.map(({ mark }) => mark));
  const isNoted = ({ pid, started }: ProcessRow) => started !== '' && noted.get(pid)?.started === started;
  for (const row of table) {
    const carriesMark = row.mark !== '' && noted.get(row.group)?.mark === row.mark;
    if (carriesMark || (row.pid === row.group && isNoted(row))) proven.add(row.group);
  }
  const others = table.filter(({ group }) => !proven.has(group));
  return {
    runs: [
      ...[...proven].filter((id) => table.some(({ group }) => group === id)).map((id) => -id),
      ...others.filter(isNoted).map(({ pid }) => pid),
    ],
    strays: withoutUsed(others.filter((row) => marks.has(row.mark) && !isNoted(row))).map(({ pid }) => pid),
  };
}

export function createLeftBehind({ services, profile }: Pick<MainContext, 'services' | 'profile'>): LeftBehind {
  const { clock, env, fs, machine } = services;
  const file = join(profile, JOURNAL);
  const running = new Map<ChildProcess, RunNote>();
  /** The notes of the application's last run, until those agents are gone. */
  let inherited: RunNote[] = [];

  // Not flushed: this is about the end of the application, and not about that of the machine.
  const write = () => writeCache(fs, file, [...inherited, ...running.values()]);

  function readJournal(): RunNote[] {
    const read = readFileBounded(fs, file, MiB);
    const notes = recordsOf(read.ok ? parseJson(read.text) : undefined).map(({ pid, started, mark }) => ({
      pid: numberOf(pid),
      started: textOf(started),
      mark: textOf(mark),
    }));
    // One of its own agents may have started this application anew, which then carries the mark itself.
    return notes.filter(({ pid, mark }) => pid > 1 && mark !== '' && mark !== env[RUN_MARK]);
  }

  function signal(ids: number[], name: NodeJS.Signals): void {
    for (const id of ids) attempt(() => machine.kill(id, name));
  }

  async function end(): Promise<void> {
    const proven = new Set<number>();
    const asked = new Set<number>();
    const deadline = clock.monotonic() + waits.killAfterTerm;
    for (;;) {
      const { runs, strays } = leftoversOf(inherited, await processTable(services), proven);
      const found = [...runs, ...strays].filter((id) => !asked.has(id));
      if (runs.length + found.length === 0) return;
      // Strays are only asked to end: a server among them may have something to save.
      signal(found, 'SIGTERM');
      for (const id of found) asked.add(id);
      if (clock.monotonic() >= deadline) return signal(runs, 'SIGKILL');
      await pause(clock, waits.tableLook);
    }
  }

  return {
    note(child, mark) {
      const { pid } = child;
      if (!pid) return;
      running.set(child, { pid, mark, started: startedAt(services, pid) });
      write();
      child.once('close', () => {
        running.delete(child);
        write();
      });
    },
    async endLeftBehind() {
      inherited = readJournal();
      if (inherited.length === 0) return;
      const release = holdAllClis();
      await attemptAsync(end);
      inherited = [];
      write();
      release();
    },
  };
}
