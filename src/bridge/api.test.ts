/*
 * Drives the page's API over a fake transport that records each message, with a clock that the
 * tests move by hand. The first tests check what a member sends and what it gives back when a
 * blocking call fails. The others turn on the web worker mode, where the calls between
 * `webBeginEffects` and `webSettleEffects` decide whether a gesture has succeeded.
 */
import { describe, expect, test, vi } from 'vitest';
import { manualClock } from '../../test/clock.ts';
import type { PageTransport } from '../shell/index.ts';
import { type Api, createApi } from './api.ts';
import { WEB_WORKER_SWITCH } from './worker.ts';

function bridge({ worker = false } = {}) {
  const clock = manualClock();
  // The API reads the worker switch from `arguments` once, while it is built, so the mode has to
  // be chosen here.
  const line = {
    arguments: worker ? [WEB_WORKER_SWITCH] : [],
    invoke: vi.fn<PageTransport['invoke']>(async () => ({ ok: true })),
    send: vi.fn<PageTransport['send']>(),
    call: vi.fn<PageTransport['call']>(),
    listen: vi.fn<PageTransport['listen']>(),
  };
  const api = createApi(line, clock);
  // Goes round the argument types, so that a row can pass too many arguments, too few or wrong
  // ones.
  const use = (member: keyof Api, ...args: unknown[]) => (api[member] as (...args: unknown[]) => unknown)(...args);
  return { api, use, line, clock };
}

// What a member does not pass on is dropped, such as the click event or the second argument of
// `purgeWorkspace`. Three arguments of `vaultSet` become one object, and a missing flag becomes
// false.
test.each<[keyof Api, unknown[], 'invoke' | 'send' | 'call', string, unknown[]]>([
  ['quit', ['a stray click event'], 'invoke', 'app:quit', []],
  ['purgeWorkspace', ['/w', { vaciar: true }], 'invoke', 'ws:purge', ['/w']],
  ['openPath', ['a.txt', '/base'], 'invoke', 'open:path', ['a.txt', '/base']],
  ['convUpsertSync', [{ id: 'c' }, { line: 'k' }], 'invoke', 'conv:upsert-sync', [{ id: 'c' }, { line: 'k' }]],
  ['vaultSet', ['p', 'n', 'd'], 'invoke', 'vault:set', [{ project: 'p', name: 'n', data: 'd' }]],
  ['subscriptionsSetEnabled', ['yes'], 'invoke', 'subscriptions:set-enabled', [true]],
  ['subscriptionsSetEnabled', [], 'invoke', 'subscriptions:set-enabled', [false]],
  ['abort', ['r', 'why'], 'send', 'chat:abort', ['r', 'why']],
  ['runDecision', ['q7', 'once'], 'send', 'run:decision:q7', ['once']],
  ['zuvStateRestored', ['/old'], 'call', 'zuv:state-restored', [{ from: '/old' }]],
])('%s(%j) makes one message', (member, args, kind, channel, message) => {
  const { use, line } = bridge();
  use(member, ...args);
  expect(line[kind].mock.calls).toEqual([[channel, message]]);
});

test('a turn takes the effort before the start time, and is pinned only when told so', () => {
  const { api, use, line } = bridge();
  // The last argument has index 11 and is any truthy value here: it must arrive as true. The short
  // call below never reaches that index and must still send false.
  use('send', [], 'r', '/w', 'manager', 'ctx', 'm', 'c', 'tail', true, 'high', 17, 'm');
  api.send([], 'r2');
  const [full, short] = line.invoke.mock.calls.map(([, [request]]) => request);
  expect(full).toMatchObject({ cwd: '/w', convId: 'c', readOnly: true, effort: 'high', t0: 17, modelPinned: true });
  expect(short).toEqual({ messages: [], reqId: 'r2', modelPinned: false });
});

test('a failed blocking call gives its fallback, or reaches the caller when it has none', () => {
  const { use, line } = bridge();
  line.call.mockImplementation(() => {
    throw new Error('gone');
  });
  // Each fallback has its own shape: null, false, or an object that carries the failure's message.
  expect([use('uiLoadSync'), use('tgReady'), use('kbSaveSync', {})]).toEqual([
    null,
    false,
    { ok: false, error: 'gone' },
  ]);
  expect(() => use('tgOutSave', [])).toThrow('gone');
});

test('outside the web worker its members send nothing', async () => {
  const { api, line } = bridge();
  // The second beginning must not throw: outside the worker the first one has opened no batch.
  api.webBeginEffects();
  api.webBeginEffects();
  api.webStorageFailed();
  await api.webSettleEffects();
  const answers = [
    api.webMode,
    api.webExecutionBlocked(),
    api.webStorage({ op: 'clear' }),
    await api.webExecutionComplete('r'),
  ];
  expect(answers).toEqual([false, false, { ok: false }, { ok: true }]);
  expect([...line.call.mock.calls, ...line.invoke.mock.calls]).toEqual([]);
});

describe('in the web worker', () => {
  // No answer at all counts as blocked. The state is asked for once, so the second question must
  // get the remembered answer.
  test.each([
    [{ ok: true, blocked: false }, false],
    [{ ok: true, blocked: true }, true],
    [undefined, true],
  ])('the execution state %j is asked once and means blocked: %s', (state, blocked) => {
    const { api, line } = bridge({ worker: true });
    line.call.mockReturnValue(state);
    expect([api.webExecutionBlocked(), api.webExecutionBlocked()]).toEqual([blocked, blocked]);
    expect(line.call).toHaveBeenCalledOnce();
  });

  // A call that never answers. Where it still ends as settled, the call is not among those that a
  // gesture waits for.
  const never = new Promise(() => {});
  const REFUSED = 'El efecto no tiene un resultado confirmado';
  // A write fails by rejecting or by answering `ok` false, apart from the exceptions listed here.
  // A tracked read fails only by rejecting.
  test.each<[string, keyof Api, () => Promise<unknown>, string]>([
    ['a refused write', 'convUpsert', async () => ({ ok: false }), REFUSED],
    ['a rejected read', 'convGet', () => Promise.reject(new Error()), REFUSED],
    ['a silent write', 'convUpsert', () => never, 'El efecto todavía no tiene un resultado confirmado'],
    ['a write that is made again', 'convUpsert', async () => ({ ok: false, error: 'unknown_history' }), 'settled'],
    ['loops that were merged', 'loopsSave', async () => ({ ok: false, unread: ['/w'] }), 'settled'],
    ['loops that cannot be saved', 'loopsSave', async () => ({ ok: false, unread: [] }), REFUSED],
    ['a file that is no copy', 'attachDelete', async () => ({ ok: false, skipped: true }), 'settled'],
    ['a copy that stays', 'attachDelete', async () => ({ ok: false }), REFUSED],
    ['a pass that others share', 'vaultSyncNow', () => never, 'settled'],
    ['a reply on its way to a phone', 'tgSend', () => never, 'settled'],
    ['a refused read', 'wsResolve', async () => ({ ok: false }), 'settled'],
    ['a running turn', 'send', () => never, 'settled'],
  ])('a gesture whose first answer leads to %s', async (_name, member, answer, outcome) => {
    const { api, use, line, clock } = bridge({ worker: true });
    // The first answer goes to `convLoad`, every later one comes from the row. The row's call
    // starts only in the handler of the first, so settling has to notice calls that begin while it
    // waits.
    line.invoke.mockResolvedValueOnce([]).mockImplementation(answer);
    api.webBeginEffects();
    expect(api.webBeginEffects).toThrow('Otro efecto todavía está pendiente');
    api
      .convLoad()
      .then(() => use(member))
      .catch(() => {});
    const settled = api.webSettleEffects().then(
      () => 'settled',
      (failure) => failure.message,
    );
    // Longer than the 25 s limit, so that a silent call ends in its error instead of leaving the
    // test waiting.
    await clock.advance(30_000);
    expect(await settled).toBe(outcome);
  });

  test('all waits of a gesture end 25 s after its beginning, and who saves the chats judges that by himself', async () => {
    const { api, line, clock } = bridge({ worker: true });
    const outcomeOf = (work: Promise<void>) => work.then(() => 'settled', String);
    line.invoke.mockResolvedValueOnce({ ok: false });
    api.webBeginEffects();
    // The `webCheckpoint` mark keeps this call out of the batch, so its `ok` false does not fail
    // the gesture.
    void api.convUpsertSync({ id: 'c' }, { webCheckpoint: true });
    const first = outcomeOf(api.webSettleEffects());
    await clock.advance(20_000);
    expect(await first).toBe('settled');
    line.invoke.mockReturnValue(never);
    void api.convUpsert({ id: 'c' });
    const second = outcomeOf(api.webSettleEffects());
    // The batch is still open and its time runs from the beginning: 20 s have passed, so 5 s are
    // left. A limit counted anew from each settling would not have run out yet.
    await clock.advance(5000);
    expect(await second).toContain('todavía no tiene');
  });
});
