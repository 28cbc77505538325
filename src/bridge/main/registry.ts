import type { Message, MessageReceiver, Sender } from '../../shell/index.ts';
import type { AnswerOf, ArgsOf, Calls, Invokes, Sends } from '../channels.ts';

export type Handler<Signature> = (...args: ArgsOf<Signature>) => AnswerOf<Signature> | Promise<AnswerOf<Signature>>;

type Listener<Signature> = (...args: ArgsOf<Signature>) => void;

type AnyHandler = (...args: unknown[]) => unknown;

type Wrapper = (handler: AnyHandler) => AnyHandler;

export interface Registry {
  /** Sets a channel's one handler. To replace it, remove it first. */
  handle<C extends keyof Invokes>(channel: C, handler: Handler<Invokes[C]>): void;
  removeHandler(channel: keyof Invokes): void;
  /**
   * Passes every handler that the channel gets from now on through `wrapper`. Throws when it has one already, which would
   * go past whatever the wrapper guards.
   */
  wrap<C extends keyof Invokes>(channel: C, wrapper: (handler: Handler<Invokes[C]>) => Handler<Invokes[C]>): void;
  handleSync<C extends keyof Calls>(channel: C, handler: Handler<Calls[C]>): void;
  /** Adds a listener. Answers the function that removes it. */
  on<C extends keyof Sends>(channel: C, listener: Listener<Sends[C]>): () => void;
  once<C extends keyof Sends>(channel: C, listener: Listener<Sends[C]>): () => void;
  /** What the window hands its messages to. */
  receiver: MessageReceiver;
}

export interface RegistryOptions {
  /** Whether the sender is the application's own page. No handler hears anybody else. */
  trusts(sender: Sender): boolean;
  /** Gets the failure of a listener. A one-way message has nobody to answer to. */
  onListenerFailure(channel: string, failure: unknown): void;
}

export function createRegistry({ trusts, onListenerFailure }: RegistryOptions): Registry {
  const invokes = new Map<string, AnyHandler>();
  const calls = new Map<string, AnyHandler>();
  const wrappers = new Map<string, Wrapper[]>();
  const listeners = new Map<string, Set<AnyHandler>>();

  function add(handlers: Map<string, AnyHandler>, channel: string, handler: AnyHandler): void {
    if (handlers.has(channel)) throw new Error(`A handler for '${channel}' is already registered`);
    handlers.set(channel, handler);
  }

  function answer(handlers: Map<string, AnyHandler>, { channel, args, sender }: Message): unknown {
    if (!trusts(sender)) throw new Error(`'${channel}' is not open to this sender`);
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(...args);
  }

  function listen(channel: string, listener: AnyHandler, once: boolean): () => void {
    const entry: AnyHandler = (...args) => {
      if (once) remove();
      return listener(...args);
    };
    function remove(): void {
      listeners.get(channel)?.delete(entry);
      if (listeners.get(channel)?.size === 0) listeners.delete(channel);
    }
    listeners.set(channel, (listeners.get(channel) ?? new Set<AnyHandler>()).add(entry));
    return remove;
  }

  function tell({ channel, args, sender }: Message): void {
    if (!trusts(sender)) return;
    for (const listener of [...(listeners.get(channel) ?? [])]) {
      try {
        listener(...args);
      } catch (failure) {
        onListenerFailure(channel, failure);
      }
    }
  }

  return {
    handle(channel, handler) {
      const wrapped = (wrappers.get(channel) ?? []).reduce((inner, wrap) => wrap(inner), handler as AnyHandler);
      add(invokes, channel, wrapped);
    },
    removeHandler: (channel) => void invokes.delete(channel),
    wrap(channel, wrapper) {
      if (invokes.has(channel)) throw new Error(`The handler for '${channel}' is registered before its wrapper`);
      wrappers.set(channel, [...(wrappers.get(channel) ?? []), wrapper as unknown as Wrapper]);
    },
    handleSync: (channel, handler) => add(calls, channel, handler as AnyHandler),
    on: (channel, listener) => listen(channel, listener as AnyHandler, false),
    once: (channel, listener) => listen(channel, listener as AnyHandler, true),
    receiver: {
      invoke: (message) => answer(invokes, message),
      call: (message) => answer(calls, message),
      send: tell,
    },
  };
}
