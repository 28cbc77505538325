// What the Claude CLI says of its sign-in, in JSON or in words.
import { attemptAsync } from '../../../base/answer.ts';
import { MINUTE } from '../../../base/durations.ts';
import { firstText, parseJson, recordOf } from '../../../base/json.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Environment } from '../../../base/main/services.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { SignInStatus } from '../../records.ts';
import { waits } from '../../waits.ts';
import { claudeProgram } from '../cli-paths.ts';
import { inTurnScope } from '../turn-scope.ts';
import type { SignInPorts } from './ports.ts';
import { isElsewhere, withoutProjectKey } from './project-key.ts';

const SIGNED_OUT = /not logged|logged out/i;
/** How the program names a subscription. An older one names nothing. */
const SUBSCRIPTIONS: unknown[] = ['claude.ai', 'oauth_token', undefined];
const API_KEY = 'ANTHROPIC_API_KEY';
/** After so long a run asks anew who is to pay: the user may sign in or out in a terminal. */
const PAYER_MAX_AGE = MINUTE;
/** The look-behind keeps the search linear: it starts once in each word, not at each of its letters. */
const ADDRESS = /(?<![\w.+-])[\w.+-]+@[\w-]+\.[\w.-]+/;

/**
 * Questions that overlap share one run of the program, and one that gives a `maxAge` also takes an answer that many
 * milliseconds old. Neither rejects.
 */
export interface ClaudeStatus {
  claudeLoggedIn(maxAge?: number): Promise<boolean>;
  /** Whether `claude` is signed in, and as whom. Never waits for an update. */
  claudeAuthInfo(maxAge?: number): Promise<SignInStatus>;
  /** Notes that the sign-in may have changed: no run started so far answers anybody, not even those who wait for it. */
  outdate(): void;
  /** Notes that there is a new sign-in, or none. What was heard of the one before no longer counts. */
  renew(): void;
  /** Follows a run on the user's sign-in. It ends with whether the provider refused that, or nothing if unknown. */
  followClaude(run: Promise<boolean | undefined>): void;
  /** How many of these runs go on. */
  claudeAtWork(): number;
  isClaudeRefused(): boolean;
  /** Settles when it is known whether a run needs the key in the user's environment, if there is one. */
  claudePayer(): Promise<void>;
  /** The same for a run of another house, whose commands may ask a `claude`. It waits for the first answer alone. */
  commandPayer(): Promise<void>;
  /** What pays for a run, by the program's last plain answer. */
  paidBy(): 'key' | 'subscription' | undefined;
}

/** A program that hangs or cannot start has no code and no text. */
interface Reading {
  code: number | null;
  text: string;
  duringUpdate: boolean;
  paidByKey?: boolean;
}

interface Run {
  reading: Promise<Reading>;
  endedAt?: number;
}

/** Whether the program is signed in; undefined when it said neither yes nor no. */
function verdictOf({ code, text }: Reading): boolean | undefined {
  const { loggedIn } = recordOf(parseJson(text));
  if (typeof loggedIn === 'boolean') return loggedIn;
  if (SIGNED_OUT.test(text)) return false;
  return code === 0 || undefined;
}

function statusOf(reading: Reading): SignInStatus {
  const parsed = parseJson(reading.text);
  const { loggedIn, email, account, user } = recordOf(parsed);
  return {
    loggedIn: (parsed === undefined ? verdictOf(reading) : loggedIn) === true,
    email: firstText(email, recordOf(account).email, account, recordOf(user).email, ADDRESS.exec(reading.text)?.[0]),
    ...(reading.paidByKey && { paidByKey: true }),
  };
}

export function createClaudeStatus(
  { services }: MainContext,
  ports: Pick<SignInPorts, 'clis'>,
  claudeSpawnEnv: () => Environment,
  onVerdict: () => void,
): ClaudeStatus {
  const { clock, fs } = services;
  /** What is known of the sign-in. Each new one replaces it: a run that began on an earlier one says nothing of it. */
  let current = { isRefused: false };
  let atWork = 0;
  let latest: Run | undefined;
  let changes = 0;
  let paidBy: ReturnType<ClaudeStatus['paidBy']>;

  async function askProgram(env: Environment): Promise<Reading> {
    const program = await claudeProgram();
    const duringUpdate = ports.clis.hasBarrier('claude');
    const output = await attemptAsync(() => {
      const child = ports.clis.spawn(program, ['auth', 'status'], { env, stdio: ['ignore', 'pipe', 'pipe'] });
      return outputOf(clock, child, { timeoutMs: waits.statusQuestion });
    });
    if (!output || output.timedOut) return { code: null, text: '', duringUpdate };
    return { code: output.code, text: output.stdout.text + output.stderr.text, duringUpdate };
  }

  /** Asks for the subscription first: with a key in its environment, the program tells of nothing else. */
  async function askWhoPays(): Promise<Reading> {
    const whole = claudeSpawnEnv();
    const { env, projectKey } = withoutProjectKey(services, whole);
    const own = await askProgram(env);
    const verdict = verdictOf(own);
    const hasSubscription = verdict && SUBSCRIPTIONS.includes(recordOf(parseJson(own.text)).authMethod);
    if (hasSubscription || verdict === undefined) return own;
    const reading = projectKey ? await askProgram(whole) : own;
    const { apiKeySource = projectKey && API_KEY } = recordOf(parseJson(reading.text));
    const paidByKey = verdictOf(reading) && apiKeySource === API_KEY && !isElsewhere(services, whole);
    return { ...reading, paidByKey };
  }

  function startRun(): Run {
    const run: Run = {
      // Whoever asks first may be inside a turn, whose leased account is not the user's sign-in.
      reading: inTurnScope(null, askWhoPays).finally(() => {
        run.endedAt = clock.monotonic();
      }),
    };
    return run;
  }

  function notePayer(payer: 'key' | 'subscription'): void {
    // A refusal was meant for the one before.
    if (paidBy && paidBy !== payer) current = { isRefused: false };
    paidBy = payer;
  }

  async function read(maxAge = 0): Promise<Reading> {
    const asked = changes;
    if (!latest || (latest.endedAt !== undefined && clock.monotonic() - latest.endedAt >= maxAge)) latest = startRun();
    const reading = await latest.reading;
    if (asked !== changes) return read(maxAge);
    if (verdictOf(reading)) notePayer(reading.paidByKey ? 'key' : 'subscription');
    return reading;
  }

  const hasProjectKey = () => withoutProjectKey(services, claudeSpawnEnv()).projectKey !== '';

  function outdate(): void {
    changes++;
    latest = undefined;
  }

  return {
    async claudeLoggedIn(maxAge) {
      const reading = await read(maxAge);
      const verdict = verdictOf(reading);
      if (verdict !== undefined) return verdict;
      if (!reading.duringUpdate && !ports.clis.hasBarrier('claude')) return false;
      await ports.clis.esperaActualizacion('claude');
      outdate();
      return verdictOf(await read()) ?? false;
    },
    async claudeAuthInfo(maxAge) {
      const reading = await read(maxAge);
      const status = statusOf(reading);
      // Whoever signs in next, here or in a terminal, begins afresh. A program that hangs or breaks off says nothing.
      const isPlainNo = verdictOf(reading) === false;
      if (isPlainNo) current.isRefused = false;
      // Nobody is signed in to a program that was never installed.
      const isThere = reading.duringUpdate || ports.clis.hasBarrier('claude') || fs.existsSync(await claudeProgram());
      if (!status.loggedIn && !isPlainNo && isThere) return { ...status, unknown: true };
      return status.loggedIn && current.isRefused ? { ...status, refused: true } : status;
    },
    outdate,
    renew() {
      current = { isRefused: false };
      paidBy = undefined;
      outdate();
    },
    async followClaude(run) {
      const judged = current;
      atWork++;
      const isRefused = await attemptAsync(() => run);
      atWork--;
      if (isRefused === undefined || judged.isRefused === isRefused) return;
      judged.isRefused = isRefused;
      if (judged === current) onVerdict();
    },
    claudeAtWork: () => atWork,
    isClaudeRefused: () => current.isRefused,
    async claudePayer() {
      if (!hasProjectKey()) return;
      const asked = read(PAYER_MAX_AGE);
      // No run waits for what is known: the provider refuses a subscription that ended in a terminal meanwhile.
      if (paidBy === 'subscription' || verdictOf(await asked) !== undefined) return;
      await read();
    },
    async commandPayer() {
      if (!paidBy && hasProjectKey()) await read(Number.POSITIVE_INFINITY);
    },
    paidBy: () => paidBy,
  };
}
