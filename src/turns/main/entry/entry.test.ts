/*
 * Drives the entry of a chat turn through its channels, as a page would, with the body of the turn
 * replaced by a mock. A request goes in by `chat:send`, is checked, registered and announced, runs
 * its body, and is answered and cleared away. `open` builds the entry with its ports, and its
 * `hold` keeps a turn running so that stops, quits, reloads and second requests can arrive
 * meanwhile. The running turns live in module state such as `activeReqs`, which tests share, so a
 * held turn has to be ended before its test is over.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { historyOf } from '../../../../test/turns.ts';
import { createTurnScopes } from '../../../accounts/main/service/turns.ts';
import { sesionSuscripcion } from '../../../accounts/main/turn-scope.ts';
import { createContinuation } from '../../../agents/main/continuation/index.ts';
import { createLatency } from '../../../agents/main/latency.ts';
import { activeReqs, esPrioritario, registerRun, turnoCancelado } from '../../../agents/main/running-turns.ts';
import type { HistoryChanges } from '../../../conversations/records.ts';
import type { TurnAnswer } from '../../records.ts';
import { crearRelojDeTurnos } from '../../worked-time.ts';
import { type Road, type TurnOutcome, turnFailure } from '../turn.ts';
import { createEntry, type EntryPorts } from './index.ts';

const DONE: TurnOutcome = { text: 'Hecho', tokens: 5 };
const RESUMED = { sid: 's', acciones: ['Edit a.ts'], skills: [], codexRan: false };

function fail(): never {
  throw new Error('broken');
}

/**
 * Entries in `changes` replace the default ports for the entry, but the returned object still
 * carries the defaults. A test that replaces a port must keep its own reference to observe it.
 */
function open(changes: Partial<EntryPorts> = {}) {
  const context = testContext();
  const ports = {
    cuerpoDelTurno: vi.fn<Road>(async () => DONE),
    reloj: crearRelojDeTurnos({ ahora: context.clock.now }),
    setting: { project: { projectDir: '/projects/tienda' } },
    wsPurgadaContiene: () => false,
    isDead: () => false,
    mac: {
      macRecuerda: vi.fn(),
      isOwnersStop: (reason: string) => reason === 'lo detuviste tú',
      macDuenos: vi.fn((): unknown[] => []),
      macCancela: vi.fn(),
    },
    // Only `known` has a stored history. Any other starting point gives undefined, which stands
    // for a history that cannot be rebuilt.
    messagesSince: (_: string, { since }: HistoryChanges) => (since === 'known' ? historyOf('uno', 'dos') : undefined),
    forgetGrokProvider: vi.fn(),
    signIn: { isLoggedIn: () => true, hasSession: async () => true, refreshAuthInfo: async () => {} },
    settings: { activeKey: () => '' },
    leases: createTurnScopes(context),
    latency: createLatency(context),
    slots: { releaseEarlyEntry: vi.fn() },
    continuation: createContinuation(context, { casaCompat: () => null, isDead: () => false }),
  };
  const { register, turnFolders } = createEntry(context, { ...ports, ...changes });
  // Records each request as it stands when it reaches the wrapped handler, so a test can tell what
  // later handlers get to see.
  const guard = vi.fn();
  context.registry.wrap('chat:send', (send) => (request) => {
    guard(request);
    return send(request);
  });
  register();
  const ask = (request: unknown) => context.invoke('chat:send', request) as Promise<TurnAnswer>;

  /** A request whose body runs until it is told how to end. */
  async function hold(request: object) {
    let finish = (_outcome: TurnOutcome) => {};
    // Only the next call of the body is held; later requests fall back to the default and finish
    // with `DONE`. The promise executor runs at once, so `finish` is the real resolver before
    // anyone can call it.
    ports.cuerpoDelTurno.mockReturnValueOnce(
      new Promise((resolve) => {
        finish = resolve;
      }),
    );
    const answer = ask(request);
    // Gives the entry its chance to reach the body, so the turn is live when `hold` returns.
    await context.clock.advance(0);
    // A function is returned rather than the answer itself, because an async function that
    // returned the pending promise would wait for it and the caller could not end the turn.
    return (outcome = DONE) => {
      finish(outcome);
      return answer;
    };
  }
  return { ...context, ...ports, turnFolders, guard, ask, hold };
}

test('a turn is announced at once, runs in its own scope, is answered, and leaves nothing behind', async () => {
  const { ask, cuerpoDelTurno, reloj, clock, window, profile, latency, slots, mac, forgetGrokProvider } = open();
  const folder = join(profile, 'subscriptions-runtime/turnos/whole');
  cuerpoDelTurno.mockImplementation(async ({ reqId, onProgress }) => {
    // Read inside the body, so it shows the scope of this turn.
    expect(sesionSuscripcion()).toMatchObject({ provider: 'grok', dir: folder });
    put(folder, { 'grok/auth.json': 'secret' });
    reloj.arranca(reqId);
    await clock.advance(30);
    // The body reports under an inner id, yet the page must get the id it asked with. Spreading
    // the object lets the extra field past the type check.
    onProgress({ tokens: 2, ...{ reqId: 'whole_g' } });
    return DONE;
  });
  // The request was sent 4 ms before it came in. With the 30 ms of work below, the total is 34.
  const t0 = clock.now() - 4;
  const answer = ask({ reqId: 'whole', convId: 'c', model: 'grok:4', messages: historyOf('Hola'), t0 });
  // Checked before the answer is awaited: the turn is already registered and its first progress
  // sent when the call returns.
  expect([activeReqs.has('whole'), window.send.mock.calls.length]).toEqual([true, 1]);

  expect(await answer).toMatchObject({ ok: true, text: 'Hecho', trabajadoMs: 30, folder: 'tienda' });
  expect(window.send.mock.calls).toEqual([
    ['chat:progress', { reqId: 'whole', label: 'Thinking…', tokens: 0 }],
    ['chat:progress', { reqId: 'whole', tokens: 2 }],
  ]);
  expect(latency.resumen('whole')).toMatchObject({
    datos: { t0, modelo: 'grok:4', mensajes: 1, tokens: 5 },
    tramos: { 'T0_enter→T1_backend': 4, 'T1_backend→T2_ctx_ini': 0 },
    total_ms: 34,
  });
  // The scope folder goes together with the credential file that the body put in it, and the
  // registration, the priority and the clock are cleared too.
  expect([existsSync(folder), activeReqs.size, esPrioritario('whole'), reloj.trabajo('whole')]).toEqual([
    false,
    0,
    false,
    0,
  ]);
  expect(mac.macRecuerda).toHaveBeenCalledWith('whole', 'c');
  expect(slots.releaseEarlyEntry).toHaveBeenCalledWith('whole');
  expect(forgetGrokProvider).toHaveBeenCalledWith(join(folder, 'grok'));
});

// Fields of the wrong type are dropped rather than refused, and entries that are not messages are
// filtered out, so the body gets only its defaults.
test.each([
  [null],
  ['text'],
  [{ messages: null, reqId: 7, cwd: {}, model: ['x'], ctx: 1, ctxTail: true, convId: 3, mode: 'boss', t0: '1' }],
  [{ messages: [null, 4, 'Hola'] }],
])('the payload %j makes an empty turn', async (payload) => {
  const { ask, cuerpoDelTurno } = open();
  expect(await ask(payload)).toMatchObject({ ok: true });
  expect(cuerpoDelTurno.mock.calls).toEqual([
    [{ messages: [], readOnly: false, modelPinned: false, isShared: false, onProgress: expect.any(Function) }],
  ]);
});

// `soft` is a value of its own and must survive; another truthy value such as `yes` becomes plain
// true. `effort` does not reach the body.
test.each([
  [true, true],
  ['soft', 'soft'],
  ['yes', true],
])('a request reaches its turn whole but for the effort, with readOnly %j as %j', async (sent, readOnly) => {
  const { ask, cuerpoDelTurno } = open();
  const texts = { reqId: 'full', cwd: '/ws', mode: 'manager', ctx: 'a', model: 'gpt-5.5', convId: 'c', ctxTail: 'z' };
  const fields = { ...texts, messages: historyOf('Hola'), modelPinned: true };
  await ask({ ...fields, readOnly: sent, effort: 'max' });
  const turn = { ...fields, readOnly, isShared: false, onProgress: expect.any(Function) };
  expect(cuerpoDelTurno.mock.calls).toEqual([[turn]]);
});

// A flag that is present but not a proper boolean, such as 0, counts as shared. Without a flag,
// one message marked `_shared` is enough.
test.each<[request: object, isShared: boolean]>([
  [{ convId: 'c', isShared: false }, false],
  [{ convId: 'c', isShared: true }, true],
  [{ convId: 'c', isShared: 0 }, true],
  [{ convId: 'c' }, false],
  [{ convId: 'c', messages: [{ role: 'user', content: 'Hola', _shared: true }] }, true],
])('others may read what a turn with %j says: %s', async (request, isShared) => {
  const { ask, cuerpoDelTurno } = open();
  await ask(request);
  expect(cuerpoDelTurno).toHaveBeenCalledWith(expect.objectContaining({ isShared }));
});

test('a request that tells only what has changed gets all its messages before anything looks at it, or is refused', async () => {
  const { ask, guard, cuerpoDelTurno, window } = open();
  const request = { reqId: 'told', convId: 'c' };
  const unknown = { ...request, changes: { since: 'lost', parts: [] } };
  expect(await ask(unknown)).toEqual({ ok: false, error: 'unknown_history' });
  // The refusal comes before the wrapper and before any progress, so neither has seen a request
  // without messages.
  expect([guard, window.send].map(({ mock }) => mock.calls)).toEqual([[], []]);
  await ask({ ...request, changes: { since: 'known', parts: [[0, 2]] } });
  expect(guard.mock.calls).toEqual([[{ ...request, messages: historyOf('uno', 'dos') }]]);
  expect(cuerpoDelTurno.mock.lastCall?.[0].messages).toEqual(historyOf('uno', 'dos'));
});

/**
 * A session is still reported here, so it is the negative `isLoggedIn` that refuses the turn.
 */
const signedOut = {
  signIn: { isLoggedIn: () => false, hasSession: async () => true, refreshAuthInfo: async () => {} },
};

// In the second case the purge check itself throws, and the turn is refused as if the workspace
// were gone. A refusal happens before registration, so there is no slot to release and nothing to
// announce.
test.each<[string, Partial<EntryPorts>, string]>([
  ['gemini:pro', { wsPurgadaContiene: () => true }, 'Ese espacio de trabajo se eliminó'],
  ['gpt-5.5', { wsPurgadaContiene: fail }, 'Ese espacio de trabajo se eliminó'],
  ['opencode:x', signedOut, 'Ese modelo ya no existe'],
  ['gpt-5.5', signedOut, 'Not logged in.'],
])('a refused turn of %s leaves no trace (%#)', async (model, changes, error) => {
  const { ask, window, cuerpoDelTurno, slots } = open(changes);
  expect(await ask({ reqId: 'refused', cwd: '/ws', model })).toStrictEqual({
    ok: false,
    error: expect.stringContaining(error),
    needsUser: true,
  });
  expect([activeReqs.size, esPrioritario('refused')]).toEqual([0, false]);
  for (const untouched of [window.send, cuerpoDelTurno, slots.releaseEarlyEntry]) {
    expect(untouched).not.toHaveBeenCalled();
  }
});

test('the accounts service stands in for a sign-in, and broken bookkeeping stops no turn', async () => {
  const { ask, window, mac, slots, forgetGrokProvider, continuation } = open({
    ...signedOut,
    settings: { activeKey: () => 'key' },
    latency: { marca: fail },
  });
  // The spy is set on the same continuation object that the entry was given, so the entry meets
  // the failing method.
  const replay = vi.spyOn(continuation, 'reanudaTrasReinicio');
  for (const step of [window.send, mac.macRecuerda, slots.releaseEarlyEntry, forgetGrokProvider, replay]) {
    step.mockImplementation(fail);
  }
  expect(await ask({ reqId: 'sturdy', convId: 'c' })).toMatchObject({ ok: true });
});

const card = { role: 'user', content: 'x', kbCard: 'k1' };

// Loop conversations have nobody waiting. Otherwise the last user message that is not a system one
// decides: in the third case that is the card, in the fourth a plain message after it.
test.each([
  [{ convId: 'loop:1a' }, false],
  [{ convId: '__zuv_loops__' }, false],
  [{ messages: [card, { role: 'assistant' }, { role: 'user', _system: true }] }, false],
  [{ messages: [card, { role: 'user' }] }, true],
  [{ convId: '__zuv_manager__' }, true],
])('does a person wait for %j? %s', async (request, priority) => {
  const end = await open().hold({ reqId: 'waited', ...request });
  // Asked with a suffixed id, which must count as the same turn.
  expect(esPrioritario('waited_g')).toBe(priority);
  await end();
});

// The second request has either the very same id or that of a further pass. Cleaning up by id
// alone would let the first one's end remove the registration, resume entry and clock that the
// second still uses.
test.each(['twin', 'twin_rev2'])('the end of one request takes nothing from the live %s', async (reqId) => {
  const { hold, reloj, clock, continuation, slots } = open();
  const [endFirst, endSecond] = [await hold({ reqId: 'twin' }), await hold({ reqId })];
  reloj.arranca(reqId);
  continuation.setResumeEntry(reqId, RESUMED);
  await clock.advance(9);
  await endFirst();
  expect([[...activeReqs.keys()], esPrioritario(reqId)]).toEqual([[reqId], true]);
  // The early slot is also kept until the last of the two has ended.
  expect([continuation.resumeEntry(reqId), slots.releaseEarlyEntry.mock.calls]).toEqual([RESUMED, []]);
  expect(await endSecond()).toMatchObject({ trabajadoMs: 9 });
  expect([activeReqs.size, continuation.resumeEntry(reqId), reloj.trabajo(reqId)]).toEqual([0, undefined, 0]);
});

// The failure claims that it is safe to replay, but the actions from before the cut were already
// carried out, so the verdict turns false and they are listed. A bare string thrown by the body is
// handled the same way.
test.each([turnFailure('boom', { safeToReplay: true }), 'boom'])(
  'a resumed turn that fails with %s has acted before its cut',
  async (thrown) => {
    const { ask, cuerpoDelTurno, continuation, profile } = open();
    vi.spyOn(continuation, 'reanudaTrasReinicio').mockImplementation(async (reqId = '') => {
      continuation.setResumeEntry(reqId, RESUMED);
      return true;
    });
    cuerpoDelTurno.mockRejectedValue(thrown);
    expect(await ask({ reqId: 'resumed' })).toMatchObject({
      error: 'boom',
      safeToReplay: false,
      actions: ['Edit a.ts'],
    });
    expect(readFileSync(join(profile, 'sesion-diag.log'), 'utf8')).toContain('"casa":"claude","reanudaReinicio":true');
  },
);

// An ordinary end, even an aborted one, removes the stored thread. After `before-quit` it stays in
// the file, where the next start can find it.
test.each([false, true])('the thread of a Codex turn outlives it only at a quit (%s)', async (quits) => {
  const { hold, continuation, shell, profile } = open();
  const end = await hold({ reqId: 'cut' });
  continuation.noteCodexTurn('cut', 'fp');
  continuation.apuntaHiloTurno('cut', crypto.randomUUID(), 3, { ph: 'h', pl: 1 });
  if (quits) await shell.emit('before-quit');
  await end({ ...DONE, aborted: true });
  expect(readFileSync(join(profile, 'sesiones-turno.json'), 'utf8').includes('cx:cut')).toBe(quits);
});

// No run is registered here, so there is nothing to kill and the cancellation mark alone has to
// stop the turn.
test('a quit stops the turn that is between two runs, and one that comes in later starts nothing', async () => {
  const { hold, ask, shell, cuerpoDelTurno, continuation } = open();
  const end = await hold({ reqId: 'between' });
  await shell.emit('before-quit');
  expect(turnoCancelado('between_g')).toBe(true);
  const answers = [await end({ ...DONE, aborted: true }), await ask({ reqId: 'late' }), await ask({})];
  for (const answer of answers) expect(answer).toMatchObject({ ok: true, aborted: true, abortReason: null });
  // A request with a resume entry had acted before its cut, so its aborted answer must still
  // forbid a replay although its body did not run.
  continuation.setResumeEntry('again', RESUMED);
  expect(await ask({ reqId: 'again' })).toMatchObject({ aborted: true, safeToReplay: false });
  // The single call is that of the held turn; none of the late requests reached the body.
  expect([cuerpoDelTurno.mock.calls.length, activeReqs.size]).toEqual([1, 0]);
});

test("a chat's new turn waits for the end of one that no page listens to, and knows what that did", async () => {
  const { hold, ask, invoke, send, cuerpoDelTurno } = open();
  const end = await hold({ reqId: 'unheard', convId: 'c' });
  // Once a page has asked what was left, the running turn counts as one that nobody listens to,
  // and a new turn in its chat may stop it.
  expect(await invoke('chat:left')).toMatchObject([{ reqId: 'unheard', convId: 'c', state: 'running' }]);
  // Not awaited here: it waits for `unheard`, which only ends further down, so awaiting it now
  // would never finish.
  const next = ask({ reqId: 'next', convId: 'c', ctx: 'Contexto' });
  await expect.poll(() => turnoCancelado('unheard')).toBe(true);
  expect(cuerpoDelTurno).toHaveBeenCalledOnce();
  await end({ ...DONE, aborted: true, actions: ['Editing a.ts'] });
  await next;
  // The actions of the stopped turn are appended to the new one's context, which keeps the model
  // from repeating them.
  expect(cuerpoDelTurno.mock.lastCall?.[0].ctx).toMatch(/^Contexto\n\n\[Acciones ya ejecutadas.*Editing a\.ts/);

  expect(await invoke('chat:answer', 'next')).toMatchObject({ text: 'Hecho' });
  // The answer stays available until the page confirms that it has stored it.
  send('chat:stored', 'next');
  expect([await invoke('chat:left'), await invoke('chat:answer', 'next')]).toEqual([[], null]);
});

// The conversation decides, not the request id: `loopb` sits in an ordinary chat and goes on,
// while `loopa_rev0` belongs to a loop. The run `loopgatea` is ended along with that loop, and the
// stored session of the pass is dropped.
test('a new page ends the passes that earlier ones have left, gates and all, and keeps the chats', async () => {
  const { hold, invoke, continuation, profile } = open();
  const ends = [
    await hold({ reqId: 'loopa_rev0', convId: 'loop:lp1_rev0' }),
    await hold({ reqId: 'loopb', convId: 'c' }),
  ];
  const kill = vi.fn();
  registerRun('loopgatea', { kill });
  continuation.apuntaSesionTurno('loopa_rev0', crypto.randomUUID());
  expect(await invoke('chat:left')).toMatchObject([{ reqId: 'loopb', state: 'running' }]);
  expect(['loopa_rev0', 'loopgatea', 'loopb'].map(turnoCancelado)).toEqual([true, true, false]);
  expect(kill).toHaveBeenCalledOnce();
  for (const end of ends) await end();
  expect(readFileSync(join(profile, 'sesiones-turno.json'), 'utf8')).toBe('{}');
});

test('a stop marks, asks for the owners, kills the runs of that turn alone, and then tells the Mac', async () => {
  const { hold, send, mac } = open();
  const end = await hold({ reqId: 'stop' });
  const steps: unknown[] = [];
  for (const key of ['stop', 'stop_cola', 'stopper']) registerRun(key, { kill: () => steps.push(key) });
  // `push` returns the new length, so the owners read as `[1]`, and the value pushed shows whether
  // the turn was already marked when they were asked.
  mac.macDuenos.mockImplementation(() => [steps.push(turnoCancelado('stop'))]);
  // It records its arguments and then rejects, which must not disturb the stop.
  mac.macCancela.mockImplementation(async (...order) => steps.push(order) && fail());
  for (const junk of [null, '', 4]) send('chat:abort', junk);
  send('chat:abort', 'stop', 'lo detuviste tú');
  // `stop_cola` is a run of the same turn, while `stopper` merely starts with the same letters and
  // stays alive. The whole order is complete as soon as `send` returns.
  expect(steps).toEqual([true, 'stop', 'stop_cola', [[1], 'stop']]);
  expect(await end({ ...DONE, aborted: true })).toMatchObject({ abortReason: 'lo detuviste tú' });
});

// The stop names `loop1` and must reach its pass `loop1_rev2`. Failing to read the owners gives an
// empty list instead of keeping the call from the Mac.
test('a further pass tells why its turn was stopped, and the Mac hears of it also when no owner can be read', async () => {
  const { hold, send, mac } = open();
  const end = await hold({ reqId: 'loop1_rev2' });
  mac.macDuenos.mockImplementation(fail);
  send('chat:abort', 'loop1', 'lo detuviste tú');
  expect(await end({ ...DONE, aborted: true })).toMatchObject({ abortReason: 'lo detuviste tú' });
  expect(mac.macCancela).toHaveBeenCalledWith([], 'loop1');
});

// A reason that is not text is replaced by the default, and since that is not the owner's own
// stop, the Mac is not told.
test('a stop without a reason gets the default one and leaves the Mac alone', async () => {
  const { hold, send, mac } = open();
  const end = await hold({ reqId: 'plain' });
  send('chat:abort', 'plain', { odd: true });
  expect(await end({ ...DONE, aborted: true })).toMatchObject({ abortReason: 'detenido desde la app' });
  expect(mac.macCancela).not.toHaveBeenCalled();
});

test('a purge finds and stops a live turn, however many have come and gone since', async () => {
  const { hold, ask, turnFolders } = open();
  const end = await hold({ reqId: 'old', cwd: '/ws' });
  for (let made = 1; made <= 2000; made++) await ask({ reqId: `gone${made}`, cwd: '/other' });
  const folders = turnFolders.folders();
  // The record holds 1000 folders and spares the live turn: `old` plus the 999 latest, `gone1002`
  // to `gone2000`.
  expect([folders.size, folders.get('old'), folders.has('gone1001'), folders.has('gone1002')]).toEqual([
    1000,
    '/ws',
    false,
    true,
  ]);
  turnFolders.abort('old', 'se borró');
  // Aborting marks the turn but does not end it; it stays live until its body returns.
  expect([turnoCancelado('old'), turnFolders.isLive('old')]).toEqual([true, true]);
  await end();
  expect(turnFolders.isLive('old')).toBe(false);
});

// The entry waits for the reply of request `new`. The null receipt and the one from `old` are
// acknowledged but change nothing, so the hash kept is that of the third.
test('a receipt is always accepted, and only that of the awaited request counts', async () => {
  const { invoke, continuation, services } = open();
  const { codexThreads } = continuation;
  codexThreads.arm('c', { threadId: 't', fp: 'fp', messages: historyOf('Hola'), text: 'Hecho', reqId: 'new' });
  services.env.ZUV_DEBUG_RESUME = '1';
  const sha = 'a'.repeat(64);
  const receipts = [null, { convId: 'c', sha: 'b'.repeat(64), reqId: 'old' }, { convId: 'c', sha, reqId: 'new' }];
  for (const receipt of receipts) expect(await invoke('chat:reply-stored', receipt)).toEqual({ ok: true });
  expect(codexThreads.get('c')?.replyHash).toBe(sha);
  expect(readFileSync(join(services.folders.temp, 'zuv-resume-debug.log'), 'utf8')).toContain(
    JSON.stringify({ ev: 'reply-stored', convId: 'c', hasEntry: true, awaiting: 'new', reqId: 'new', match: true }),
  );
});
