import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '../../src/base/answer.ts';
import type { Step } from './scenario.ts';

export type Command = 'turn' | 'version' | 'update' | 'status' | 'login' | 'logout' | 'setup-token';

export interface Run {
  /** `refused`: the real program would not have accepted the arguments. */
  command: Command | 'refused';
  args: string[];
  cwd: string;
  env: Record<string, string>;
  stdin: string;
  /** What Claude was given for its system prompt. */
  rules?: string;
  pid: number;
  /**
   * The times when the process began and when a turn had given its answer: milliseconds since the epoch, with
   * fractions.
   */
  startedAt: number;
  answeredAt?: number;
  /** The session (Claude) or thread (Codex) of a turn. */
  session?: string;
  /** The gate at which the run stands, or `hang`. */
  waitingAt?: string | null;
  grandchildren: number[];
  ignoredTerms: number;
}

interface Settings {
  version: string;
  /** What `update` installs; without it the program is up to date. */
  latest?: string;
  /** Who is signed in to Claude. Codex keeps that in its home folder. */
  email?: string | null;
}

/** What an executable knows of itself. */
export interface Installation {
  path: string;
  /** The Codex home of a run that is given none. */
  codexHome: string;
}

export const DEFAULT_EMAIL = 'ada@example.com';

/** What `claude setup-token` hands out. */
export const SETUP_TOKEN = 'standin-token-0123456789abcdefghijklmnopqrstuvwxyz';

/** Newer than any real release, so that a stand-in wins wherever the newest copy is chosen. */
const VERSION = '999.0.0';

export type State = ReturnType<typeof stateOf>;

/** The files through which a test and the runs of one executable speak; any number of them may do so at once. */
export function stateOf(executable: string) {
  const folder = `${executable}.state`;
  const log = join(folder, 'runs.jsonl');

  function read<T>(name: string): T | undefined {
    const file = join(folder, name);
    return existsSync(file) ? attempt(() => JSON.parse(readFileSync(file, 'utf8'))) : undefined;
  }

  function write(name: string, value: unknown): void {
    const draft = join(folder, `draft-${process.pid}`);
    const file = join(folder, name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(draft, JSON.stringify(value));
    renameSync(draft, file);
  }

  function queued(command: Command): number[] {
    const queue = join(folder, command);
    return (existsSync(queue) ? readdirSync(queue) : []).map(Number).sort((a, b) => a - b);
  }

  const settings = (): Settings => ({ version: VERSION, ...read<Settings>('settings') });

  return {
    folder,
    settings,

    change(changes: Partial<Settings>): void {
      write('settings', { ...settings(), ...changes });
      // Whoever remembers a version goes by the time of the file.
      if (changes.version) utimesSync(executable, new Date(), new Date());
    },

    keep: (name: string, steps: Step[]) => write(`scenario-${name}`, steps),
    kept: (name: string) => read<Step[]>(`scenario-${name}`),

    enqueue(command: Command, steps: Step[]): void {
      const place = (read<number>('last-place') ?? 0) + 1;
      write('last-place', place);
      write(`${command}/${place}`, steps);
    },

    /** Takes the next scenario. Of several runs that read the same one, it belongs to the one that removes its file. */
    dequeue(command: Command): Step[] | undefined {
      for (const place of queued(command)) {
        const steps = read<Step[]>(`${command}/${place}`);
        const claimed = attempt(() => {
          unlinkSync(join(folder, command, String(place)));
          return steps;
        });
        if (claimed) return claimed;
      }
      return undefined;
    },

    open: (gate: string) => write(`gate-${encodeURIComponent(gate)}`, true),
    isOpen: (gate: string) => existsSync(join(folder, `gate-${encodeURIComponent(gate)}`)),

    /** The first record of a process is its whole run; later ones amend it. */
    record(facts: Partial<Run>): void {
      appendFileSync(log, `${JSON.stringify({ pid: process.pid, ...facts })}\n`);
    },

    runs(): Run[] {
      const runs: Run[] = [];
      const finishedLines = existsSync(log) ? readFileSync(log, 'utf8').split('\n').slice(0, -1) : [];
      for (const line of finishedLines) {
        const facts = JSON.parse(line);
        if (facts.command) runs.push(facts);
        else Object.assign(runs.findLast((run) => run.pid === facts.pid) ?? {}, facts);
      }
      return runs;
    },
  };
}
