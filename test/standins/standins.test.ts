import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { attempt } from '../../src/base/answer.ts';
import { createWorld, type World } from '../world.ts';
import { DEFAULT_REPLY, SETUP_TOKEN, type Standin } from './index.ts';

// The tests start real processes, often several in turn. This limit is twice that of `PATIENT`, so
// a single poll that never sees its value fails with its own message before the whole test times
// out.
vi.setConfig({ testTimeout: 60_000 });
const PATIENT = { timeout: 30_000 };

/**
 * `--verbose` belongs with `stream-json` in print mode: the table of refused arguments below has
 * the same pair without it.
 */
const CLAUDE = ['-p', '--output-format', 'stream-json', '--verbose', '--effort', 'high'];
/**
 * Holds neither the subcommand nor the closing `-`, so that it fits after both `exec` and `exec
 * resume`.
 */
const CODEX = ['--json', '-c', 'model_reasoning_effort=high', '--skip-git-repo-check'];

/**
 * `detached` makes the child the leader of a new process group whose id is its pid. `signalGroup`
 * can therefore reach the child and its descendants at once through the negative pid, without
 * touching the test runner.
 */
function start(world: World, program: string, args: string[], input = 'Hello', env = world.env) {
  const child = spawn(program, args, { env, cwd: world.home, detached: true });
  const pid = child.pid as number;
  // Kept as bytes and decoded only when joined, because a chunk may end in the middle of a
  // character.
  const chunks: Buffer[] = [];
  let stderr = '';
  child.stdout.on('data', (chunk) => chunks.push(chunk));
  child.stderr.on('data', (chunk) => {
    stderr += chunk;
  });
  // A child may exit before it has read its input. The write then fails with an error event, which
  // would be thrown if nobody listened for it.
  child.stdin.on('error', () => {}).end(input);
  const signalGroup = (signal: NodeJS.Signals) => process.kill(-pid, signal);
  const output = () => Buffer.concat(chunks).toString();
  let closed = false;
  // Waits for `close`, not `exit`: it comes only when both outputs have ended as well, so a
  // grandchild that holds them open delays it. A process that a signal ended has a null `code`.
  const ended = once(child, 'close').then(([code, signal]) => {
    closed = true;
    const stdout = output();
    // Lines that are not JSON, such as the empty one after the last newline, add no event. Plain
    // text output therefore gives an empty list.
    const events = stdout.split('\n').flatMap((line) => attempt(() => JSON.parse(line)) ?? []);
    return { code, signal, stdout, stderr, events };
  });
  // Ends what a failed or unfinished test leaves behind. A closed run is skipped, since its group
  // may be gone, and `attempt` covers a group that vanishes just before the signal.
  onTestFinished(() => void (closed || attempt(() => signalGroup('SIGKILL'))));
  return { child, pid, signalGroup, output, ended };
}

const ask = (...args: Parameters<typeof start>) => start(...args).ended;

/**
 * The names come back relative to `folder`, at any depth, and so are joined to it again. A folder
 * that does not exist makes this throw.
 */
function logsUnder(folder: string): string[] {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  return names.filter((name) => name.endsWith('.jsonl')).map((name) => join(folder, name));
}

describe('claude', () => {
  test('a turn streams its session, tool calls with their results, and one result', async () => {
    const world = createWorld();
    const { code, events } = await ask(world, 'claude', [...CLAUDE, '--model', 'claude-x'], 'Go standin:tools');
    const [run] = world.claude.runs();
    const blocks = events.flatMap((event) => event.message?.content ?? []);
    const calls = blocks.filter((block) => block.type === 'tool_use');

    expect(code).toBe(0);
    expect(run).toMatchObject({ command: 'turn', stdin: 'Go standin:tools', cwd: world.home });
    // Comparing sets demands one id throughout: an event without a `session_id` would add
    // `undefined` and fail the test.
    expect(new Set(events.map((event) => event.session_id))).toEqual(new Set([run?.session]));
    expect(events[0]).toMatchObject({ type: 'system', subtype: 'init', model: 'claude-x' });
    expect(calls).toMatchObject([
      { name: 'Read', input: { file_path: join(world.home, 'notes.md') } },
      { name: 'Bash', input: { command: 'npm test' } },
      { name: 'Edit' },
    ]);
    // Each call has exactly one result, in the order of the calls. Only the right side drops
    // duplicates, so two calls that share an id would fail here too.
    expect(blocks.flatMap((block) => block.tool_use_id ?? [])).toEqual([...new Set(calls.map((call) => call.id))]);
    // The `tools` scenario has five steps, each counted as one message of 100 input and 20 output
    // tokens. The last message reports its own 100 and 20, the result the sum of 500 and 100.
    const usageOf = (messages: number) => ({ input_tokens: 100 * messages, output_tokens: 20 * messages });
    expect(events.slice(-2)).toMatchObject([
      { type: 'assistant', message: { usage: usageOf(1) } },
      { type: 'result', is_error: false, result: DEFAULT_REPLY, usage: usageOf(5) },
    ]);
  });

  test('plain text, one JSON record, and deltas only when asked for', async () => {
    const world = createWorld();
    // A standing scenario serves all three runs below, whereas a scripted one would be used up by
    // the first.
    world.claude.always([{ do: 'say', text: 'Two words' }]);
    expect((await ask(world, 'claude', ['-p'])).stdout).toBe('Two words\n');
    expect((await ask(world, 'claude', ['-p', '--output-format', 'json'])).events).toMatchObject([
      { type: 'result', result: 'Two words' },
    ]);
    const { events } = await ask(world, 'claude', [...CLAUDE, '--include-partial-messages']);
    expect(events.flatMap(({ event }) => event?.delta?.text ?? [])).toEqual(['Two ', 'words']);
  });

  test('only a session with a transcript resumes', async () => {
    const world = createWorld();
    const session = (await ask(world, 'claude', CLAUDE)).events[0].session_id;
    expect((await ask(world, 'claude', [...CLAUDE, '--resume', session])).events.at(-1).session_id).toBe(session);
    // The resumed turn must go on in the same transcript, so `others` has to be empty.
    const [transcript = '', ...others] = logsUnder(join(world.home, '.claude', 'projects'));
    expect([transcript.endsWith(`/${session}.jsonl`), others]).toEqual([true, []]);

    rmSync(transcript);
    const lost = await ask(world, 'claude', [...CLAUDE, '--resume', session]);
    const reason = `No conversation found with session ID: ${session}`;
    expect(lost).toMatchObject({ code: 1, events: [{ is_error: true, errors: [reason] }], stderr: `${reason}\n` });
  });

  // The columns are the ready-made scenario, the status in the result, the number of `api_retry`
  // events and the text of the result.
  test.each([
    ['limit', 429, 0, /^You've hit your 5-hour limit · resets /],
    ['lostSession', 401, 2, /^Failed to authenticate/],
    ['overloaded', 503, 10, /temporarily unavailable/],
  ])('%s is a failed result with status %i after %i retries', async (name, status, retries, text) => {
    const { code, events } = await ask(createWorld(), 'claude', CLAUDE, `standin:${name}`);
    expect(code).toBe(1);
    expect(events.filter((event) => event.subtype === 'api_retry')).toHaveLength(retries);
    expect(events.filter((event) => event.type === 'result')).toMatchObject([
      { is_error: true, api_error_status: status, result: expect.stringMatching(text) },
    ]);
  });

  test('told to end, it exits by itself, with the signal in its code', async () => {
    const world = createWorld();
    const { signalGroup, ended } = start(world, 'claude', CLAUDE, 'standin:hang');
    // The signal must not come before the process plays its scenario. The record is missing until
    // the process has begun, hence the `?.`.
    await expect.poll(() => world.claude.runs()[0]?.waitingAt, PATIENT).toBe('hang');
    signalGroup('SIGTERM');
    // 143 is 128 plus 15, the number of SIGTERM. The null `signal` shows that the process caught
    // it and exited on its own.
    expect(await ended).toMatchObject({ code: 143, signal: null });
  });

  test('the sign-in follows the test, the commands and the token', async () => {
    const world = createWorld();
    const status = async (env = {}) => {
      // `env` replaces the world's environment altogether. With no PATH in it, the program is
      // called by its full path, and the token is the only variable that can make a difference.
      const { code, stdout } = await ask(world, world.claude.path, ['auth', 'status'], '', env);
      return { code, ...JSON.parse(stdout) };
    };
    expect(await status()).toMatchObject({ code: 1, loggedIn: false });
    expect(await status({ CLAUDE_CODE_OAUTH_TOKEN: 'x' })).toMatchObject({ code: 0, loggedIn: true });
    world.claude.signIn('eva@example.com');
    expect(await status()).toMatchObject({ code: 0, loggedIn: true, email: 'eva@example.com' });
    await ask(world, 'claude', ['auth', 'logout']);
    // `crash` exits before the usual ending of a login, so nobody is signed in afterwards. The
    // next login has no script and does sign in.
    world.claude.scriptCommand('login', 'crash');
    expect((await ask(world, 'claude', ['auth', 'login'])).code).toBe(1);
    expect(await status()).toMatchObject({ loggedIn: false });
    await ask(world, 'claude', ['auth', 'login']);
    expect(await status()).toMatchObject({ loggedIn: true });
    expect((await ask(world, 'claude', ['setup-token'])).stdout.split('\n')).toContain(SETUP_TOKEN);
  });

  test('an update changes the version and the time of the file, also behind a link', async () => {
    const world = createWorld();
    const link = join(world.home, 'claude');
    symlinkSync(world.claude.path, link);
    world.claude.setVersion('2.1.258', '2.1.280');
    // Read after `setVersion`, so that a later difference comes from `update`. `statSync` follows
    // the link and gives the time of the executable itself.
    const before = statSync(link).mtimeMs;
    expect((await ask(world, link, ['--version'])).stdout).toBe('2.1.258 (Claude Code)\n');
    await ask(world, link, ['update']);
    expect((await ask(world, link, ['--version'])).stdout).toBe('2.1.280 (Claude Code)\n');
    expect(statSync(link).mtimeMs).not.toBe(before);
  });
});

describe('codex', () => {
  test('a turn streams its thread, items and usage, and leaves the answer in the file', async () => {
    const world = createWorld();
    const answer = join(world.home, 'answer.txt');
    // The process starts in the home folder but is told to work in `world.folder`, and the path of
    // the file change below must lie there. The final `-` has the prompt read from standard input.
    const args = ['exec', ...CODEX, '-o', answer, '--cd', world.folder, '-'];
    const { code, events } = await ask(world, 'codex', args, 'standin:tools');

    expect(code).toBe(0);
    // The array must match in length too, so no other event may appear. Codex counts cached tokens
    // within its input: 100 new and 1000 cached make 1100.
    expect(events).toMatchObject([
      { type: 'thread.started', thread_id: world.codex.runs()[0]?.session },
      { type: 'turn.started' },
      { type: 'item.completed', item: { type: 'reasoning' } },
      { type: 'item.started', item: { type: 'command_execution', command: "/bin/bash -lc 'cat notes.md'" } },
      { type: 'item.completed', item: { type: 'command_execution', exit_code: 0 } },
      { type: 'item.started', item: { command: "/bin/bash -lc 'npm test'", exit_code: null } },
      { type: 'item.completed', item: { command: "/bin/bash -lc 'npm test'", exit_code: 0 } },
      { type: 'item.started', item: { type: 'file_change' } },
      { type: 'item.completed', item: { changes: [{ path: join(world.folder, 'notes.md') }] } },
      { type: 'item.completed', item: { type: 'agent_message', text: DEFAULT_REPLY } },
      { type: 'turn.completed', usage: { input_tokens: 1100, cached_input_tokens: 1000, output_tokens: 20 } },
    ]);
    expect(readFileSync(answer, 'utf8')).toBe(DEFAULT_REPLY);
  });

  test('a thread resumes in its own home only, and its rollout shows a request that was cut', async () => {
    const world = createWorld();
    const env = { ...world.env, CODEX_HOME: join(world.home, 'account') };
    // The first turn takes the quota and the second `killed`. The resume that finds no rollout
    // comes between them and must leave `killed` in the queue, or the later run would not end by
    // SIGKILL.
    world.codex.script([{ do: 'quota', session: 40, weekly: 75, resetsAt: 5000 }], 'killed');
    const thread = (await ask(world, 'codex', ['exec', ...CODEX, '-'], 'First', env)).events[0].thread_id;
    const resume = ['exec', 'resume', ...CODEX, thread, '-'];

    expect(await ask(world, 'codex', resume)).toMatchObject({
      code: 1,
      stderr: expect.stringMatching(/no rollout found/),
    });
    expect(await ask(world, 'codex', resume, 'Second', env)).toMatchObject({ signal: 'SIGKILL' });

    const [rollout = ''] = logsUnder(env.CODEX_HOME);
    expect(rollout).toMatch(new RegExp(`/sessions/\\d{4}/\\d\\d/\\d\\d/rollout-[\\d-]{10}T[\\d-]{8}-${thread}.jsonl$`));
    const lines = readFileSync(rollout, 'utf8').trim().split('\n');
    // The order of the lines matters. The reset time of 5000 milliseconds is written as 5 seconds,
    // and the killed turn leaves its request as the last line, with nothing after it.
    expect(lines.slice(-6).map((line) => JSON.parse(line).payload)).toMatchObject([
      { role: 'user', content: [{ text: 'First' }] },
      { rate_limits: { primary: { used_percent: 40, resets_at: 5 }, secondary: { used_percent: 75 } } },
      { role: 'assistant' },
      { type: 'token_count', info: { total_token_usage: { input_tokens: 1100 } } },
      { type: 'task_complete' },
      { role: 'user', content: [{ text: 'Second' }] },
    ]);
  });

  test('a turn reports what its thread has used, and ends at TERM with code 1 and a note in the thread', async () => {
    const world = createWorld();
    world.codex.script('reply', 'reply', 'hang');
    const { events } = await ask(world, 'codex', ['exec', ...CODEX, '-']);
    // `--sandbox` has to stand before `resume`; after it, the arguments are refused, as the table
    // further down shows.
    const resume = ['exec', '--sandbox', 'read-only', 'resume', ...CODEX, events[0].thread_id, '-'];
    const second = await ask(world, 'codex', resume);
    // Usage adds up over the thread: 1100 tokens for the first turn, 2200 once the second has used
    // as many again.
    expect([events, second.events].map((turn) => turn.at(-1).usage.input_tokens)).toEqual([1100, 2200]);

    const { child, ended } = start(world, 'codex', resume);
    await expect.poll(() => world.codex.runs()[2]?.waitingAt, PATIENT).toBe('hang');
    child.kill();
    expect(await ended).toMatchObject({ code: 1, events: [{ type: 'thread.started' }, { type: 'turn.started' }] });
    const [rollout = ''] = logsUnder(join(world.profile, 'zuv-codex'));
    // A dot matches no newline, so the two marks must stand on consecutive lines: first the note,
    // then the event.
    expect(readFileSync(rollout, 'utf8')).toMatch(/<turn_aborted>.*\n.*"turn_aborted"/);
  });

  test.each([
    ['limit', /usage limit.*try again at .*\d:\d\d [AP]M\.$/],
    ['lostSession', /could not be refreshed.*sign in again/],
    ['overloaded', /^unexpected status 503/],
  ])('%s is an error and a failed turn', async (name, text) => {
    const { code, events } = await ask(createWorld(), 'codex', ['exec', ...CODEX, '-'], `standin:${name}`);
    const message = expect.stringMatching(text);
    expect(code).toBe(1);
    // Most events have no `message` at the top level, and the default keeps `startsWith` from
    // failing on them. `turn.failed` has its text inside `error` and so is not taken for an
    // attempt.
    const isAttempt = ({ message: text = '' }) => text.startsWith('Reconnecting... ');
    expect(events.filter(isAttempt)).toHaveLength(name === 'overloaded' ? 5 : 0);
    // The first two events only open the thread and the turn. Retries aside, exactly these two
    // must follow.
    expect(events.slice(2).filter((event) => !isAttempt(event))).toEqual([
      { type: 'error', message },
      { type: 'turn.failed', error: { message } },
    ]);
  });

  test("the sign-in is the file in the application's Codex home", async () => {
    const world = createWorld();
    const file = join(world.profile, 'zuv-codex', 'auth.json');
    const status = async () => (await ask(world, 'codex', ['login', 'status'])).code;
    expect(await status()).toBe(1);
    world.codex.signIn('eva@example.com');
    // The token has three parts joined by dots, and the middle one holds the claims as base64url
    // JSON.
    const claims = JSON.parse(readFileSync(file, 'utf8')).tokens.id_token.split('.')[1];
    expect(JSON.parse(Buffer.from(claims, 'base64url').toString()).email).toBe('eva@example.com');
    expect(await status()).toBe(0);
    await ask(world, 'codex', ['logout']);
    expect(existsSync(file)).toBe(false);

    // `finish` completes the sign-in before the exit with code 1, so the command fails and the
    // status is still 0. The array evaluates its entries in order, which puts the status after the
    // login.
    world.codex.scriptCommand('login', [{ do: 'finish' }, { do: 'exit', code: 1 }]);
    expect([(await ask(world, 'codex', ['login'])).code, await status()]).toEqual([1, 0]);
  });
});

test.each([
  ['claude', ['-p', '--output-format', 'stream-json']],
  ['claude', ['-p', '--efort', 'high']],
  ['codex', ['exec', 'resume', 'thread', '--cd', '/', '-']],
  ['codex', ['exec', 'resume', '--sandbox', 'read-only', 'thread', '-']],
  ['codex', ['exec', '--jsonl', '-']],
] as const)('%s refuses %j', async (name, args) => {
  const world = createWorld();
  expect(await ask(world, name, [...args])).toMatchObject({ code: name === 'claude' ? 1 : 2, stdout: '' });
  // A refused call is still recorded, with its arguments, so that a test can find out what was
  // passed.
  expect(world[name].runs()).toMatchObject([{ command: 'refused', args }]);
});

describe('choosing a scenario', () => {
  const saying = (text: string) => [{ do: 'say' as const, text }];

  test('the script comes first, then the last marker of this program, then the standing one', async () => {
    const world = createWorld();
    const { claude, codex } = world;
    // For Claude the marker of `new` counts, being the last of its own; the one for Codex after it
    // must have no effect.
    const prompt = [claude.marker(saying('old')), claude.marker(saying('new')), codex.marker('crash')].join(' ');
    const answer = async (input: string) => (await ask(world, 'claude', ['-p'], input)).stdout.trim();
    claude.always(saying('standing'));
    claude.script(saying('first'), saying('second'));
    // The runs go one after another. The script serves the first two whatever their prompt, the
    // third falls back to the marker, and the fourth, without one, to the standing scenario.
    const answers = [await answer(prompt), await answer('Hi'), await answer(prompt), await answer('Hi')];
    expect(answers).toEqual(['first', 'second', 'new', 'standing']);
    // A misspelt name is reported, although a standing scenario is there to fall back on.
    expect((await ask(world, 'claude', ['-p'], 'standin:limt')).stderr).toContain('No scenario is named "limt"');
  });

  test('runs at the same time get one scenario each and keep their records apart', async () => {
    const world = createWorld();
    const texts = ['a', 'b', 'c', 'd', 'e', 'f'];
    // The gate holds every run until all six are alive, so they really do compete for the queue
    // and the log.
    world.claude.script(...texts.map((text) => [{ do: 'gate' as const, name: 'go' }, ...saying(text)]));
    // Each prompt is 300,000 times one letter, so a record mixed with another, or cut short, would
    // show.
    const prompts = texts.map((text) => text.repeat(300_000));
    const started = prompts.map((prompt) => start(world, 'claude', ['-p'], prompt));
    await expect.poll(() => world.claude.runs().filter((run) => run.waitingAt === 'go').length, PATIENT).toBe(6);
    world.claude.open('go');

    const endings = await Promise.all(started.map(({ ended }) => ended));
    // Which run gets which scenario is left open, hence the sorting. Six different answers prove
    // that none was handed out twice or lost.
    expect(endings.map(({ stdout }) => stdout.trim()).sort()).toEqual(texts);
    const inputs = new Map(world.claude.runs().map((run) => [run.pid, run.stdin]));
    expect(started.every(({ pid }, index) => inputs.get(pid) === prompts[index])).toBe(true);
  });
});

describe.each([
  ['claude', CLAUDE, 'result'],
  ['codex', ['exec', ...CODEX, '-'], 'turn.completed'],
] as const)('%s misbehaves', (name, args, lastEvent) => {
  function playing(...scenarios: Parameters<Standin['script']>) {
    const world = createWorld();
    world[name].script(...scenarios);
    // `run` is a function because the records grow while the process lives. It gives `undefined`
    // until the first one is written.
    return { ...start(world, name, [...args]), standin: world[name], run: () => world[name].runs()[0] };
  }

  test('a character arrives in halves and is whole in the end', async () => {
    const { output, standin, ended } = playing([
      { do: 'splitCharacter', text: 'año', meanwhile: [{ do: 'gate', name: 'rest' }] },
    ]);
    // The `ñ` takes two bytes. While the gate is shut only the first has arrived, and it decodes
    // to the replacement character U+FFFD.
    await expect.poll(output, PATIENT).toMatch(/a\ufffd$/);
    standin.open('rest');
    const { stdout, events } = await ended;
    expect(stdout).toContain('año');
    expect(events.filter((event) => event.type === lastEvent)).toHaveLength(1);
  });

  test('nonsense and a flood leave the last event whole; a cut stream does not', async () => {
    const floods = (['events', 'line', 'stderr'] as const).map((as) => ({ do: 'flood' as const, megabytes: 2, as }));
    const noisy = await playing([{ do: 'nonsense' }, ...floods]).ended;
    // Two of the three floods, `events` and `line`, go to standard output with 2 megabytes each,
    // which makes 4 in all. The third goes to standard error.
    expect(noisy.stdout.length).toBeGreaterThan(4 * 2 ** 20);
    expect(noisy.stderr.length).toBeGreaterThanOrEqual(2 * 2 ** 20);
    expect(noisy.events.at(-1).type).toBe(lastEvent);

    const cut = await playing('cut').ended;
    expect(cut.code).toBe(1);
    // The last line opens an object and stops within its text, with no closing brace or newline.
    expect(cut.stdout).toMatch(/\n\{[^\n]*The stream ends $/);
  });

  test('a run that fails to start tells of no session', async () => {
    const { ended } = playing([{ do: 'failToStart', text: 'Error: a package is missing' }]);
    expect(await ended).toMatchObject({ code: 1, stdout: '', stderr: 'Error: a package is missing\n' });
  });

  test('a stubborn run and its grandchild outlive TERM, not KILL', async () => {
    const { run, signalGroup, child, ended } = playing('stubborn');
    await expect.poll(() => run()?.waitingAt, PATIENT).toBe('hang');
    signalGroup('SIGTERM');
    await expect.poll(() => run()?.ignoredTerms, PATIENT).toBe(1);
    // This reaches the run alone. Its grandchild lives on and keeps the outputs open, so the next
    // line waits for `exit`; `close` would not come yet.
    child.kill('SIGKILL');
    await once(child, 'exit');
    // Signal 0 is not delivered but tests whether the process exists: it gives true, or throws
    // when there is none.
    expect(run()?.grandchildren.map((pid) => process.kill(pid, 0))).toEqual([true]);
    expect(child.stdout.readableEnded).toBe(false);
    // The group outlives its leader as long as a member is left, so the pid of the dead run still
    // reaches the grandchild. Only then can `ended` settle.
    signalGroup('SIGKILL');
    expect((await ended).signal).toBe('SIGKILL');
  });
});

test('a hanging status question and its grandchild end with their world', async () => {
  const world = createWorld();
  // With a group of its own, the grandchild is out of reach of `signalGroup`, even of the cleanup
  // in `start`.
  world.claude.always([{ do: 'grandchild', ownGroup: true }, { do: 'hang' }], 'status');
  const { ended } = start(world, 'claude', ['auth', 'status']);
  await expect.poll(() => world.claude.runs('status')[0]?.waitingAt, PATIENT).toBe('hang');
  // Nothing is signalled here; the missing folder alone must end both. `ended` waits for the
  // outputs to close, so it also covers the grandchild that holds them.
  rmSync(world.folder, { recursive: true });
  expect(await ended).toMatchObject({ code: 1, stdout: '' });
});

test('a shell step works in the folder and the environment of the run', async () => {
  const world = createWorld();
  // `seen` is a relative path and lands in the run's folder, and `codex` is found through the
  // run's PATH. Appending leaves one line for each of the two rounds.
  world.claude.script([{ do: 'repeat', times: 2, steps: [{ do: 'shell', command: 'codex --version >> seen' }] }]);
  await ask(world, 'claude', CLAUDE);
  expect(readFileSync(join(world.home, 'seen'), 'utf8')).toBe('codex-cli 999.0.0\n'.repeat(2));
});
