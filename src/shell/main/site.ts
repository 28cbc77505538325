import type { Clock } from '../../base/clock.ts';
import type { SiteOptions, SiteWindow } from '../window.ts';
import type { Browser, Target, Tenant } from './browser.ts';
import { happensWithin } from './ending.ts';
import { createFrame } from './frame.ts';
import type { Session } from './pipe.ts';
import type { Paused, Verdict } from './requests.ts';
import { waits } from './waits.ts';

const LEADS_OUT = /^(https?|mailto):/i;

export interface SiteSurroundings {
  clock: Clock;
  browser: Browser;
  /** Opens another window, for a link of the site to itself that wants one. */
  openBeside(url: string): void;
}

/** Opens a window that shows a site. `isFirst`: it is the application's own window, whose page may show its header. */
export function openSiteWindow(
  { clock, browser, openBeside }: SiteSurroundings,
  options: SiteOptions & { isFirst: boolean },
): SiteWindow {
  const { url, header, isFirst, openElsewhere } = options;
  const { origin } = new URL(url);
  const frame = createFrame({ ...options, appear: 'maximized', backgroundThrottling: true });
  let target: Target | undefined;
  let state: 'open' | 'crashed' | 'destroyed' = 'open';
  let hasArrived = false;
  /** Whether the page that asks is the site's, or the window has none yet. */
  let isHome = true;
  let tellClosed = () => {};
  const closed = new Promise<void>((resolve) => {
    tellClosed = resolve;
  });

  const isLocal = (address: string) => address.startsWith(`${origin}/`);

  function leadOut(address: string): void {
    if (LEADS_OUT.test(address)) openElsewhere(address);
  }

  function judge({ frameId, resourceType, request }: Paused): Verdict {
    const isOwn = frameId === target?.id;
    const isOwnDocument = isOwn && resourceType === 'Document';
    if (isLocal(request.url)) {
      if (!options.isServed())
        return isOwnDocument ? { document: options.whileAbsent } : { refusal: 'ConnectionRefused' };
      const headers = Object.entries(request.headers).filter(([name]) => name.toLowerCase() !== header.name);
      // Whoever else has got into the window can only bring its first page back.
      const isReturn = isOwnDocument && request.url === url && request.method === 'GET';
      if (isFirst && ((isOwn && isHome) || isReturn)) headers.push([header.name, header.value]);
      return { headers: Object.fromEntries(headers) };
    }
    if (!isOwnDocument) return {};
    leadOut(request.url);
    return { refusal: 'Aborted' };
  }

  /**
   * Follows the links that want a window, from the page or a frame in it. The browser's keeper closes the windows that
   * these open by themselves.
   */
  function followLinks(page: Session): void {
    const follow = (link: { url: string }) => (isLocal(link.url) ? openBeside(link.url) : leadOut(link.url));
    page.on('Page.windowOpen', follow);
    // A click with Ctrl, Cmd or Shift, or with the middle button.
    page.on('Page.frameRequestedNavigation', (link: { url: string; disposition: string }) => {
      if (link.disposition === 'newTab' || link.disposition === 'newWindow') follow(link);
    });
    page.on('Target.attachedToTarget', ({ sessionId }: { sessionId: string }) => followLinks(page.child(sessionId)));
    page.tell('Page.enable');
    const filter = [{ type: 'iframe' }];
    page.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter });
  }

  function destroy(): void {
    state = 'destroyed';
    tellClosed();
  }

  const tenant: Tenant = {
    url,
    permissions: options.permissions,
    judge,
    attached(next) {
      target = next;
      frame.attach(next);
      next.page.on('Page.frameNavigated', (now: { frame: { id: string; url: string; unreachableUrl?: string } }) => {
        if (now.frame.id !== next.id) return;
        if (state === 'crashed') state = 'open';
        const isThere = isLocal(now.frame.unreachableUrl ?? now.frame.url);
        hasArrived ||= isThere;
        isHome = isThere || !hasArrived;
        // Some addresses need no request, so nothing could refuse them.
        if (!isHome) next.page.tell('Page.navigate', { url });
      });
      followLinks(next.page);
    },
    crashed() {
      state = 'crashed';
    },
    lost: destroy,
    closed: destroy,
  };
  browser.open(tenant);

  return {
    show: frame.show,
    focus: frame.focus,
    reload: () => void target?.page.send('Page.reload').catch(() => target?.page.tell('Page.navigate', { url })),
    async close() {
      target?.browser.tell('Target.closeTarget', { targetId: target.id });
      if (target) await happensWithin(clock, waits.pageEnd, closed);
      destroy();
    },
    isDestroyed: () => state === 'destroyed',
    isCrashed: () => state === 'crashed',
  };
}
