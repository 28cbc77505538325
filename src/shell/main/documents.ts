import { type IsolatedReport, withoutFragment } from '../wire.ts';
import type { Target } from './browser.ts';
import type { Messages } from './messages.ts';
import { createWorld, type Injection, type World } from './world.ts';

export const ISOLATED_WORLD = 'shell';

export type WorldName = 'main' | 'isolated';

/** What happens to the documents of one window. */
export interface DocumentListener {
  started(): void;
  loaded(): void;
  /** Loading has ended, with a new document or without. */
  stopped(): void;
  worldCreated(): void;
  report(report: IsolatedReport): void;
  /** The user wants the window closed; it stays until it is closed from here. */
  closeAsked(): void;
}

export interface Documents {
  world(name: WorldName): World | undefined;
  reload(): void;
  /** The present document is gone. */
  end(): void;
}

export interface DocumentsOptions {
  url: string;
  injections: Record<WorldName, Injection>;
  messages: Messages;
  listener: DocumentListener;
}

interface Context {
  uniqueId: string;
  name: string;
  auxData?: { frameId?: string; isDefault?: boolean };
}

/** Puts the two scripts into every document of a window and follows those documents. */
export function followDocuments({ id, page }: Target, options: DocumentsOptions): Documents {
  const { url, injections, messages, listener } = options;
  const worlds = new Map<WorldName, World>();
  let navigating = false;
  let committed = false;

  const load = () => page.tell('Page.navigate', { url });

  function end(): void {
    for (const world of worlds.values()) world.end();
    worlds.clear();
  }

  page.on('Runtime.executionContextCreated', ({ context }: { context: Context }) => {
    const name = context.auxData?.isDefault ? 'main' : context.name === ISOLATED_WORLD && 'isolated';
    if (!name || !committed || context.auxData?.frameId !== id) return;
    worlds.get(name)?.end();
    worlds.set(name, createWorld(page, context.uniqueId, injections[name].slot));
    listener.worldCreated();
  });
  page.on('Runtime.executionContextsCleared', end);
  page.on('Runtime.bindingCalled', ({ name, payload }: { name: string; payload: string }) => {
    if (name === injections.main.binding) messages.take(payload, worlds.get('main'));
    else if (name === injections.isolated.binding) listener.report(JSON.parse(payload));
  });
  page.on(
    'Target.attachedToTarget',
    ({ sessionId, targetInfo }: { sessionId: string; targetInfo: { url: string } }) => {
      messages.workerStarted(targetInfo.url, page.child(sessionId));
    },
  );

  page.on('Page.frameRequestedNavigation', ({ frameId, reason }: { frameId: string; reason: string }) => {
    if (frameId === id && reason === 'reload') navigating = true;
  });
  page.on('Page.frameStartedNavigating', (start: { frameId: string; url: string; navigationType: string }) => {
    if (start.frameId !== id || /sameDocument/i.test(start.navigationType)) return;
    navigating = true;
    if (withoutFragment(start.url) === url) listener.started();
  });
  page.on('Page.frameNavigated', ({ frame }: { frame: { id: string; url: string } }) => {
    if (frame.id !== id) return;
    navigating = false;
    committed = frame.url === url;
    // Addresses such as about:blank need no request, so nothing could refuse them.
    if (committed) listener.started();
    else load();
  });
  page.on('Page.loadEventFired', () => {
    if (!committed) return;
    page.tell('Page.resetNavigationHistory');
    listener.loaded();
  });
  page.on('Page.frameStoppedLoading', ({ frameId }: { frameId: string }) => {
    if (frameId !== id) return;
    navigating = false;
    if (committed) listener.stopped();
  });
  page.on('Page.javascriptDialogOpening', ({ type }: { type: string }) => {
    const leaving = type === 'beforeunload';
    page.tell('Page.handleJavaScriptDialog', { accept: leaving && navigating });
    if (leaving && !navigating) listener.closeAsked();
  });

  page.tell('Page.enable');
  page.tell('Runtime.enable');
  injections.isolated.install(page);
  injections.main.install(page);
  const filter = [{ type: 'worker' }];
  page.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter });

  return {
    world: (name) => worlds.get(name),
    // Chromium refuses a reload while it is between two documents, and before the first there is nothing to reload.
    reload: () => (committed ? void page.send('Page.reload').catch(load) : load()),
    end,
  };
}
