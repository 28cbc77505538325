import { readFileSync } from 'node:fs';
import { messageOf } from '../../../src/base/answer.ts';
import { READY_MADE, type Step } from '../scenario.ts';
import type { Command, Run, State } from '../state.ts';
import type { Job } from './job.ts';
import { STDERR, write } from './output.ts';
import { play } from './play.ts';

const MARKER = /\bstandin:(\w+)/g;

/** The last marker counts, because a prompt may repeat the whole conversation before the new message. */
function markedIn(prompt: string, state: State): Step[] | undefined {
  for (const [, name = ''] of [...prompt.matchAll(MARKER)].reverse()) {
    if (Object.hasOwn(READY_MADE, name)) return READY_MADE[name as keyof typeof READY_MADE];
    if (!/^\d+$/.test(name)) throw new Error(`No scenario is named "${name}".`);
    const steps = state.kept(name);
    if (steps) return steps;
  }
  return undefined;
}

function choose(command: Command, prompt: string, state: State): Step[] {
  const usual = command === 'turn' ? READY_MADE.reply : [];
  return state.dequeue(command) ?? markedIn(prompt, state) ?? state.kept(command) ?? usual;
}

function fail(message: string, code: number): never {
  write(STDERR, `${message}\n`);
  process.exit(code);
}

/** The life of one process. `understand` throws for arguments that the real program refuses, with the code `refusal`. */
export async function run(state: State, understand: (args: string[]) => Job, refusal: number): Promise<never> {
  const args = process.argv.slice(2);
  const record = (facts: Partial<Run>) =>
    state.record({
      args,
      cwd: process.cwd(),
      env: process.env as Run['env'],
      stdin: '',
      startedAt: performance.timeOrigin,
      grandchildren: [],
      ignoredTerms: 0,
      ...facts,
    });

  let job: Job;
  try {
    job = understand(args);
  } catch (failure) {
    record({ command: 'refused' });
    fail(`error: ${messageOf(failure)}`, refusal);
  }

  const asked = job.command === 'turn' ? job : undefined;
  const stdin = asked && asked.prompt === undefined ? readFileSync(0, 'utf8') : '';
  const prompt = asked?.prompt ?? stdin;
  const obstacle = asked && (prompt.trim() ? asked.obstacle : 'Error: No prompt was given.');
  const steps = obstacle ? [] : choose(job.command, prompt, state);

  // This comes before the record, so that a test may send its signal as soon as it sees the run.
  let ignoredTerms = 0;
  if (steps.some((step) => step.do === 'ignoreTerm')) {
    process.on('SIGTERM', () => state.record({ ignoredTerms: ++ignoredTerms }));
  }
  record({ command: job.command, stdin, rules: asked?.rules, session: asked?.session });

  const failure = obstacle ?? steps.find((step) => step.do === 'failToStart')?.text;
  if (failure !== undefined) fail(failure, 1);
  process.exit(await play(job, prompt, steps, state));
}
