import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../../test/faults.ts';
import { put } from '../../../../test/files.ts';
import { codexSesionesDir } from '../../../accounts/main/cli-homes.ts';
import { DAY } from '../../../base/durations.ts';
import { MiB } from '../../../base/sizes.ts';
import { huellaPeticion } from './fingerprints.ts';
import { conLoHechoT1, createContinuation } from './index.ts';
import { MARCA_REINICIO, NOTA_REINICIO } from './notes.ts';

const SID = '0198a3c2-7f11-4e0a-9b2d-5c6d7e8f9a0b';
const OTHER_SID = SID.replace('0198', '0199');
const REPEATED = `Rules.\n${MARCA_REINICIO} Sigue.]`;

/** A further start in the same context is a restart. */
function start(context = testContext()) {
  const ports = { casaCompat: (model: string) => model.includes('compatible'), isDead: () => false };
  return { ...context, ...createContinuation(context, ports) };
}

const fileOf = ({ profile }: { profile: string }) => join(profile, 'sesiones-turno.json');
const storedIn = (app: { profile: string }) => JSON.parse(fs.readFileSync(fileOf(app), 'utf8'));

describe('the record of running turns', () => {
  test('is written once for each new session or request, privately and without a flush', () => {
    const operations: FileOperation[] = [];
    const app = start(testContext({ services: { fs: watchedFs((operation) => operations.push(operation)) } }));
    const count = (name: string) => operations.filter((operation) => operation.name === name).length;
    for (const sid of [SID, SID, 'no-uuid', OTHER_SID]) app.apuntaSesionTurno('__proto__', sid);
    app.apuntaSesionTurno(undefined, SID);
    app.apuntaHiloTurno('not-running', SID, 7, huellaPeticion('a'));
    app.noteCodexTurn('r', 'fp');
    for (const text of ['a', 'a', 'b']) app.apuntaHiloTurno('r', SID, '7', huellaPeticion(text));

    const at = app.clock.now();
    expect(Object.entries(storedIn(app))).toEqual([
      ['__proto__', { sid: OTHER_SID, at }],
      ['cx:r', { sid: SID, at, cuenta: 7, fp: 'fp', ...huellaPeticion('b') }],
    ]);
    expect([count('rename'), count('fsync')]).toEqual([4, 0]);
    expect(fs.statSync(fileOf(app)).mode & 0o777).toBe(0o600);
  });

  test("loses a turn's Codex record at its end, and a Claude record after a day", async () => {
    const app = start();
    fs.writeFileSync(fileOf(app), '[damaged');
    app.noteCodexTurn('r', 'fp');
    app.apuntaHiloTurno('r', SID, 7, huellaPeticion('a'));
    app.apuntaSesionTurno('r', SID);
    app.setResumeEntry('r', { sid: SID, acciones: [], skills: [], codexRan: false });
    app.forgetRequest('r');
    app.apuntaHiloTurno('r', SID, 7, huellaPeticion('late'));
    expect([Object.keys(storedIn(app)), app.resumeEntry('r')]).toEqual([['r'], undefined]);

    await app.clock.advance(DAY - 1);
    start(app).apuntaSesionTurno('second', SID);
    expect(Object.keys(storedIn(app))).toEqual(['r', 'second']);
    await app.clock.advance(1);
    start(app).apuntaSesionTurno('third', SID);
    expect(Object.keys(storedIn(app))).toEqual(['second', 'third']);
  });

  test('never fails a run on a full disk', () => {
    const full = watchedFs(() => {
      throw systemError('ENOSPC');
    });
    expect(() => start(testContext({ services: { fs: full } })).apuntaSesionTurno('r', SID)).not.toThrow();
  });
});

describe('a cut Claude turn', () => {
  function restarted() {
    const before = start();
    put(before.world.home, { [`.claude/projects/p/${SID}.jsonl`]: '{}' });
    before.apuntaSesionTurno('r', SID);
    before.apuntaSesionTurno('lost', OTHER_SID);
    return start(before);
  }

  test('resumes its session with the restart note', async () => {
    const app = restarted();
    expect(await app.reanudaTrasReinicio('r', REPEATED, 'claude-x')).toBe(true);
    expect(app.resumeEntry('r')).toEqual({ sid: SID, acciones: [], skills: [], codexRan: false, nota: NOTA_REINICIO });
  });

  test.each([
    ['r', 'Rules.', 'claude-x'],
    ['r', REPEATED, 'gpt-5'],
    ['r', REPEATED, 'claude-compatible'],
    ['lost', REPEATED, 'claude-x'],
    ['constructor', REPEATED, 'claude-x'],
  ])('runs in full as %j with the tail %j on %s', async (reqId, tail, model) => {
    const app = restarted();
    expect([await app.reanudaTrasReinicio(reqId, tail, model), app.resumeEntry(reqId)]).toEqual([false, undefined]);
  });

  test('can go on after a rotation only in a session of Claude itself that is on disk', async () => {
    const { reanudaT1Posible } = restarted();
    expect(await reanudaT1Posible({ claudeSesion: SID }, 'claude-x')).toBe(SID);
    expect(await reanudaT1Posible({ claudeSesion: SID }, 'compatible:x')).toBe('');
    expect(await reanudaT1Posible({ claudeSesion: OTHER_SID }, 'claude-x')).toBe('');
    expect(await reanudaT1Posible(null, 'claude-x')).toBe('');
  });

  test('fails as one that has acted', () => {
    const failure = () => Object.assign(new Error('cut'), { actions: ['b', 'c'], safeToReplay: true });
    const entry = { sid: SID, acciones: ['a', 'b'], skills: [], codexRan: false };
    const marked = { message: 'cut', actions: ['a', 'b', 'c'], hadAction: true, safeToReplay: false };
    expect(conLoHechoT1(failure(), entry)).toMatchObject(marked);
    expect(conLoHechoT1(failure(), undefined).safeToReplay).toBe(true);
    expect(conLoHechoT1('thrown text', entry)).toBe('thrown text');
  });
});

describe('a cut Codex turn', () => {
  const line = (type: string, payload: object) => `${JSON.stringify({ type, payload })}\n`;
  const message = (role: string, ...texts: (string | undefined)[]) =>
    line('response_item', { type: 'message', role, content: texts.map((text) => ({ text })) });
  const request = message('user', ' Fix ', undefined, 'it 😀\n');
  const complete = line('event_msg', { type: 'task_complete' });
  const notice = message('user', '<environment_context>x</environment_context>');
  const output = line('response_item', { type: 'function_call_output', output: request + complete });
  const RESUMED = { threadId: SID };
  const NOT_IN_THREAD = { threadId: '', motivo: 'peticion-no-en-el-hilo' };

  function restarted(log: string, { folder = '7/2026/01/01', cuenta = 7 } = {}) {
    const before = start();
    const rollout = `${folder}/rollout-2026-01-01T00-00-00-${SID}.jsonl`;
    put(codexSesionesDir(before.profile), { [rollout]: log, [`7/2025/rollout-${OTHER_SID}.jsonl`]: request });
    before.noteCodexTurn('r', 'fp');
    before.apuntaHiloTurno('r', SID, cuenta, huellaPeticion('Fix it 😀'));
    const app = start(before);
    const resume = () => app.hiloTrasReinicioCodex('r', REPEATED, cuenta, 'fp');
    return { ...app, resume, rollout: join(codexSesionesDir(app.profile), rollout) };
  }

  test.each([
    ['the request alone', request.trim(), RESUMED],
    ['an earlier turn that finished', message('user', 'Earlier') + complete + request, RESUMED],
    ['only notices and work after it', request + notice + message('user', ' ') + message('assistant', 'a'), RESUMED],
    ['its instructions after it', request + message('user', '<user_instructions>x</user_instructions>'), RESUMED],
    ['the note of a quit after it', request + message('user', '<turn_aborted>\nx\n</turn_aborted>'), RESUMED],
    ['output that quotes a log, and a torn last line', request + output + complete.slice(0, -3), RESUMED],
    ['the request finished', request + complete + notice, NOT_IN_THREAD],
    ['a later request', request + message('user', '<user_instructions>x</user_instructions> Go'), NOT_IN_THREAD],
    ['another request of the same length', message('user', 'Fix at 😀'), NOT_IN_THREAD],
    ['nothing', '', NOT_IN_THREAD],
  ])('with a log of %s', async (_name, log, answer) => {
    expect(await restarted(log).resume()).toEqual(answer);
  });

  test('finds its request behind a line of 40 MiB', async () => {
    const { resume, rollout } = restarted(request);
    fs.truncateSync(rollout, 40 * MiB);
    fs.appendFileSync(rollout, `\n${output}`);
    expect(await resume()).toEqual(RESUMED);
  });

  test.each([
    ['7/a/b/c/d', RESUMED],
    ['7/a/b/c/d/e', NOT_IN_THREAD],
    ['8/2026', NOT_IN_THREAD],
  ])('with its log in %s', async (folder, answer) => {
    expect(await restarted(request, { folder }).resume()).toEqual(answer);
  });

  test('says why it runs in full, each turn for itself', async () => {
    const { hiloTrasReinicioCodex } = restarted(request);
    const answers = await Promise.all([
      hiloTrasReinicioCodex('r', 'Rules.', 7, 'fp'),
      hiloTrasReinicioCodex('unknown', REPEATED, 7, 'fp'),
      hiloTrasReinicioCodex('r', REPEATED, 8, 'fp'),
      restarted(request, { folder: '0', cuenta: 0 }).resume(),
      hiloTrasReinicioCodex('r', REPEATED, 7, 'other'),
    ]);
    const reasons = [undefined, 'sin-registro', 'otra-cuenta', 'otra-cuenta', 'otra-huella'];
    expect(answers).toEqual(reasons.map((motivo) => ({ threadId: '', motivo })));
  });

  test('starts on the account that it was running on', () => {
    const { cuentaTrasReinicioCodex } = restarted(request);
    expect(cuentaTrasReinicioCodex('codex', 'r', REPEATED)).toBe(7);
    expect(cuentaTrasReinicioCodex('codex', 'r', undefined)).toBe(0);
    expect(cuentaTrasReinicioCodex('claude', 'r', REPEATED)).toBe(0);
    expect(cuentaTrasReinicioCodex('codex', 'unknown', REPEATED)).toBe(0);
  });
});
