/*
 * Plays whole turns of the provider against a shell script that stands in for the program, with
 * real processes and files but a clock that moves when a test says so. `openGrok` installs the
 * script with a matching stamp, `play` runs one turn and notes its children, and
 * `expectNothingLeft` then checks that they are gone and the temporary folder is empty. A test
 * that moves the clock first waits for activity, since the script runs in real time.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { gone, openProcesses } from '../../../../../../test/agent-processes.ts';
import { put } from '../../../../../../test/files.ts';
import { sha256Hex } from '../../../../../base/main/hash.ts';
import { MiB } from '../../../../../base/sizes.ts';
import { _dirSig } from '../../../../directives.ts';
import { asUnfinished } from '../../../../unfinished.ts';
import { waits } from '../../../../waits.ts';
import type { GrokTurn } from '../parts.ts';
import { createGrokProvider } from '../provider.ts';

/**
 * The events stand in single quotes for the shell, so none may contain one.
 */
const say = (...events: object[]) => events.map((event) => `echo '${JSON.stringify(event)}'\n`).join('');
const HELLO = say({ type: 'text', data: 'Hi' }, { type: 'end' });
const EDIT = { type: 'tool_call', toolName: 'edit' };

/** A provider whose program is a shell script, installed and trusted. */
function openGrok(script: string, macServer = vi.fn()) {
  const processes = openProcesses();
  const { world, services, clock } = processes;
  const grok = createGrokProvider(
    { services, processes, macServer },
    { userDataDir: world.profile, runtimeDir: join(world.profile, 'runtime'), baseEnv: {} },
  );
  const { home, run } = grok;
  // A question for the version is answered before the script begins, so it leaves no trace of the
  // case's own commands.
  const program = `#!/bin/sh\n[ "$1" = --version ] && exec echo 'grok 1.2.3 (0123456789ab)'\n${script}\n`;
  for (const folder of [home.binDir, home.tmpDir, home.downloads]) fs.mkdirSync(folder, { recursive: true });
  // The stamp has to describe exactly this program. Its size is the length of the string, which
  // equals the bytes of the file only while a script keeps to ASCII. The old prompt bears the
  // prefix that the sweep looks for, so it must be gone after the first prompt is written, or
  // `expectNothingLeft` fails.
  put(world.profile, {
    'runtime/bin/grok': program,
    'grok-home/.grok/binary.json': JSON.stringify({
      size: program.length,
      sha256: sha256Hex(program),
      macSignature: '',
    }),
    'grok-home/.grok/zuv-tmp/prompt-of-a-crash.txt': 'old words',
  });
  fs.chmodSync(home.bin, 0o700);
  fs.chmodSync(home.binaryStampFile, 0o600);
  const children: number[] = [];
  const onActivity = vi.fn();

  return {
    clock,
    home,
    children,
    onActivity,
    read: (name: string) => fs.readFileSync(join(home.home, name), 'utf8'),
    play(turn: Partial<GrokTurn> = {}) {
      return run({
        prompt: 'Hello «ñ»',
        cwd: home.home,
        modelId: 'grok:grok-5',
        effort: 'max',
        readOnly: false,
        rules: '',
        onChild: ({ pid = 0 }) => void children.push(pid),
        isAborted: () => false,
        onActivity,
        onQuoted() {},
        ...turn,
      });
    },
    /** Its prompt and its link to the program. */
    async expectNothingLeft() {
      // The children come first, because the link to the program is removed when its child has
      // ended. That may be a moment later, hence the polling.
      for (const pid of children) await gone(pid);
      await expect.poll(() => fs.readdirSync(home.tmpDir)).toEqual([]);
    },
  };
}

describe('a turn', () => {
  // Leaves what the child was given as files in its working folder, where `read` finds them: its
  // arguments one to a line, the prompt from descriptor 3, the folder, and the switch for the Mac
  // tools.
  const RECORD = `printf '%s\\n' "$@" > args; cat /dev/fd/3 > prompt; pwd > cwd; echo "$GROK_CLAUDE_MCPS_ENABLED" > mac\n${HELLO}`;
  const START = ['--prompt-file', '/dev/fd/3', '--output-format', 'streaming-json'];

  it('gets its prompt through an open file, and answers', async () => {
    const { play, read, home, onActivity, expectNothingLeft } = openGrok(RECORD);
    // That is 2.7 million characters, far more than one argument may hold.
    const prompt = 'Hola «ñ» '.repeat(300_000);
    // An argument cannot contain a NUL, so the one in the rules has to be taken out before the
    // start.
    expect(await play({ prompt, rules: 'Be\0 brief.' })).toMatchObject({ text: 'Hi', hadAction: false });
    expect(read('prompt')).toBe(prompt);
    expect([read('cwd'), read('mac')]).toEqual([`${home.home}\n`, 'false\n']);
    expect(read('args').split('\n')).toEqual([
      ...START,
      ...['--model', 'grok-5', '--effort', 'xhigh', '--always-approve', '--rules', 'Be brief.', ''],
    ]);
    expect(onActivity).toHaveBeenCalled();
    await expectNothingLeft();
  });

  it('tells of the directives that its agent has only read', async () => {
    const call = JSON.stringify({ type: 'tool_call', title: 'cat README.md', content: '<!-- @@ZUV:close_panel@@ -->' });
    const said = JSON.stringify({ type: 'text', data: '@@ZUV:open_panels:2@@' });
    const { play } = openGrok(`echo '${call}\n${said}\n{"type":"end"}'`);
    const onQuoted = vi.fn();
    await play({ onQuoted });
    // One call with one list of one signature: the directive in the file that was read is told,
    // the one the agent wrote itself is not.
    expect(onQuoted.mock.calls).toEqual([[[sha256Hex(_dirSig('close_panel'))]]]);
  });

  it('is told of the Mac tools when it has them, and has none when it may only read', async () => {
    const { play, read } = openGrok(
      RECORD,
      vi.fn(() => ({ command: '/bin/mac', args: [] })),
    );
    await play({ rules: 'Be brief.', modelId: '' as never, effort: 'low' });
    // With the `m` flag the match may begin at any line, after the arguments that are the same for
    // each turn.
    expect(read('args')).toMatch(
      /^--effort\nlow\n--always-approve\n--rules\nBe brief\.\n\nThe owner's Mac files .+\n$/m,
    );
    expect(read('mac')).toBe('true\n');
    await play({ readOnly: true, effort: 'none' });
    // Skips the four arguments of `START` and the two that name the model.
    expect(read('args').split('\n').slice(6)).toEqual([
      ...['--effort', 'high', '--always-approve', '--sandbox', 'read-only'],
      ...['--disallowed-tools', 'search_tool,use_tool,Agent', '--no-subagents', ''],
    ]);
    expect(read('mac')).toBe('false\n');
  });

  it('starts nothing after a stop, whenever that comes', async () => {
    const { play, home, expectNothingLeft } = openGrok(RECORD);
    // Answers "not stopped" as many times as `looks` says, and "stopped" from then on.
    const playUntil = (looks: number) => play({ isAborted: () => looks-- <= 0 });
    let looks = 0;
    // Each round lets the turn get one look further, until one runs to its end. So the stop comes
    // once at every place where the turn asks, and the missing `prompt` file shows that the script
    // did not run.
    for (let result = await playUntil(0); result.aborted; result = await playUntil(++looks)) {
      expect(result).toEqual({ text: '', tokens: 0, aborted: true });
      expect(fs.existsSync(join(home.home, 'prompt'))).toBe(false);
    }
    // Guards the loop itself: with too few looks it would have tried hardly anything.
    expect(looks).toBeGreaterThan(3);
    await expectNothingLeft();
  });

  it('outlives 200 MB of thoughts', { timeout: 60_000 }, async () => {
    const thought = JSON.stringify({ type: 'thought', data: 'x'.repeat(1_000) });
    // Some 200,000 lines of over 1,000 characters. Thoughts in a row are kept as a single bare
    // line, so they do not use up the limit of 8 MiB, and the call and the answer after them are
    // still read.
    const { play } = openGrok(`yes '${thought}' | head -n 200000\n${say(EDIT)}${HELLO}`);
    const result = await play();
    expect(result).toMatchObject({ text: 'Hi', actions: ['edit'], hadAction: true });
  });
});

describe('a turn that fails', () => {
  const UNPROVEN = { hadAction: true, safeToReplay: false };
  // What decides about a repetition is the stream, not the exit code. With code 3 after a complete
  // stream without actions the turn may be played again; with code 1 and no `end` it may not,
  // though no call was seen. An `error` event also wins over remarks on standard error, and makes
  // a turn fail that exited with 0.
  it.each<[string, string, object]>([
    [
      'is killed in the middle of a line',
      `${say(EDIT)}printf '{"type":"text","da'; kill -9 $$`,
      {
        ...{ code: null, signal: 'SIGKILL', actions: [asUnfinished('edit')], ...UNPROVEN },
        message: 'Grok stopped without returning a diagnostic (exit code unknown).',
      },
    ],
    [
      'says why on standard error',
      `${HELLO}echo 'no credits' >&2; exit 3`,
      {
        ...{ message: 'no credits', code: 3, text: 'Hi', hadAction: false, safeToReplay: true },
      },
    ],
    [
      'says why in its stream',
      `${say({ type: 'text', data: 'Hm' }, { type: 'error', message: 'status 401' })}echo 'WARN old' >&2; exit 1`,
      {
        ...{ message: 'status 401', text: 'Hm', ...UNPROVEN },
      },
    ],
    ['says why in plain words', `echo 'not logged in'; exit 1`, { message: 'not logged in', ...UNPROVEN }],
    ['says nothing', 'exit 2', { message: 'Grok stopped without returning a diagnostic (exit code 2).', ...UNPROVEN }],
    [
      'ends well after a failure',
      say({ type: 'error', error: 'quota' }, { type: 'end' }),
      {
        ...{ message: 'quota', hadAction: false, safeToReplay: true },
      },
    ],
    [
      'answers more than anybody reads',
      `yes '${JSON.stringify({ type: 'text', data: 'x'.repeat(1_000) })}'`,
      {
        ...{ message: 'Grok output exceeded the safe limit', ...UNPROVEN },
      },
    ],
  ])('when it %s', async (_, script, expected) => {
    const { play, expectNothingLeft } = openGrok(script);
    await expect(play()).rejects.toMatchObject(expected);
    await expectNothingLeft();
  });

  // The child ends badly both times, by a signal or by being stopped for its silence. The turn
  // still resolves, since its stream was complete up to `end`.
  it.each(['kill -9 $$', 'exec sleep 600'])('is none when its last word is out before "%s"', async (ending) => {
    // The shell prints them in one piece.
    const lines = [EDIT, { type: 'text', data: 'Hi' }, { type: 'end' }].map((event) => JSON.stringify(event));
    const { play, clock, onActivity, expectNothingLeft } = openGrok(`echo '${lines.join('\n')}'\n${ending}`);
    const playing = play();
    // Output arms the silence timer anew. If the clock moved before the script had printed, that
    // time would be spent, and the sleeping child would not be stopped.
    await vi.waitUntil(() => onActivity.mock.calls.length > 0, { timeout: 20_000 });
    await clock.advance(waits.grokTurnSilence);
    expect(await playing).toMatchObject({ text: 'Hi', actions: ['edit'], hadAction: true });
    await expectNothingLeft();
  });

  it('cannot start with endless instructions', async () => {
    const { play, expectNothingLeft } = openGrok(HELLO);
    // The system refuses an argument of 4 MiB, so no program ran. This is a failure that is
    // certain to have done nothing, and the prompt and the link must go all the same.
    await expect(play({ rules: 'x'.repeat(4 * MiB) })).rejects.toMatchObject({
      ...{ code: 'E2BIG', hadAction: false, safeToReplay: true },
    });
    await expectNothingLeft();
  });

  it('is ended after a long silence, also when it does not listen', async () => {
    // An empty trap makes the shell ignore SIGTERM, and the `sleep` it starts inherits that. Only
    // the forced kill after `waits.grokKill` ends them.
    const { play, clock, onActivity, expectNothingLeft } = openGrok(
      `trap '' TERM\n${say(EDIT)}while :; do sleep 1; done`,
    );
    const cut = { actions: [asUnfinished('edit')], ...UNPROVEN };
    // The expectation is attached before the clock moves. Otherwise the turn could reject while
    // nobody listens, which counts as an unhandled rejection.
    const failing = expect(play()).rejects.toMatchObject({ message: 'Grok timed out', ...cut });
    await vi.waitUntil(() => onActivity.mock.calls.length > 0, { timeout: 20_000 });
    // Both waits in one step: the second timer is armed only when the first has run out and
    // SIGTERM was sent.
    await clock.advance(waits.grokTurnSilence + waits.grokKill);
    await failing;
    await expectNothingLeft();
  });
});
