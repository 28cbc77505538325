import { expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { registerWorkerChannels, type WorkerStores } from './worker-channels.ts';

function setUp() {
  const context = testContext();
  const flush = vi.fn(async () => {});
  const stores = {
    storage: { init: vi.fn(() => ({ kept: 'value' })), mutate: vi.fn() },
    webExecutions: { blocked: () => true, complete: vi.fn() },
    webExecutionHandler: () => () => Promise.reject(new Error('through the ledger')),
  } satisfies WorkerStores;
  registerWorkerChannels(context, stores, flush);
  return { context, flush, ...stores };
}

test('the page gets the durable state, and any storage failure ends the process', () => {
  const { context, storage } = setUp();
  const { exit } = context.shell.lifecycle;
  expect(context.call('zuv:web-storage', { op: 'init', stateJSON: '{}' })).toEqual({
    ok: true,
    stateJSON: '{"kept":"value"}',
  });
  expect(context.call('zuv:web-storage', { op: 'clear' })).toEqual({ ok: true });
  expect(exit).not.toHaveBeenCalled();

  storage.mutate.mockImplementation(() => {
    throw new Error('disk full');
  });
  context.call('zuv:web-storage', { op: 'clear' });
  context.call('zuv:web-storage', { op: 'init', stateJSON: '{' });
  context.call('zuv:web-storage-failed');
  expect(exit.mock.calls).toEqual([[1], [1], [1]]);
});

test('an execution stays open until the chats are on disk', async () => {
  const { context, flush, webExecutions } = setUp();
  flush.mockRejectedValueOnce(new Error('not durable'));
  await expect(context.invoke('zuv:web-execution-complete', 'r')).rejects.toThrow('not durable');
  expect(webExecutions.complete).not.toHaveBeenCalled();
  await context.invoke('zuv:web-execution-complete', 'r');
  expect(webExecutions.complete).toHaveBeenCalledWith('r');
});

test.each(['chat:send', 'loop:gate'] as const)('%s cannot go past the ledger', async (channel) => {
  const { context } = setUp();
  context.registry.handle(channel, vi.fn());
  await expect(context.invoke(channel)).rejects.toThrow('through the ledger');
});
