/*
 * Checks how messages from the page find their handlers and listeners. Each test registers on the
 * registry and delivers through its receiver, as the transport would. Trust is reduced to one flag
 * here: whether the sender is the main frame.
 */
import { expect, test, vi } from 'vitest';
import { fakeWindow } from '../../../test/fake-shell.ts';
import { createRegistry } from './registry.ts';

function setUp() {
  const onListenerFailure = vi.fn();
  const registry = createRegistry({ trusts: (sender) => sender.mainFrame, onListenerFailure });
  const message = (channel: string, args: unknown[] = [], mainFrame = true) => ({
    channel,
    args,
    sender: { window: fakeWindow(), mainFrame, url: '' },
  });
  return { registry, ...registry.receiver, message, onListenerFailure };
}

test('a channel has one handler of its own kind, and none once it is removed', () => {
  const { registry, invoke, call, message } = setUp();
  registry.handle('fs:exists', (path) => path === '/a');
  expect(invoke(message('fs:exists', ['/a']))).toBe(true);
  expect(() => registry.handle('fs:exists', () => false)).toThrow('already registered');
  // The channel is registered for `invoke`, so a blocking call finds nothing there.
  expect(() => call(message('fs:exists'))).toThrow("No handler registered for 'fs:exists'");
  // Plain objects inherit this name, and it must not pass for a registered channel.
  expect(() => invoke(message('constructor'))).toThrow('No handler');
  registry.removeHandler('fs:exists');
  expect(() => invoke(message('fs:exists'))).toThrow('No handler');
});

test('nothing hears a sender that is not trusted', () => {
  const { registry, invoke, call, send, message } = setUp();
  const heard = vi.fn();
  registry.handle('app:quit', heard);
  registry.handleSync('zuv:root-rebased', heard);
  registry.on('tray:busy', heard);
  expect(() => invoke(message('app:quit', [], false))).toThrow('not open to this sender');
  expect(() => call(message('zuv:root-rebased', [], false))).toThrow('not open to this sender');
  // A message without an answer is dropped silently, where the two requests above throw.
  send(message('tray:busy', [], false));
  expect(heard).not.toHaveBeenCalled();
});

test('a wrapper takes the later handlers of its channel alone', async () => {
  const { registry, invoke, message } = setUp();
  // The wrapper has to come before the handler. It turns true into false, while `auth:has` keeps
  // its plain answer.
  registry.wrap('fs:exists', (handler) => async (path) => !(await handler(path)));
  registry.handle('fs:exists', () => true);
  registry.handle('auth:has', () => true);
  expect([await invoke(message('fs:exists')), invoke(message('auth:has'))]).toEqual([false, true]);
  expect(() => registry.wrap('auth:has', (handler) => handler)).toThrow('before its wrapper');
});

test('a failing listener stops no other, and a one-shot listener hears once', () => {
  const { registry, send, message, onListenerFailure } = setUp();
  const heard = vi.fn();
  const remove = registry.on('run:decision:7', () => {
    throw new Error('broken');
  });
  registry.once('run:decision:7', heard);
  send(message('run:decision:7', ['once']));
  // The broken listener is gone before the second message, so one failure is reported. The
  // one-shot listener has heard 'once' by then and must miss 'deny'.
  remove();
  send(message('run:decision:7', ['deny']));
  expect(heard.mock.calls).toEqual([['once']]);
  expect(onListenerFailure).toHaveBeenCalledOnce();
});
