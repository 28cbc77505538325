import { type Listen, listenOn, type PageTools, TOOLS, type ToMain, type ToPage } from '../../surface-messages.ts';
import type { ShellWindow } from '../../window.ts';
import type { IsolatedWorld, SurfaceHost } from '../host.ts';

/** A window's isolated world, as the surfaces speak to it. */
export interface World extends Pick<IsolatedWorld, 'window' | 'onReady' | 'command'> {
  post(message: ToPage): void;
  on: Listen<ToMain>;
  ask<Name extends keyof PageTools>(
    name: Name,
    ...args: Parameters<PageTools[Name]>
  ): Promise<Awaited<ReturnType<PageTools[Name]>>>;
  /** Whether it has had a document, and is neither closed, crashed nor hanging. */
  answers(): boolean;
}

export interface Worlds {
  onEach(listener: (world: World) => void): void;
  post(message: ToPage): void;
  of(window: ShellWindow): World | undefined;
  /** The best one that answers: focused, else visible, else any. */
  front(): World | undefined;
}

export function speakTo(isolated: IsolatedWorld): World {
  const { window } = isolated;
  let awake = false;
  const setAwake = (value: boolean) => () => {
    awake = value;
  };
  isolated.onReady(setAwake(true));
  window.on('responsive', setAwake(true));
  window.on('unresponsive', setAwake(false));
  return {
    window,
    onReady: (listener) => isolated.onReady(listener),
    command: (method, params) => isolated.command(method, params),
    post: (message) => isolated.post(message),
    on: listenOn<ToMain>(isolated),
    ask: (name, ...args) => window.evaluate(`${TOOLS}.${name}(...${JSON.stringify(args)})`, 'isolated') as never,
    answers: () => awake && !window.isDestroyed() && !window.isCrashed(),
  };
}

export function trackWorlds(host: SurfaceHost): Worlds {
  const worlds = new Map<ShellWindow, World>();
  const listeners: ((world: World) => void)[] = [];
  host.onWindow((isolated) => {
    const world = speakTo(isolated);
    worlds.set(world.window, world);
    world.window.on('closed', () => worlds.delete(world.window));
    for (const listener of listeners) listener(world);
  });
  return {
    onEach: (listener) => void listeners.push(listener),
    post(message) {
      for (const world of worlds.values()) world.post(message);
    },
    of: (window) => worlds.get(window),
    front() {
      const alive = [...worlds.values()].filter((world) => world.answers());
      return (
        alive.find(({ window }) => window.isFocused()) ?? alive.find(({ window }) => window.isVisible()) ?? alive[0]
      );
    },
  };
}

/** Lets the browser carry out an edit command exactly as if its key had been pressed. */
export async function runEditCommand(world: World, key: string, command: string, press = {}): Promise<void> {
  await world.command('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, commands: [command], ...press });
}
