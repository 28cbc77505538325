export interface Usage {
  /** Input that did not come from the cache. */
  input: number;
  cached: number;
  output: number;
}

/**
 * A tool call; `meanwhile` is played between its start and its result. Claude's may be `refused` by a rule of the user's,
 * and a command of Codex may be `unended`, and still run when the turn is over.
 */
export type Action = { output?: string; meanwhile?: Step[]; refused?: true; unended?: true } & (
  | { do: 'run'; command: string; exitCode?: number }
  | { do: 'read'; path: string }
  | { do: 'edit'; path: string }
  | { do: 'tool'; name: string; input?: Record<string, unknown> }
);

/** The provider refuses the turn; the program then exits with code 1. Times are milliseconds since the epoch. */
export type Refusal =
  | { do: 'limit'; resetsAt?: number }
  | { do: 'lostSession' }
  /** The safeguards of the model refuse. */
  | { do: 'flagged' }
  | { do: 'apiError'; status?: number; message: string };

/** How much of the plan is used, in percent. Claude tells only the reset time, Codex tells only its rollout. */
export interface Quota {
  do: 'quota';
  session: number;
  weekly: number;
  resetsAt: number;
}

/** What only a turn can do; each program words it in its own events. */
export type TurnStep =
  | { do: 'say'; text: string }
  | { do: 'think'; text: string }
  /** The tokens that the turn reports, wherever it stands in the outermost list. */
  | ({ do: 'usage' } & Usage)
  /** Claude alone: the answer ends at the model's limit, or a hook sends it back. What is said next goes on from there. */
  | { do: 'outputLimit' }
  | { do: 'hookFeedback'; text: string }
  /** Claude alone: a hook refuses the prompt, wherever this stands in the outermost list. */
  | { do: 'blockPrompt'; reason: string }
  /** Answers with `text`; in each event its first character of several bytes comes in two writes, a pause apart. */
  | { do: 'splitCharacter'; text: string; meanwhile?: Step[] }
  /** Half an event, then the exit. */
  | { do: 'cut'; code?: number }
  /** Well-formed events, one line that ends only after the last byte, or log lines on standard error. */
  | { do: 'flood'; megabytes: number; as?: 'events' | 'line' | 'stderr' }
  | Action
  | Refusal
  | Quota;

/** What any command can do. */
export type ProcessStep =
  /** The usual ending now, so that steps can follow it. A turn's answer is `text`, else the last thing said. */
  | { do: 'finish'; text?: string }
  | { do: 'event'; event: Record<string, unknown> }
  | { do: 'stdout'; text: string }
  | { do: 'stderr'; text: string }
  | { do: 'nonsense' }
  | { do: 'delay'; ms: number }
  /** Waits for `open(name)`. */
  | { do: 'gate'; name: string }
  | { do: 'repeat'; times: number; steps: Step[] }
  /** Really runs the command, in the run's folder and environment; the actions above only tell of their work. */
  | { do: 'shell'; command: string }
  /** Holds for the whole run, wherever it stands in the outermost list. */
  | { do: 'ignoreTerm' }
  /** A process that stays and keeps both outputs open; with `ownGroup` no signal to the run's group reaches it. */
  | { do: 'grandchild'; ignoreTerm?: boolean; ownGroup?: boolean }
  /** Exit code 1 and `text` on standard error before the first event, wherever it stands in the outermost list. */
  | { do: 'failToStart'; text: string }
  | { do: 'hang' }
  /** Plays what the test gives for this run: see [mind.ts](mind.ts). */
  | { do: 'ask' }
  | { do: 'exit'; code: number }
  | { do: 'kill'; signal: NodeJS.Signals };

export type Step = TurnStep | ProcessStep;

export const DEFAULT_REPLY = 'Done.';

export const DEFAULT_USAGE: Usage = { input: 100, cached: 1000, output: 20 };

const reply: Step = { do: 'say', text: DEFAULT_REPLY };
const testRun: Action = { do: 'run', command: 'npm test', output: '12 passed' };

export const READY_MADE = {
  reply: [reply],
  tools: [
    { do: 'think', text: 'The notes come first.' },
    { do: 'read', path: 'notes.md', output: 'Buy milk.' },
    testRun,
    { do: 'edit', path: 'notes.md' },
    reply,
  ],
  slow: [{ ...testRun, meanwhile: [{ do: 'delay', ms: 5000 }] }, reply],
  linger: [reply, { do: 'finish' }, { do: 'hang' }],
  empty: [{ do: 'exit', code: 0 }],
  limit: [{ do: 'limit' }],
  limitAfterAction: [testRun, { do: 'limit' }],
  limitAsAnswer: [{ do: 'say', text: '5-hour limit reached ∙ resets 3pm' }],
  lostSession: [{ do: 'lostSession' }],
  overloaded: [{ do: 'apiError', status: 503, message: 'Service temporarily unavailable' }],
  crash: [
    { do: 'stderr', text: 'Error: something broke\n' },
    { do: 'exit', code: 1 },
  ],
  killed: [{ ...testRun, meanwhile: [{ do: 'kill', signal: 'SIGKILL' }] }],
  cut: [testRun, { do: 'cut' }],
  nonsense: [{ do: 'nonsense' }, reply],
  splitCharacter: [{ do: 'splitCharacter', text: '🙂 Añadido.' }],
  flood: [{ do: 'flood', megabytes: 200 }, reply],
  hang: [{ do: 'hang' }],
  stubborn: [{ do: 'ignoreTerm' }, { do: 'grandchild', ignoreTerm: true }, { do: 'hang' }],
  openPipes: [{ do: 'grandchild' }, { do: 'exit', code: 0 }],
} satisfies Record<string, Step[]>;

export type Scenario = Step[] | keyof typeof READY_MADE;

export const stepsOf = (scenario: Scenario): Step[] => (Array.isArray(scenario) ? scenario : READY_MADE[scenario]);
