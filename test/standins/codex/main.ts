/*
 * Plays the command line of `codex`: it reads the arguments, picks a job for them and leaves the
 * running of it to `run`. `exec` yields a turn, whose output comes from `codexTurn`; the other
 * commands yield small jobs that work on the credentials file, the settings or the version.
 * Malformed arguments throw while they are read, whereas a thread or folder that cannot be found
 * travels along in the job as its `obstacle`.
 */
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { type Errand, errand, type Job, type TurnJob, updateErrand, uuid } from '../program/job.ts';
import { STDERR, write } from '../program/output.ts';
import { run } from '../program/run.ts';
import { DEFAULT_EMAIL, type Installation, type State, stateOf } from '../state.ts';
import { authFileOf, signInToCodex, signOutOfCodex } from './account.ts';
import { findRollout, folderOfThread, newRollout } from './home.ts';
import { codexTurn } from './turn.ts';

/**
 * `parseArgs` is strict unless told otherwise, so an option that is missing here makes it throw.
 * `as const` keeps 'boolean' and 'string' as literal types, from which the types of the parsed
 * values follow.
 */
const EXEC_OPTIONS = {
  json: { type: 'boolean' },
  'skip-git-repo-check': { type: 'boolean' },
  'dangerously-bypass-approvals-and-sandbox': { type: 'boolean' },
  config: { type: 'string', short: 'c', multiple: true },
  model: { type: 'string', short: 'm' },
  sandbox: { type: 'string', short: 's' },
  'output-last-message': { type: 'string', short: 'o' },
  cd: { type: 'string', short: 'C' },
} as const;

/** `exec` takes them, and its `resume` does not. */
const NOT_BEHIND_RESUME = /^(?:--sandbox|-s|--cd|-C)$/;

/**
 * Reads both forms, `exec [prompt]` and `exec resume <thread> [prompt]`. It also moves the whole
 * process into the folder of the thread, so it is more than a parser and should run once per
 * process.
 */
function exec(args: string[], home: string): TurnJob {
  const { values, positionals } = parseArgs({ args, options: EXEC_OPTIONS, allowPositionals: true });
  const resumes = positionals[0] === 'resume';
  // `resume T hello` gives thread T and prompt `hello`. A bare `hello` gives a fresh uuid and the
  // same prompt. In both forms one word more ends up in `extra`.
  const [thread, prompt, extra] = resumes ? positionals.slice(1) : [uuid(), ...positionals];
  // A `-` stands in the place of a prompt, so `resume -` names no thread.
  if (!thread || thread === '-') throw new Error('the thread to resume is missing');
  if (extra !== undefined) throw new Error(`unexpected argument '${extra}' found`);
  // `parseArgs` does not tell on which side of `resume` an option stood, so the raw arguments are
  // searched from that word on. `-s x resume T` passes, `resume T -s x` is refused.
  const refused = resumes && args.slice(args.indexOf('resume')).find((arg) => NOT_BEHIND_RESUME.test(arg));
  if (refused) throw new Error(`unexpected argument '${refused}' found`);

  const earlier = resumes ? findRollout(home, thread) : undefined;
  // A resumed thread goes by the folder in its rollout, even if `--cd` stood before `resume`.
  // Without a rollout or `--cd` it is the current folder.
  const cwd = resolve((earlier ? folderOfThread(earlier) : values.cd) ?? '.');
  let obstacle: string | undefined;
  if (resumes && !earlier) {
    obstacle = `Error: thread/resume: thread/resume failed: no rollout found for thread id ${thread} (code -32600)`;
  }
  // A missing folder replaces an obstacle found before. The change of folder must happen before
  // `open` is called, because `codexTurn` takes the current folder for that of the thread, and
  // relative paths such as that of the answer file are resolved against it.
  if (!existsSync(cwd)) obstacle = 'Error: No such file or directory (os error 2)';
  else process.chdir(cwd);
  // A prompt of `-` and one that was left out look the same from here on: both are undefined.
  return {
    command: 'turn',
    session: thread,
    prompt: prompt === '-' ? undefined : prompt,
    obstacle,
    // The rollout of a new thread gets its name when this is called, not while the arguments are
    // read, so the time in the name is that of the opening.
    open: (usage) =>
      codexTurn(
        {
          home,
          thread,
          resumes,
          rollout: earlier ?? newRollout(home, thread),
          json: values.json === true,
          answerFile: values['output-last-message'],
        },
        usage,
      ),
  };
}

/**
 * Tells the state twice, as text on stderr and as a number: 0 for signed in, 1 for not. The
 * content of the file is not looked at.
 */
function status(home: string): number {
  const signedIn = existsSync(authFileOf(home));
  write(STDERR, signedIn ? 'Logged in using ChatGPT\n' : 'Not logged in\n');
  return signedIn ? 0 : 1;
}

/** The user allows it in his browser meanwhile. */
const login = (home: string): Errand => ({
  command: 'login',
  // The credentials are written when the job is performed. Building the job, or copying it to add
  // an `opening`, leaves the home untouched.
  perform() {
    signInToCodex(home, DEFAULT_EMAIL);
    write(STDERR, 'Successfully logged in\n');
    return 0;
  },
});

const DEVICE_CODE = `
Welcome to Codex [v\u001b[90m0.177.3\u001b[0m]

1. Open this link in your browser and sign in to your account
   \u001b[94mhttps://auth.openai.com/codex/device\u001b[0m

2. Enter this one-time code \u001b[90m(expires in 15 minutes)\u001b[0m
   \u001b[94mABCD-12345\u001b[0m

`;

/**
 * `exec` is known by its first word because options and a prompt follow. The other commands must
 * match as a whole line, so `login --device-auth` is known and `login` with any other word behind
 * it throws.
 */
function understand(args: string[], home: string, state: State): Job {
  if (args[0] === 'exec') return exec(args.slice(1), home);
  switch (args.join(' ')) {
    case '--version':
      return errand('version', () => `codex-cli ${state.settings().version}`);
    case 'login status':
      return { command: 'status', perform: () => status(home) };
    case 'login':
      return login(home);
    case 'login --device-auth':
      return { ...login(home), opening: DEVICE_CODE };
    case 'logout':
      return errand('logout', () => {
        signOutOfCodex(home);
        return 'Successfully logged out';
      });
    case 'update':
      return updateErrand(state);
    default:
      throw new Error(`unrecognized subcommand '${args.join(' ')}'`);
  }
}

export function main({ path, codexHome }: Installation): void {
  const state = stateOf(path);
  // The home is made absolute before `understand` runs, and so before `exec` changes the folder. A
  // relative CODEX_HOME therefore counts from where the program was started. If it is set, it wins
  // over the home of the installation.
  void run(state, (args) => understand(args, resolve(process.env.CODEX_HOME ?? codexHome), state), 2);
}
