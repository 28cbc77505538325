/*
 * Checks the page's channels against stubs of the storage, the ledger and the flush of the chats.
 * The registration is real, so the tests see which calls reach the stubs, in which order, and what
 * the page is told when one of them rejects.
 */
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { registerWorkerChannels, type WorkerStores } from './worker-channels.ts';

function setUp() {
  const context = testContext();
  const flush = vi.fn(async () => {});
  const stores = {
    storage: { read: () => [['kept', 'value']], change: vi.fn<WorkerStores['storage']['change']>(async () => {}) },
    executions: { blocked: () => true, complete: vi.fn(async () => {}) },
    // Rejects whatever comes, so its message proves that a call went through the wrapper.
    webExecutionHandler: () => () => Promise.reject(new Error('through the ledger')),
  } satisfies WorkerStores;
  registerWorkerChannels(context, stores, flush);
  return { context, flush, ...stores };
}

test('a change that the disk refuses is refused, and the server lives on', async () => {
  const { context, storage } = setUp();
  expect(await context.call('zuv:web-storage', { op: 'init', stateJSON: '{}' })).toEqual({
    ok: true,
    stateJSON: '{"kept":"value"}',
  });
  expect(await context.call('zuv:web-storage', { op: 'set', key: 'a', value: 'b' })).toEqual({ ok: true });
  expect(storage.change).toHaveBeenCalledWith(['a', 'b']);
  // None of these may reach the storage. A remove without a key is the worst, since a change
  // without a key empties the map.
  for (const odd of [{ op: 'remove' }, { op: 'set', value: 'b' }, { op: 'set', key: 'a' }, { op: 'drop', key: 'a' }]) {
    expect(await context.call('zuv:web-storage', odd)).toEqual({ ok: false });
  }
  expect(storage.change).toHaveBeenCalledTimes(1);
  storage.change.mockRejectedValue(new Error('disk full'));
  expect(await context.call('zuv:web-storage', { op: 'clear' })).toEqual({ ok: false });
  expect(context.shell.lifecycle.exit).not.toHaveBeenCalled();
  // Unlike a refused change, this ends the process with code 1.
  context.call('zuv:web-storage-failed');
  expect(context.shell.lifecycle.exit).toHaveBeenCalledWith(1);
});

test('an execution stays open until the chats are on disk', async () => {
  const { context, flush, executions } = setUp();
  flush.mockRejectedValueOnce(new Error('not durable'));
  // The flush comes first, so its failure leaves the ledger's entry open.
  await expect(context.invoke('zuv:web-execution-complete', 'r')).rejects.toThrow('not durable');
  expect(executions.complete).not.toHaveBeenCalled();
  await context.invoke('zuv:web-execution-complete', 'r');
  expect(executions.complete).toHaveBeenCalledWith('r');
});

test('a turn whose end no disk would take is over as soon as one does', async () => {
  const { context, flush, executions } = setUp();
  // Only the flush for "a" fails. Its id is kept, and the flush that "b" sets off completes both,
  // in the order they came.
  flush.mockRejectedValueOnce(new Error('disk full'));
  for (const reqId of ['a', 'b']) context.send('chat:stored', reqId);
  await expect.poll(() => executions.complete.mock.calls).toEqual([['a'], ['b']]);
});

test.each(['chat:send', 'loop:gate'] as const)('%s cannot go past the ledger', async (channel) => {
  const { context } = setUp();
  // The handler is registered after the wrapping and must be caught all the same.
  context.registry.handle(channel, vi.fn());
  await expect(context.invoke(channel)).rejects.toThrow('through the ledger');
});
