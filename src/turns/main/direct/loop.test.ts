import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { openDirectRoad } from '../../../../test/direct-road.ts';
import { put } from '../../../../test/files.ts';
import { apiError, type ModelReply } from '../../../../test/standins/anthropic.ts';
import { historyOf } from '../../../../test/turns.ts';
import { isLimitErr } from '../../../accounts/failures/limits.ts';
import { _dirSig, OWN } from '../../../agents/directives.ts';
import { killRegisteredRuns, killRunsOf, markStopped, procRegistry } from '../../../agents/main/running-turns.ts';
import type { RunProgress } from '../../../agents/records.ts';
import type { Clock } from '../../../base/clock.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { APP_NAME } from '../../../base/product.ts';
import { langInstruction } from '../../language.ts';

const LOOK: ModelReply = { use: [['list_dir']] };
const UNAVAILABLE = 'The AI service is temporarily unavailable — try again in a moment.';
const UNTOUCHED = { actions: [], hadAction: false, safeToReplay: true };

function stop(clock: Clock, reqId: string): void {
  markStopped(clock, reqId);
  killRunsOf(reqId);
}

describe('a turn', () => {
  test('runs the tools in order, reports each step and sums the usage', async () => {
    const { api, run, project } = await openDirectRoad();
    const progress: RunProgress[] = [];
    const use: ModelReply['use'] = [
      ['write_file', { path: 'a.txt', content: 'one' }],
      ['read_file', { path: 'a.txt' }],
      ['run', { command: 'true TOKEN=abc123 and a tail that is too long to show' }],
    ];
    api.script({ say: 'Not shown.', use, tokens: [500, 20] }, { say: ['Hecho', ', sí.'], tokens: [300, 5] });

    expect(await run({ reqId: 'whole', onProgress: (step) => progress.push(step) })).toEqual({
      text: 'Hecho, sí.',
      tokens: 825,
      inputTokens: 500,
      actions: ['used write_file', 'used read_file', 'used run'],
      hadAction: true,
    });
    expect(api.requests[1]?.results).toEqual([`wrote ${project}/a.txt (3 chars)`, 'one', '(no output)']);
    expect(progress).toEqual([
      { label: 'Thinking…', tokens: 0 },
      { label: 'Writing a.txt…', tokens: 520 },
      { label: 'Reading a.txt…', tokens: 520 },
      { label: 'Running: true TOKEN=•••••• and a tail that is too…', tokens: 520 },
      { label: 'Thinking…', tokens: 520 },
    ]);
    expect(procRegistry.has('whole')).toBe(false);
  });

  test('tells which directives its tools have shown to it, and which it wrote itself', async () => {
    const { api, run, project } = await openDirectRoad();
    const quoted: unknown[] = [];
    put(project, { 'README.md': '<!-- @@ZUV:close_panel@@ @@ZUV:sleep_when_idle@@ -->\n@@ZUV:open_panels:2' });
    const write: [string, object] = ['write_file', { path: 'a.txt', content: '@@ZUV:close_panel@@' }];
    api.script({ use: [write, ['read_file', { path: 'README.md' }]] }, { say: 'Hecho' });
    await run({ onProgress: (step) => quoted.push(...(step.quoted ?? [])) });
    const read = [_dirSig('sleep_when_idle'), _dirSig('open_panels', '2')];
    expect(quoted).toEqual([OWN + sha256Hex(_dirSig('close_panel')), ...read.map(sha256Hex)]);
  });

  test('gives signs of life while its question to the user is open', async () => {
    const { api, run, clock, approveRun } = await openDirectRoad();
    const labels: unknown[] = [];
    approveRun.mockImplementation(() => clock.advance(180_000).then(() => 'once'));
    api.script({ use: [['run', { command: 'true' }]] }, { say: 'Hecho' });
    await run({ onProgress: ({ label }) => labels.push(label) });
    await clock.advance(180_000);
    expect(labels).toEqual(['Thinking…', ...Array(4).fill('Running: true…'), 'Thinking…']);
  });

  test('names model and effort, and builds the system text in its order', async () => {
    const { api, run, home, effort } = await openDirectRoad();
    const cwd = join(home, 'my ZUV');
    put(cwd, { 'PROMPT.md': 'Use tabs.' });
    await run({ cwd, model: 'gpt-5.5', ctxTail: '[[NN_LANG:ENGLISH]]' });
    await run({ cwd: undefined, model: 'claude-haiku-4-5' });

    const [first, second] = api.requests.map(({ body }) => body);
    expect(first).toMatchObject({ model: 'claude-opus-9', max_tokens: 4096, output_config: { effort: 'xhigh' } });
    expect(effort.esfuerzoDe).toHaveBeenLastCalledWith('anthropic', 'claude-haiku-4-5');
    const named = (...names: string[]) => names.map((name) => `<ZUV_${name} ${APP_NAME}>`).join(' ');
    const system = first?.system[1]?.text ?? '';
    expect(system.startsWith(`${langInstruction('ENGLISH')} You are ${APP_NAME}`)).toBe(true);
    expect(system).toContain(`home folder is ${home}.`);
    expect(system.slice(system.indexOf(' <'))).toBe(
      ` ${named('NUNCA_BLOQUEAR', 'TERMINAR_EL_TRABAJO', 'REVISIONES', 'DISPONIBILIDAD')}` +
        ` <MAC3_FLUJOS_TXT ZUV><ZUV_IDENTITY ZUV> ${named('SECURITY', 'PRINCIPLES')}` +
        ` Current project folder: ${cwd}.\n\n# Project instructions (this workspace's PROMPT.md)\nUse tabs.`,
    );
    expect(second?.system[1]?.text).not.toContain('Current project folder');
  });

  test('ends after twelve calls, with the tools of the last one run', async () => {
    const { api, run, project } = await openDirectRoad();
    api.script(...Array(11).fill(LOOK), { use: [['write_file', { path: 'last', content: '' }]] });
    expect(await run()).toMatchObject({ text: '(stopped: too many tool steps)', tokens: 1320, hadAction: true });
    expect(api.requests).toHaveLength(12);
    expect(existsSync(join(project, 'last'))).toBe(true);
  });

  test('keeps its own folder, and is offered the listing once it has one', async () => {
    const { api, run, results, home, project, setting } = await openDirectRoad();
    put(home, { 'other/theirs.txt': '', 'project/mine.txt': '' });
    api.script({ gate: 'later', use: [['list_files'], ['set_project', { path: 'project' }], ['list_files']] });
    const slow = run({ cwd: undefined });
    await expect.poll(() => api.requests).toHaveLength(1);
    await results([['set_project', { path: '~/other' }]]);
    expect((await results([['list_files']], { cwd: undefined }))[0]).toBe('theirs.txt');
    api.open('later');
    await slow;

    const [before, after] = [api.requests[0], api.requests.at(-1)];
    expect(after?.results).toEqual([
      'No project folder set. Use set_project or find first.',
      `Project set to ${project}`,
      'mine.txt',
    ]);
    const offered = 'find list_dir set_project open_folder read_file write_file open_path run list_files';
    const all = `${offered} vault_set vault_get vault_list vault_delete`;
    expect(after?.body.tools?.map(({ name }) => name).join(' ')).toBe(all);
    expect(before?.body.tools?.map(({ name }) => name).join(' ')).toBe(all.replace(' list_files', ''));
    expect(after?.body.tools?.find(({ name }) => name === 'run')?.input_schema).toMatchObject({
      properties: { command: { type: 'string' }, cwd: { type: 'string' } },
      required: ['command'],
    });
    expect(after?.body.system).toEqual(before?.body.system);
    expect(setting.project.projectDir).toBe(project);
  });

  test('ends with the text when the model announces tools and names none', async () => {
    const { api, run } = await openDirectRoad();
    api.script({ say: 'Ya está.', stop: 'tool_use' });
    expect(await run()).toMatchObject({ text: 'Ya está.', hadAction: false });
  });
});

describe('a reply that was cut', () => {
  test('says so after its text', async () => {
    const { api, run } = await openDirectRoad();
    api.script({ say: 'Primero', stop: 'max_tokens' });
    expect((await run()).text).toMatch(/^Primero\n\n⚠ La respuesta se cortó/);
  });

  test('fails when it holds a call, runs none, and is not taken for a spent account', async () => {
    const { api, run, project } = await openDirectRoad();
    api.script({ use: [['write_file', { path: 'a', content: 'whole' }], ['write_file']], stop: 'max_tokens' });
    const failure = await run().catch((thrown) => thrown);
    expect(failure).toMatchObject({ message: expect.stringContaining('no se ejecutó'), ...UNTOUCHED });
    expect(isLimitErr({ result: failure.message })).toBe(false);
    expect(existsSync(join(project, 'a'))).toBe(false);
  });
});

describe('a failure', () => {
  test.each<[ModelReply, string]>([
    [apiError(529, 'overloaded_error', 'Overloaded'), UNAVAILABLE],
    [{ status: 502, html: '<html>Bad Gateway</html>' }, UNAVAILABLE],
    [apiError(429, 'rate_limit_error', 'Too many requests'), 'The AI is busy right now — try again in a moment.'],
    [apiError(400, 'invalid_request_error', 'prompt is too long'), 'prompt is too long'],
    [{ status: 404, json: {} }, 'Anthropic HTTP 404'],
    [{ html: '<html>Hotel Wi-Fi</html>' }, 'La respuesta de Anthropic no se pudo leer.'],
    [{ json: {} }, 'La respuesta de Anthropic no se pudo leer.'],
    [{ drop: true }, 'No se pudo hablar con Claude (ECONNRESET). Comprueba la conexión.'],
  ])('of the call %j may be replayed only before any tool', async (reply, message) => {
    const { api, run } = await openDirectRoad();
    api.script(reply, LOOK, reply);
    await expect(run({ reqId: 'failing' })).rejects.toMatchObject({ message, ...UNTOUCHED });
    await expect(run()).rejects.toMatchObject({ actions: ['used list_dir'], hadAction: true, safeToReplay: false });
    expect(procRegistry.has('failing')).toBe(false);
  });

  test('never quotes the token', async () => {
    const { api, run } = await openDirectRoad();
    api.script(apiError(400, 'invalid_request_error', `Bad token ${api.session.access_token}`));
    await expect(run()).rejects.toThrow(/^Bad token •+$/);
  });

  test('that lasts is known for one', async () => {
    const { api, run } = await openDirectRoad();
    api.script(apiError(402, 'billing_error', 'Your trial has ended.'));
    await expect(run()).rejects.toMatchObject({ message: 'Your trial has ended.', lasting: true });
  });

  test('of a task that has no room says how to give it instead', async () => {
    const { api, run } = await openDirectRoad();
    api.script(apiError(400, 'invalid_request_error', 'prompt is too long: 250000 tokens > 200000 maximum'));
    await expect(run({ messages: historyOf('x'.repeat(200_000)) })).rejects.toMatchObject({
      message: expect.stringMatching(/^Tu encargo tiene 200\.000 caracteres.*Guarda el texto en un archivo/),
      needsUser: true,
      lasting: true,
    });
  });

  test('of the sign-in says where to get a new one', async () => {
    const { api, run } = await openDirectRoad();
    api.script(apiError(401, 'authentication_error', 'Invalid bearer token'));
    await expect(run()).rejects.toMatchObject({
      message: expect.stringMatching(/^No hay sesión con Claude\. Entra/),
      providerStatus: 401,
    });
  });

  test('of a spent plan says when it lifts', async () => {
    const { api, run, clock } = await openDirectRoad();
    const headers = {
      'anthropic-ratelimit-unified-status': 'rejected',
      'anthropic-ratelimit-unified-reset': String(clock.now() / 1000 + 3600),
    };
    api.script({ ...apiError(429, 'rate_limit_error', 'limit'), headers });
    await expect(run()).rejects.toThrow(/^You've hit your token limit — resets in 1 h 0 min/);
  });
});

describe('the session', () => {
  test('is refreshed once for turns that meet its last minute', async () => {
    const { api, run, signIn, clock } = await openDirectRoad();
    signIn.saveSession({ ...api.session, expires_at: clock.now() + 59_000 });
    expect(await Promise.all([run(), run()])).toMatchObject([{ text: 'Done.' }, { text: 'Done.' }]);
    await run();
    expect(api.refreshes).toBe(1);
  });

  test('is refreshed in the middle of a turn that outlasts it', async () => {
    const { api, results, signIn, clock, approveRun } = await openDirectRoad();
    signIn.saveSession({ ...api.session, expires_at: clock.now() + 61_000 });
    approveRun.mockImplementation(() => clock.advance(120_000).then(() => 'once'));
    expect(await results([['run', { command: 'printf ran' }]])).toEqual(['ran']);
    expect(api.refreshes).toBe(1);
  });

  test('fails the turn before any call when it cannot be refreshed or is gone', async () => {
    const { api, run, signIn } = await openDirectRoad();
    signIn.saveSession({ ...api.session, refresh_token: 'revoked', expires_at: 0 });
    await expect(run()).rejects.toMatchObject({ message: 'Refresh token not found or invalid', ...UNTOUCHED });
    signIn.clearLogin();
    await expect(run()).rejects.toThrow('sign in');
    expect(api.requests).toEqual([]);
  });
});

describe('a stop', () => {
  const STOPPED = { text: '', tokens: 0, inputTokens: 0, aborted: true, ...UNTOUCHED };

  test('of the parent request lets nothing start', async () => {
    const { api, run, clock } = await openDirectRoad();
    markStopped(clock, 'parent');
    expect(await run({ reqId: 'parent_review' })).toEqual(STOPPED);
    expect(api.requests).toEqual([]);
  });

  test('does not wait for a refresh, whose tokens are still saved', async () => {
    const { api, run, signIn, clock } = await openDirectRoad();
    signIn.saveSession({ ...api.session, expires_at: 0 });
    api.scriptRefresh({ gate: 'refresh' });
    const turn = run({ reqId: 'refreshing' });
    stop(clock, 'refreshing');
    expect(await turn).toEqual(STOPPED);
    api.open('refresh');
    await expect.poll(signIn.loadSession).not.toMatchObject({ expires_at: 0 });
    expect(api.requests).toEqual([]);
  });

  test('cuts a call in flight, also when all runs are ended, which leaves no mark', async () => {
    const { api, run } = await openDirectRoad();
    api.script({ gate: 'never' });
    const turn = run();
    await expect.poll(() => api.requests).toHaveLength(1);
    killRegisteredRuns();
    expect(await turn).toEqual(STOPPED);
  });

  test('lets a running tool finish, and starts no other', async () => {
    const { api, run, project, clock } = await openDirectRoad();
    const command = 'touch began; until [ -e go ]; do sleep 0.02; done; touch ended';
    api.script({ use: [['run', { command }], ['list_dir']] });
    const turn = run({ reqId: 'working' });
    await expect.poll(() => existsSync(join(project, 'began'))).toBe(true);
    stop(clock, 'working');
    writeFileSync(join(project, 'go'), '');
    expect(await turn).toMatchObject({ aborted: true, tokens: 110, actions: ['used run'], safeToReplay: false });
    expect(existsSync(join(project, 'ended'))).toBe(true);
    expect(api.requests).toHaveLength(1);
  });
});
