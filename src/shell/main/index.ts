import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Environment, Services } from '../../base/main/services.ts';
import type { LifecycleEvents, Shell, ShellWindow, SiteOptions, SiteWindow, WindowOptions } from '../index.ts';
import type { PageStorage } from '../page-storage.ts';
import { createBrowser } from './browser.ts';
import { createEmitter } from './emitter.ts';
import type { IsolatedWorld, SurfaceHost } from './host.ts';
import { createLifecycle } from './lifecycle.ts';
import { openSiteWindow } from './site.ts';
import { createPageStorage, storageLogOf } from './storage.ts';
import { createSurfaces, type SurfaceControl } from './surfaces/index.ts';
import { isHeadless } from './switches.ts';
import { openWindow, type WindowPlan } from './window.ts';

export { baseSwitches, browserFolderOf } from './switches.ts';
export { createPageStorage, type SurfaceControl, storageLogOf };

const BARE_DOCUMENT =
  '<!doctype html><meta name="color-scheme" content="dark"><link rel="icon" href="icon.png"><body></body>';
const BARE_BACKGROUND = '#1f2230';

export interface ShellOptions {
  services: Services;
  profile: string;
  /** More of Chromium's switches, without their dashes. */
  switches: readonly string[];
  /** What Chromium is started with, at the time of each start. */
  environment(): Environment;
  storage: PageStorage;
}

/** Puts the shell together, and starts nothing. */
export function createShell({ services, profile, switches, environment, storage }: ShellOptions): {
  shell: Shell;
  control: SurfaceControl;
} {
  const { fs, folders } = services;
  const events = createEmitter<LifecycleEvents>();
  const created = createEmitter<{ window: IsolatedWorld }>();
  const windows = new Set<ShellWindow>();
  const siteWindows = new Set<SiteWindow>();
  const browser = createBrowser({
    services,
    profile,
    switches,
    environment,
    onFailure: (why) => events.emit('browser-failed', why),
  });

  async function closeWindows(): Promise<void> {
    const ofSites = [...siteWindows].map((window) => window.close());
    while (windows.size > 0) await Promise.all([...windows].map((window) => window.close()));
    await Promise.all(ofSites);
  }

  const { lifecycle, engage, isQuitting } = createLifecycle({
    services,
    profile,
    events,
    browser,
    storage,
    closeWindows,
  });

  function open(plan: Omit<WindowPlan, 'isolatedScript'>): IsolatedWorld {
    engage();
    const isolatedScript = fs.readFileSync(join(folders.application, 'shell.js'), 'utf8');
    return openWindow({ services, profile, browser, storage }, { ...plan, isolatedScript });
  }

  function create({ page, bridgeScript, bridgeArguments, receiver, ...looks }: WindowOptions): ShellWindow {
    const world = open({
      ...looks,
      url: pathToFileURL(page).href,
      document: () => fs.promises.readFile(page),
      bridge: { script: fs.readFileSync(bridgeScript, 'utf8'), arguments: bridgeArguments, receiver },
    });
    const { window } = world;
    windows.add(window);
    window.on('closed', () => {
      windows.delete(window);
      // After the window's own listeners, one of which may open the next.
      queueMicrotask(() => windows.size === 0 && !isQuitting() && events.emit('all-windows-closed'));
    });
    created.emit('window', world);
    setImmediate(storage.prepare);
    return window;
  }

  function openSite(options: SiteOptions, isFirst = true): SiteWindow {
    engage();
    const openBeside = (url: string) => void openSite({ ...options, url }, false);
    const window = openSiteWindow({ clock: services.clock, browser, openBeside }, { ...options, isFirst });
    siteWindows.add(window);
    return window;
  }

  const host: SurfaceHost = {
    services,
    hasDisplay: !isHeadless(services),
    onWindow: (listener) => created.on('window', listener),
    openBareWindow: ({ title, width, height }) =>
      open({
        url: pathToFileURL(join(folders.application, 'dialog.html')).href,
        document: async () => Buffer.from(BARE_DOCUMENT),
        title,
        backgroundColor: BARE_BACKGROUND,
        appear: { width, height },
        backgroundThrottling: true,
        permissions: [],
      }),
    quit: lifecycle.quit,
  };
  const { surfaces, control } = createSurfaces(host);
  return {
    shell: {
      ...surfaces,
      lifecycle,
      windows: { create, openSite: (options) => openSite(options), count: () => windows.size },
    },
    control,
  };
}
