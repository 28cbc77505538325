// Serves the application's own window to browsers, from its first load on.
import { join } from 'node:path';
import { attempt, attemptAsync, messageOf } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import type { WebServer } from '../../../base/main/services.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { PAGE_ENDINGS } from '../../../shell/index.ts';
import { createBackups } from '../backup/index.ts';
import { createBridgeHost } from '../bridge-host.ts';
import { createDesk, type WebDesk } from '../desk/index.ts';
import { createGateway } from '../gateway/index.ts';
import type { BridgeHost, Gateway } from '../ports.ts';
import { waits } from '../waits.ts';
import { createHost, type HostPorts } from './gateway-host.ts';
import { createPage } from './page.ts';

/**
 * This stops CSS animations and leaves transitions alone. It goes into the page only once the
 * server listens.
 */
const STILL = '*, ::before, ::after { animation: none !important }';

/**
 * Only programs on the same machine reach this address, so browsers have to come through a proxy
 * that runs here.
 */
const LOOPBACK = '127.0.0.1';

/**
 * Runs before any listener or timer is set up, so wrong settings leave nothing to undo. The uid
 * must be digits throughout: "1000" passes, while "alice" and an empty text do not.
 */
function checkSettings(platform: string, { ownerUid, origin }: WebServer): void {
  if (platform !== 'linux' || !/^\d+$/.test(ownerUid)) {
    throw new Error(
      'Configured Linux owner installation required: ZUV_WEB_OWNER_UID takes the number that "id -u" tells',
    );
  }
  // A text that is no address at all yields no protocol, and so gets the same message as an http
  // address.
  if (attempt(() => new URL(origin))?.protocol !== 'https:') {
    throw new Error('ZUV_WEB_ORIGIN takes the https address at which browsers find this server');
  }
}

async function listen({ server }: Gateway, port: number): Promise<void> {
  try {
    await new Promise<void>((listening, failed) => {
      // A port that is taken is reported as an event and not thrown by listen, so without this the
      // promise would never settle.
      server.once('error', failed);
      server.listen(port, LOOPBACK, listening);
    });
  } catch (failure) {
    throw new Error(`${messageOf(failure)}. ZUV_WEB_PORT takes another port`, { cause: failure });
  }
}

/** Starts the server for browsers. Resolves once they are served. */
export async function startWebGateway(context: MainContext, ports: HostPorts): Promise<Gateway> {
  const { services, profile, shell, logError } = context;
  const { fs, clock, platform, webServer, folders } = services;
  const { window, auth, flush } = ports;
  const { ownerUid, port, origin } = webServer;
  checkSettings(platform, webServer);
  // Both stay empty until setup gets that far. A restart or a quit can come earlier, which is why
  // each checks before using them.
  let bridge: BridgeHost | undefined;
  let served: { gateway: Gateway; desk: WebDesk } | undefined;
  let isLoaded = false;
  let isEnding = false;

  /**
   * Ends the process, for its supervisor to start it again. A page that begins anew knows nothing of what the old one
   * had under way, so all begins anew.
   */
  function restart(reason: string): void {
    // The first reason wins. Closing things below may itself set off further endings, and those
    // must not start a second round.
    if (isEnding) return;
    isEnding = true;
    logError(`web: ${reason}`);
    console.error(`${reason}: the server begins anew.`);
    // Steps are wrapped one by one, so that a failure in one does not keep the process from its
    // exit.
    attempt(ports.freeze);
    attempt(auth.close);
    bridge?.invalidate();
    attempt(() => served?.gateway.close());
    void attemptAsync(ports.endWork).then(() => shell.lifecycle.exit(1));
  }

  // The first load is a navigation too, so that event counts as an ending only once the page has
  // loaded. The other endings count from the start.
  for (const ending of PAGE_ENDINGS) {
    window.on(ending, () => {
      if (isLoaded || ending !== 'navigation-start') restart(`The page has ended (${ending})`);
    });
  }
  // The timer is not cancelled after a load; it then finds isLoaded set and does nothing. It is
  // also the way out when the wait for the load below never ends.
  clock.after(waits.load, () => isLoaded || restart('The page has not loaded'));
  shell.lifecycle.beforeQuit(async () => {
    // With this set, a window that closes during the quit is not taken for a page that broke, and
    // no restart follows.
    isEnding = true;
    attempt(auth.close);
    if (!served) return;
    const { gateway, desk } = served;
    // Nobody can answer any more.
    desk.dismiss();
    // An input that is in hand still counts.
    await within(clock, waits.lastInput, gateway.journal.observe(gateway.close), undefined);
  });
  await new Promise<unknown>((loaded) => window.on('load-finished', loaded));
  isLoaded = true;

  bridge = createBridgeHost(window, fs.readFileSync(join(folders.application, 'web', 'mirror.js'), 'utf8'));
  await bridge.install();
  // A restart during the install found no gateway to close, so setup must not go on to create one.
  if (isEnding) throw new Error('Private renderer restarted during gateway setup');
  const page = createPage({ clock, window, bridge, flush });
  const backups = createBackups(context, {
    ...ports,
    // The work runs in the journal's queue, so no input acts meanwhile, and only after the page is
    // saved. The deadline covers the saving, not the work. The gateway is declared further down,
    // so this must not be called before setup has got there.
    atRest: (work) =>
      gateway.journal.observe(async () => {
        await gateway.journal.deadline(page.withEffects(page.commit));
        return work();
      }),
  });
  const root = fs.realpathSync(ports.root);
  const desk = createDesk({
    services,
    profile,
    root,
    // Desk and gateway need each other. The arrow looks the gateway up at the time of the call,
    // when it exists.
    resourceFor: (file) => gateway.resourceFor(file),
    menu: shell.menus.applicationMenu,
    auth,
    backups,
    show: (sentence) => context.sendToPage('zuv:web-notice', sentence),
  });
  const gateway = createGateway({
    services,
    origin,
    ownerUid,
    directory: join(profile, 'web'),
    roots: [root],
    trustedLoopbackProxy: true,
    backups,
    host: createHost(context, { ...ports, bridge, page, desk, restart }),
    logError,
  });
  // Set before listening starts, so that a quit or restart from here on also closes the gateway.
  served = { gateway, desk };
  ports.useDesk(desk);
  await listen(gateway, port);
  // This only spares the server some work, so no browser waits for it.
  void attemptAsync(() => window.addStyles(STILL));
  console.log(`ZUV web gateway ready on loopback, port ${port}, for ${origin}`);
  return gateway;
}
