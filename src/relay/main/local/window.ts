// The one window of the local platform that its user sees.
import { attemptAsync } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { Permission, SiteWindow } from '../../../shell/index.ts';
import { escapeHtml } from '../../../ui/escape.ts';

const BACKGROUND = '#1f2230';

export interface LocalSite {
  port: number;
  /** What the window's page sends along. Without it the web server answers nobody. */
  secret: string;
  permissions: readonly Permission[];
  isServed(): boolean;
  /** The file with what the web server says. */
  log: string;
}

export interface LocalWindow {
  /** Shows the window, also after a crash of its page. */
  showUi(): void;
  /** Loads the page: the web server is there, or there again. */
  refresh(): void;
}

const absenceOf = ({ log }: LocalSite) => `<!doctype html>
<meta name="color-scheme" content="dark">
<title>${APP_NAME}</title>
<body style="margin: 20vh auto; max-width: 32em; padding: 0 1em; background: ${BACKGROUND}; font: 16px/1.5 system-ui">
<p>El servidor local de ${APP_NAME} todavía no está listo. Esta página aparecerá sola en cuanto lo esté.
<p>Si tarda, el motivo está en ${escapeHtml(log)}`;

export function createLocalWindow({ shell }: MainContext, site: LocalSite): LocalWindow {
  let uiWin: SiteWindow | undefined;

  const uiWindow = () => (uiWin?.isDestroyed() ? undefined : uiWin);

  function createUi(): void {
    uiWin = shell.windows.openSite({
      url: `https://127.0.0.1:${site.port}/`,
      backgroundColor: BACKGROUND,
      permissions: site.permissions,
      isServed: site.isServed,
      whileAbsent: absenceOf(site),
      header: { name: 'x-qor-local', value: site.secret },
      openElsewhere: (url) => void attemptAsync(() => shell.opener.openExternal(url)),
    });
  }

  return {
    showUi() {
      const window = uiWindow();
      if (!window) return createUi();
      window.show();
      window.focus();
      if (window.isCrashed()) window.reload();
    },
    refresh() {
      const window = uiWindow();
      if (window) window.reload();
      else createUi();
    },
  };
}
