import { attemptAsync } from '../../base/answer.ts';
import type { Cancel } from '../../base/clock.ts';
import type { Services } from '../../base/main/services.ts';
import type { PageStorage } from '../page-storage.ts';
import type { MessageReceiver, Permission, ShellWindow, WindowEvents } from '../window.ts';
import type { IsolatedReport } from '../wire.ts';
import type { Browser, Target, Tenant } from './browser.ts';
import { type DocumentListener, type Documents, followDocuments, ISOLATED_WORLD, type WorldName } from './documents.ts';
import { createEmitter } from './emitter.ts';
import { endProcess, finishesSomehow, happensWithin } from './ending.ts';
import { createFrame, type Looks } from './frame.ts';
import { startHeartbeat } from './heartbeat.ts';
import type { IsolatedWorld } from './host.ts';
import { createMessages } from './messages.ts';
import { createPresence } from './presence.ts';
import { waits } from './waits.ts';
import { createInjection, type World } from './world.ts';

export interface WindowPlan extends Looks {
  url: string;
  document(): Promise<Buffer>;
  title: string;
  menuBar?: boolean;
  hungAfter?: number;
  permissions: readonly Permission[];
  isolatedScript: string;
  /** The page's bridge to the application. A window without it holds only a dialog. */
  bridge?: { script: string; arguments: string[]; receiver: MessageReceiver };
}

export interface WindowSurroundings {
  services: Services;
  profile: string;
  browser: Browser;
  storage: PageStorage;
}

export function openWindow({ services, profile, browser, storage }: WindowSurroundings, plan: WindowPlan) {
  const { clock, fs } = services;
  const { url, title, bridge } = plan;
  const events = createEmitter<WindowEvents>();
  const isolated = createEmitter<{ ready: undefined; message: unknown }>();
  const frame = createFrame(plan);
  const presence = createPresence(frame, events);
  const sender = () => ({ window, mainFrame: true, url });
  const messages = createMessages({ fs, profile, storage, receiver: bridge?.receiver, sender });
  const slot = {
    key: messages.key,
    arguments: bridge?.arguments ?? [],
    title,
    bare: !bridge,
    menuBar: plan.menuBar ?? true,
    awaitsStorage: Boolean(bridge && storage.isAwaited),
  };
  const injections = {
    main: createInjection(bridge?.script ?? '', slot),
    isolated: createInjection(plan.isolatedScript, slot, ISOLATED_WORLD),
  };

  let state: 'loading' | 'loaded' | 'crashed' | 'destroyed' = 'loading';
  let target: Target | undefined;
  let documents: Documents | undefined;
  let opening = true;
  /** Whether `navigation-start` was told for the load under way. */
  let announced = false;
  let stopHeartbeat: Cancel | undefined;
  let crashing: { reason: string; done: Promise<void> } | undefined;
  let closing: Promise<void> | undefined;
  const watchers: (() => void)[] = [];

  function changed(): void {
    for (const wake of watchers.splice(0)) wake();
  }

  async function until(condition: () => unknown): Promise<void> {
    while (!condition()) await new Promise<void>((wake) => watchers.push(wake));
  }

  const isGone = () => state === 'crashed' || state === 'destroyed';

  async function worldOf(name: WorldName): Promise<World> {
    await until(() => documents?.world(name) || isGone());
    const world = documents?.world(name);
    if (!world) throw new Error('The page is gone');
    return world;
  }

  const ping = async () => documents?.world('main')?.evaluate('0');

  function losePage(next: 'crashed' | 'destroyed'): void {
    state = next;
    announced = false;
    documents?.end();
    stopHeartbeat?.();
    stopHeartbeat = undefined;
    changed();
  }

  function destroy(): void {
    if (state === 'destroyed') return;
    losePage('destroyed');
    events.emit('closed');
  }

  function processGone({ reason, exitCode }: WindowEvents['process-gone']): void {
    if (state === 'destroyed') return;
    losePage('crashed');
    if (closing) return;
    events.emit('process-gone', { reason: crashing?.reason ?? reason, exitCode });
    // A dialog's window closes: nobody reloads it.
    if (!bridge) void window.close();
  }

  function crash(reason: string): Promise<void> {
    async function carryOut(): Promise<void> {
      await until(() => !opening);
      if (target && !isGone()) await endProcess(clock, target, until(isGone));
      crashing = undefined;
    }
    crashing ??= { reason, done: carryOut() };
    return crashing.done;
  }

  async function reload(): Promise<void> {
    await crashing?.done;
    // A reload waits for the page's thread, for ever if need be.
    if (target && !isGone() && !(await finishesSomehow(clock, target, messages, ping()))) await crash('unresponsive');
    if (closing || opening || state === 'destroyed') return;
    [state, announced, opening] = ['loading', false, !target];
    if (target) documents?.reload();
    else browser.open(tenant);
  }

  async function close(): Promise<void> {
    const closed = until(() => state === 'destroyed' || !target);
    if (target && state !== 'destroyed') {
      const saving = bridge && documents?.world('main')?.call('save');
      const saved = !saving || (await finishesSomehow(clock, target, messages, saving));
      const shut = () => target?.browser.tell('Target.closeTarget', { targetId: target.id });
      if (saved) shut();
      if (!saved || !(await happensWithin(clock, waits.pageEnd, closed))) {
        await crash('unresponsive');
        shut();
        await happensWithin(clock, waits.pageEnd, closed);
      }
    }
    destroy();
  }

  function onReport(report: IsolatedReport): void {
    if (report.kind === 'presence') presence.report(report);
    else if (report.kind === 'context-menu') events.emit('context-menu', report.request);
    else if (report.kind === 'surfaces') isolated.emit('message', report.message);
    else {
      // Chromium asks before a close only in a document that the user has touched.
      target?.page.tell('Runtime.evaluate', { expression: '0', userGesture: true });
      isolated.emit('ready');
    }
  }

  const listener: DocumentListener = {
    started() {
      if (state === 'destroyed' || announced) return;
      [state, announced] = ['loading', true];
      stopHeartbeat ??= startHeartbeat(clock, {
        ping,
        isExcused: messages.keepsPageWaiting,
        unresponsive: () => events.emit('unresponsive'),
        responsive: () => events.emit('responsive'),
        hungAfter: plan.hungAfter,
        hung: () => void crash('unresponsive'),
      });
      events.emit('navigation-start');
    },
    loaded() {
      if (isGone()) return;
      listener.stopped();
      events.emit('load-finished');
    },
    stopped() {
      if (!isGone()) [state, announced] = ['loaded', false];
    },
    worldCreated: changed,
    report: onReport,
    closeAsked: () => void window.close(),
  };

  const tenant: Tenant = {
    url,
    document: plan.document,
    answer: messages.answer,
    permissions: plan.permissions,
    attached(next) {
      if (closing) return next.browser.tell('Target.closeTarget', { targetId: next.id });
      [target, opening] = [next, false];
      frame.attach(next);
      documents = followDocuments(next, { url, injections, messages, listener });
      changed();
    },
    crashed: processGone,
    lost(exitCode) {
      [target, opening] = [undefined, false];
      processGone({ reason: 'browser-gone', exitCode });
    },
    closed: destroy,
  };

  const window: ShellWindow = {
    url,
    on: events.on,
    send: messages.send,
    evaluate: async (expression, name = 'main') => (await worldOf(name)).evaluate(expression),
    show() {
      frame.show();
      presence.update();
    },
    hide() {
      frame.hide();
      presence.update();
    },
    focus: frame.focus,
    maximize: frame.maximize,
    setContentSize: frame.setContentSize,
    async addStyles(text) {
      const { page } = await worldOf('main');
      await page.send('DOM.enable');
      await page.send('CSS.enable');
      const made = await page.send<{ styleSheetId: string }>('CSS.createStyleSheet', { frameId: target?.id });
      await page.send('CSS.setStyleSheetText', { ...made, text });
    },
    reload: () => void reload(),
    crash: () => void crash('killed'),
    close() {
      closing ??= close();
      return closing;
    },
    isDestroyed: () => state === 'destroyed',
    isVisible: () => state !== 'destroyed' && presence.isVisible(),
    isFocused: () => state !== 'destroyed' && presence.isFocused(),
    isLoading: () => state === 'loading',
    isCrashed: () => state === 'crashed',
  };

  const world: IsolatedWorld = {
    window,
    post: (message) => void attemptAsync(() => documents?.world('isolated')?.call('receive', JSON.stringify(message))),
    onMessage: (heard) => isolated.on('message', heard),
    onReady: (ready) => isolated.on('ready', ready),
    command: async (method, params) => (await worldOf('isolated')).page.send(method, params),
  };

  browser.open(tenant);
  return world;
}
