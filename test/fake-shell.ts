/*
 * Stands in for the shell and its windows in tests, without opening anything. Listeners are kept
 * in event emitters, one for the shell and one for each window, and a test raises events with
 * `emit`. Windows that the code under test opens are collected in `created` and `sites`, where the
 * test finds them, changes their `state` and reads their spies.
 */
import { EventEmitter } from 'node:events';
import { vi } from 'vitest';
import type { MenuItem, Shell, ShellWindow, SiteOptions, Tray, WindowOptions } from '../src/shell/index.ts';

/**
 * Derived from the function, so a test sees the spies and `state` as well as the members of
 * `ShellWindow`.
 */
export type FakeWindow = ReturnType<typeof fakeWindow>;

export function fakeWindow(options?: WindowOptions) {
  const events = new EventEmitter();
  // The `is…` methods read this object at each call. A test that sets `state.destroyed = true`
  // changes the answer of a window that is already in use.
  const state = { destroyed: false, visible: true, focused: true, loading: false, crashed: false };
  const window = {
    url: `file://${options?.page ?? '/index.html'}`,
    // `void` drops the emitter that `on` returns, so that nothing is returned to the caller.
    on: (event, listener) => void events.on(event, listener),
    send: vi.fn<ShellWindow['send']>(),
    evaluate: vi.fn<ShellWindow['evaluate']>(async () => true),
    show: vi.fn(),
    hide: vi.fn(),
    focus: vi.fn(),
    maximize: vi.fn(),
    setContentSize: vi.fn<ShellWindow['setContentSize']>(),
    addStyles: vi.fn<ShellWindow['addStyles']>(async () => {}),
    reload: vi.fn(),
    crash: vi.fn(),
    close: vi.fn(async () => {}),
    isDestroyed: () => state.destroyed,
    isVisible: () => state.visible,
    isFocused: () => state.focused,
    isLoading: () => state.loading,
    isCrashed: () => state.crashed,
  } satisfies ShellWindow;
  // At most one value is passed on, and the listeners' results are dropped, unlike with the
  // shell's `emit`.
  return { ...window, options, state, emit: (event: string, value?: unknown) => void events.emit(event, value) };
}

export type FakeShell = ReturnType<typeof fakeShell>;

/** A shell without a browser: every operation is a spy, and `emit` raises lifecycle, power and tray events. */
export function fakeShell() {
  const events = new EventEmitter();
  // Lifecycle, power and tray listeners all land in the one emitter, so an event name means the
  // same wherever it was registered. The cast only satisfies the emitter's type; arguments arrive
  // as `emit` gives them.
  const on = (event: string, listener: (...args: never[]) => unknown) => void events.on(event, listener as () => void);
  const created: FakeWindow[] = [];
  const sites: { options: SiteOptions; window: FakeWindow }[] = [];
  // A single tray, returned by every `create`, so its spies gather the calls from all of them.
  const tray = {
    setImage: vi.fn<Tray['setImage']>(),
    animate: vi.fn<Tray['animate']>(),
    prepare: vi.fn<Tray['prepare']>(),
    setTitle: vi.fn<Tray['setTitle']>(),
    setTooltip: vi.fn<Tray['setTooltip']>(),
    setMenu: vi.fn<Tray['setMenu']>(),
    onClick: (listener: () => void) => on('tray-click', listener),
  };
  // Held in a variable because setting a menu replaces the whole list; `applicationMenu` returns
  // the latest one, and an empty list before that.
  let menu: MenuItem[] = [];
  const shell = {
    lifecycle: {
      takeSingleInstanceLock: vi.fn(async () => true),
      warmUp: vi.fn(),
      on,
      // The hook becomes an ordinary listener: a test runs it with `emit('before-quit')` and can
      // await its result.
      beforeQuit: (hook) => on('before-quit', hook),
      willQuit: (hook) => on('will-quit', hook),
      quit: vi.fn(),
      exit: vi.fn<(code: number) => never>(),
      relaunch: vi.fn(),
    },
    windows: {
      create(options) {
        const window = fakeWindow(options);
        created.push(window);
        return window;
      },
      openSite(options) {
        const window = fakeWindow();
        sites.push({ options, window });
        return window;
      },
      // Destroyed windows stay in `created` but are not counted: with two created and one marked
      // destroyed, the answer is 1.
      count: () => created.filter((window) => !window.isDestroyed()).length,
    },
    menus: {
      setApplicationMenu(items) {
        menu = items;
      },
      applicationMenu: () => menu,
      popup: vi.fn<Shell['menus']['popup']>(),
    },
    dialogs: {
      message: vi.fn<Shell['dialogs']['message']>(async ({ cancelId }) => cancelId),
      error: vi.fn<Shell['dialogs']['error']>(async () => {}),
      pickFolder: vi.fn<Shell['dialogs']['pickFolder']>(async () => null),
    },
    clipboard: {
      readText: vi.fn(async () => ''),
      writeText: vi.fn(async () => {}),
      readPng: vi.fn<Shell['clipboard']['readPng']>(async () => null),
      writePng: vi.fn(async () => {}),
      readFlavour: vi.fn(async () => ''),
    },
    trays: { create: () => tray },
    notifications: { show: vi.fn<Shell['notifications']['show']>(async () => true) },
    power: { on },
    opener: {
      openPath: vi.fn(async () => ''),
      openText: vi.fn(async () => ''),
      openExternal: vi.fn(async () => {}),
      showInFolder: vi.fn(async () => ''),
    },
  } satisfies Shell;
  // Calls the listeners itself, because the emitter's own `emit` would drop what they return. All
  // are started in the order of registration, then awaited together; the promise gives their
  // results in that order, rejects if one of them rejects, and gives an empty list when nobody
  // listens.
  const emit = (event: string, ...args: unknown[]) => Promise.all(events.listeners(event).map((run) => run(...args)));
  return { ...shell, created, sites, tray, emit };
}
