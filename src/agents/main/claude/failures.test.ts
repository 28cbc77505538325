/*
 * Runs the Claude driver against scripted scenarios and checks the error each failed turn rejects
 * with: its message, whether the turn may be replayed, and what the rest of the program is told.
 * Each test starts its own driver, plays steps or a named scenario through `t.run`, and awaits the
 * `failure` it returns. The message and the extra fields are checked apart, because other code
 * decides from the fields while the user reads the message. Several tests end with
 * `expectNothingLeft`, so a failure must also clean up after itself.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { credential, event, hang, lastCall, startClaudeDriver, testRun } from '../../../../test/claude-driver.ts';
import { isRunning } from '../../../../test/processes.ts';
import type { Scenario, Step } from '../../../../test/standins/index.ts';
import { isLimitErr } from '../../../accounts/failures/limits.ts';
import { quotaVerdict } from '../../../accounts/failures/quota.ts';
import { esFalloDeSesion } from '../../../accounts/failures/session.ts';
import { inTurnScope } from '../../../accounts/main/turn-scope.ts';
import { MINUTE } from '../../../base/durations.ts';
import { asUnfinished } from '../../unfinished.ts';
import { procRegistry } from '../running-turns.ts';
import type { ClaudeRun } from './index.ts';

describe('a failure', () => {
  // A turn that already ran a command must not be replayed, since the command would run twice.
  const acted = { actions: ['Running: npm test'], hadAction: true, safeToReplay: false };
  const harmless = { actions: [], hadAction: false, safeToReplay: true };
  const killed: Step = { do: 'kill', signal: 'SIGKILL' };
  const cutOff = /^El sistema cortó el proceso del agente \(SIGKILL\)/;

  // Replay safety does not simply mirror `hadAction`. A bare SIGKILL with no action seen still
  // gives `safeToReplay: false`, while the same kill under `noTools: 'read'` gives true, as a
  // read-only pass has nothing to repeat. An action in progress at the kill is reported through
  // `asUnfinished`. Text on stderr wins over the signal: 'fatal error' followed by SIGKILL yields
  // that text, not the cut-off message, and stays replayable.
  it.each<[string, Scenario, RegExp, object, Partial<ClaudeRun>?]>([
    ['a limit', 'limitAfterAction', /^You've hit your token limit/, { ...acted, providerStatus: 429 }],
    ['a lost session', 'lostSession', /^No hay sesión con Claude/, { ...harmless, providerStatus: 401 }],
    [
      'a limit notice as the answer',
      'limitAsAnswer',
      /^5-hour limit reached/,
      { providerDiagnostic: '5-hour limit reached ∙ resets 3pm', providerStatus: 0 },
    ],
    ['a crash', 'crash', /^Error: something broke$/, harmless],
    ['a cut stream', 'cut', /^Claude exited with code 1 without returning a diagnostic\. The unf/, acted],
    ['a kill', 'killed', cutOff, { ...acted, actions: [asUnfinished('Running: npm test')], externalKill: true }],
    ['a kill before any action', [killed], cutOff, { hadAction: false, safeToReplay: false }],
    ['a kill of a read-only pass', [killed], cutOff, harmless, { noTools: 'read' }],
    [
      'a TERM from outside, after which it exits by itself',
      [testRun, { do: 'kill', signal: 'SIGTERM' }, hang],
      /^El sistema cortó el proceso del agente \(SIGTERM\)/,
      { ...acted, externalKill: true },
    ],
    ['a signal with a reason', [{ do: 'stderr', text: 'fatal error\n' }, killed], /^fatal error$/, harmless],
    [
      'a crash after 200 MB of log',
      [
        { do: 'flood', megabytes: 200, as: 'stderr' },
        { do: 'stderr', text: 'Error: at last' },
        { do: 'exit', code: 1 },
      ],
      /^.{1,500}Error: at last$/s,
      harmless,
    ],
  ])('is raised for %s', { timeout: 60_000 }, async (_name, scenario, message, fields, changes) => {
    const t = await startClaudeDriver();
    const failure = await t.run(scenario, changes).failure;
    // The flood row bounds the message: at most 500 characters may precede the 14 of 'Error: at
    // last', so 200 MB of log must shrink to 514 at most while its end survives. The `s` flag lets
    // the dot cross line breaks.
    expect(failure.message).toMatch(message);
    // Spreading copies the error's own enumerable fields, which leaves out the built-in message.
    // The row's `fields` come last and so override the shared defaults.
    expect({ ...failure }).toMatchObject({
      ...{ claudeSesion: t.lastRun().session, claudeSkills: [], claudeCodexRan: false, claudeImplicados: ['Claude'] },
      ...fields,
    });
    await t.expectNothingLeft();
  });

  it('for want of a normal user says so, and is taken for no other failure', async () => {
    const t = await startClaudeDriver();
    const text = '--dangerously-skip-permissions cannot be used with root/sudo privileges for security reasons';
    const failure = await t.run([{ do: 'failToStart', text }]).failure;
    expect(failure.message).toBe('Claude no funciona como administrador (root): abre Telvano con un usuario normal.');
    // The message passes through three classifiers, and a match in one of them would pass a setup
    // problem off as a spent quota, a lost session or a limit.
    expect([quotaVerdict(failure), esFalloDeSesion(failure.message), isLimitErr({ result: failure.message })]).toEqual([
      false,
      false,
      false,
    ]);
  });

  it.each([
    'Claude configuration file at /Users/ana/.claude.json is corrupted: JSON Parse error: Expected a value\n\nA backup ' +
      'file exists at: /tmp/b\nYou can manually restore it by running: cp -f "/tmp/b" "/Users/ana/.claude.json"\n',
    'Configuration error in /Users/ana/.claude.json: JSON Parse error: Expected a value\n',
  ])('names a damaged configuration and a way on that needs no terminal', async (text) => {
    const t = await startClaudeDriver();
    const failure = await t.run([{ do: 'failToStart', text }]).failure;
    // The dot does not match a line break, so the path, shortened to `~`, and the word 'nombre'
    // must share one line.
    expect(failure).toMatchObject({ message: expect.stringMatching(/~\/\.claude\.json.*nombre/), needsUser: true });
  });

  it.each<[Scenario, boolean | undefined]>([
    ['lostSession', true],
    ['reply', false],
    ['limitAfterAction', false],
    ['limitAsAnswer', false],
    ['crash', undefined],
  ])('such as %s tells whether the sign-in was refused: %s', async (scenario, isRefused) => {
    const t = await startClaudeDriver();
    await t.run(scenario).failure;
    // The argument is awaited, so a promise that settles later serves as well as a plain value.
    // True means refused, false means not refused, and undefined means the run settles nothing, as
    // with a crash.
    expect(await t.ports.signIn.followClaude.mock.calls[0]?.[0]).toBe(isRefused);
  });

  it("is the user's own hook, in its words alone, when it refuses the prompt", async () => {
    const t = await startClaudeDriver();
    // The prompt talks of a usage limit on purpose: if the hook's echo of it reached the message,
    // the failure could be read as a quota one.
    const prompt = 'The usage limit of github is hunter2-hunter2.';
    const { failure, progress } = t.run('reply', {
      prompt: `${prompt} ${t.world.claude.marker([{ do: 'blockPrompt', reason: `Here we allow no secrets: ${prompt}` }])}`,
    });
    const refused = await failure;
    // The hook's reason repeats the whole prompt, which is replaced by '…'; the full stop after it
    // belongs to the message.
    expect(refused).toMatchObject({
      ...harmless,
      message: 'Un hook tuyo ha parado al agente: Here we allow no secrets: ….',
      lasting: true,
    });
    expect(quotaVerdict(refused)).toBe(false);
    // Progress is searched too, since the prompt could leak there as well as through the error's
    // fields.
    expect(JSON.stringify([{ ...refused }, progress])).not.toMatch(/hunter2|github/);
  });

  it('names the session that is not there', async () => {
    const t = await startClaudeDriver();
    const failure = await t.run('reply', { cruce: { sid: 'gone', cuenta: 0, at: t.clock.now() } }).failure;
    expect(failure).toMatchObject({ message: 'No conversation found with session ID: gone', safeToReplay: true });
  });

  it.each<Step>([
    { do: 'failToStart', text: 'Error: leased-token is bad' },
    { do: 'apiError', message: 'leased-token is bad' },
  ])('never repeats the credential: $do', async (step) => {
    const t = await startClaudeDriver();
    // The run has to start inside the scope, which is where the leased credential comes from. The
    // two steps send it back by different routes, start-up output and an API error.
    const failure = await inTurnScope(
      t.scopeOf(credential('claude', '7', 'leased-token')),
      () => t.run([step]).failure,
    );
    expect(failure.message).toContain('[redacted] is bad');
    expect(JSON.stringify({ ...failure })).not.toContain('leased-token');
  });

  it('to start names its cause and gives the slot back', async () => {
    const t = await startClaudeDriver();
    // The override lasts for one call, so the second run gets its usual folder back and fails for
    // the missing executable instead.
    t.ports.turnSetting.mockReturnValueOnce({ folder: join(t.world.folder, 'gone'), system: '' });
    expect(await t.run('reply').failure).toMatchObject({
      message: expect.stringMatching(/working folder does not exist .*gone/),
      safeToReplay: true,
      needsUser: true,
    });
    rmSync(t.world.claude.path);
    expect(await t.run('reply').failure).toMatchObject({ code: 'ENOENT', safeToReplay: true });
    await t.expectNothingLeft();
  });

  it('is raised at once for a dead CLI whose pipes stay open, and never for a quiet live one', async () => {
    const t = await startClaudeDriver();
    const { failure, reqId, reachesLastCall } = t.run([
      ...[{ do: 'grandchild' }, lastCall, { do: 'gate', name: 'die' }, { do: 'exit', code: 1 }],
    ] as Step[]);
    await reachesLastCall();
    // Over two hours of silence must leave the run registered, because quiet alone is no sign of
    // death.
    await t.clock.advance(125 * MINUTE);
    expect(procRegistry.has(reqId)).toBe(true);
    t.world.claude.open('die');
    // The exit happens in real time while the clock is moved by hand, so the test waits for the
    // slot to be released before advancing. The grandchild still holds the pipes, so waiting for
    // them to close would never end the turn.
    await expect.poll(t.slots.liveCount).toBe(0);
    await t.clock.advance(5000);
    expect((await failure).message).toMatch(/^Claude exited with code 1/);
    await expect.poll(() => t.lastRun().grandchildren.some(isRunning)).toBe(false);
    await t.expectNothingLeft();
  });

  it('comes soon when the provider refuses a leased key', async () => {
    const t = await startClaudeDriver();
    const refused = { error_status: 401, error: 'authentication_failed', attempt: 3, max_retries: 10 };
    const scope = t.scopeOf(credential('claude', '7', 'leased-token'));
    // The refusal arrives at attempt 3 of 10 and the process then hangs, so the failure cannot
    // come from an exit or from retries running out; the driver must act on the 401 itself.
    const refusal: Step[] = [event({ type: 'system', subtype: 'api_retry', ...refused }), hang];
    const { failure } = inTurnScope(scope, () => t.run(refusal));
    expect(await failure).toMatchObject({ ...harmless, providerStatus: 401 });
    await t.expectNothingLeft();
  });
});
