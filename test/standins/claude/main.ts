import { existsSync, mkdirSync, readFileSync, readSync, rmSync, writeFileSync } from 'node:fs';
import { constants } from 'node:os';
import { dirname, join } from 'node:path';
import { parseArgs } from 'node:util';
import { errand, type Job, updateErrand, uuid } from '../program/job.ts';
import { jsonLines, STDERR, STDOUT, write } from '../program/output.ts';
import { run } from '../program/run.ts';
import { DEFAULT_EMAIL, type Installation, SETUP_TOKEN, type State, stateOf } from '../state.ts';
import { findTranscript, newTranscript } from './transcript.ts';
import { claudeTurn } from './turn.ts';

const OPTIONS = {
  version: { type: 'boolean', short: 'v' },
  print: { type: 'boolean', short: 'p' },
  verbose: { type: 'boolean' },
  'dangerously-skip-permissions': { type: 'boolean' },
  'include-partial-messages': { type: 'boolean' },
  'output-format': { type: 'string', default: 'text' },
  model: { type: 'string', default: 'claude-sonnet-4-5' },
  effort: { type: 'string' },
  'append-system-prompt-file': { type: 'string' },
  tools: { type: 'string', default: 'Task,Bash,Glob,Grep,Read,Edit,Write,WebFetch,WebSearch,Skill' },
  disallowedTools: { type: 'string' },
  settings: { type: 'string' },
  'setting-sources': { type: 'string' },
  resume: { type: 'string', short: 'r' },
} as const;

function status(state: State): number {
  const { email } = state.settings();
  const apiProvider = 'firstParty';
  let answer: Record<string, unknown> = { loggedIn: false, authMethod: 'none', apiProvider };
  if (email) answer = { loggedIn: true, authMethod: 'claude.ai', apiProvider, email, subscriptionType: 'max' };
  if (process.env.CLAUDE_CODE_OAUTH_TOKEN) answer = { loggedIn: true, authMethod: 'oauth_token', apiProvider };
  const apiKeySource = 'ANTHROPIC_API_KEY';
  if (process.env[apiKeySource]) answer = { loggedIn: true, authMethod: 'api_key', apiProvider, apiKeySource };
  write(STDOUT, `${JSON.stringify(answer, null, 2)}\n`);
  return answer.loggedIn ? 0 : 1;
}

const signInPage = () => `Opening browser to sign in…
If the browser didn't open, visit:
https://claude.ai/oauth/authorize?z-${uuid()}
Paste code here if prompted > `;

/** Undefined at the end of standard input. */
function readLine(): string | undefined {
  const byte = Buffer.alloc(1);
  let line = '';
  while (readSync(0, byte) > 0) {
    if (byte[0] === 0x0a) return line;
    line += byte.toString('latin1');
  }
  return undefined;
}

/** A browser that opens signs its user in at once. Where none does, he has to bring the code. */
function waitForCode(): void {
  if (process.env.BROWSER !== '/bin/true') return;
  for (let line = readLine(); !line || !/.#./.test(line); line = readLine()) {
    // Whoever started it is gone, and nobody has signed in.
    if (line === undefined) process.exit(1);
    write(STDERR, "That doesn't look like the full code. Copy all of it, including the # in the middle.\n");
  }
}

function login(state: State, credentials: string): string {
  waitForCode();
  state.change({ email: state.settings().email ?? DEFAULT_EMAIL });
  mkdirSync(dirname(credentials), { recursive: true });
  writeFileSync(credentials, JSON.stringify({ claudeAiOauth: { accessToken: `standin-${uuid()}` } }), { mode: 0o600 });
  return 'Login successful.';
}

function logout(state: State, credentials: string): string {
  state.change({ email: null });
  rmSync(credentials, { force: true });
  return 'Successfully logged out from your Anthropic account.';
}

/** Told to end, the real program tidies up and exits. A scenario that ignores the signal has a listener of its own. */
function exitOnSignals(): void {
  for (const signal of ['SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => process.listenerCount(signal) > 1 || process.exit(128 + constants.signals[signal]));
  }
}

/** Tells of a missing session on standard output, beside what it says on standard error. */
function reportMissingSession(session: string, reason: string): void {
  const event = { type: 'result', subtype: 'error_during_execution', is_error: true, num_turns: 0 };
  write(STDOUT, jsonLines({ ...event, session_id: session, errors: [reason] }));
}

function understand(args: string[], state: State): Job {
  const { values, positionals } = parseArgs({ args, options: OPTIONS, allowPositionals: true });
  const home = process.env.CLAUDE_CONFIG_DIR ?? join(process.env.HOME ?? state.folder, '.claude');
  const credentials = join(home, '.credentials.json');
  if (values.version) return errand('version', () => `${state.settings().version} (Claude Code)`);

  if (values.print) {
    const { resume, model, tools, 'output-format': format } = values;
    if (format !== 'text' && format !== 'json' && format !== 'stream-json') {
      throw new Error(`option '--output-format <format>' argument '${format}' is invalid.`);
    }
    if (format === 'stream-json' && !values.verbose) {
      throw new Error('When using --print, --output-format=stream-json requires --verbose');
    }
    const { settings = '{}' } = values;
    if (!settings.startsWith('{') && !existsSync(settings)) throw new Error(`Settings file not found: ${settings}`);
    const { 'append-system-prompt-file': rules } = values;
    if (rules && !existsSync(rules)) throw new Error(`Append system prompt file not found: ${rules}`);
    exitOnSignals();
    const session = resume ?? uuid();
    const earlier = resume && findTranscript(home, resume);
    const obstacle = resume && !earlier ? `No conversation found with session ID: ${resume}` : undefined;
    if (obstacle && format === 'stream-json') reportMissingSession(session, obstacle);
    return {
      command: 'turn',
      session,
      prompt: positionals[0],
      rules: rules && readFileSync(rules, 'utf8'),
      obstacle,
      open: (usage) =>
        claudeTurn(
          {
            session,
            transcript: earlier || newTranscript(home, session),
            format,
            model,
            tools: tools.split(',').filter(Boolean),
            deltas: values['include-partial-messages'] === true,
          },
          usage,
        ),
    };
  }

  switch (positionals.join(' ')) {
    case 'auth status':
      return { command: 'status', perform: () => status(state) };
    case 'auth login':
      return { ...errand('login', () => login(state, credentials)), opening: signInPage() };
    case 'auth logout':
      return errand('logout', () => logout(state, credentials));
    case 'setup-token':
      return errand('setup-token', () => `Your OAuth token:\n\n${SETUP_TOKEN}\n\nStore this token securely.`);
    case 'update':
      return updateErrand(state);
    default:
      throw new Error(`unknown command '${positionals.join(' ')}'`);
  }
}

export function main({ path }: Installation): void {
  const state = stateOf(path);
  void run(state, (args) => understand(args, state), 1);
}
