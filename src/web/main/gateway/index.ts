// The web server of a Telvano that runs on a server: who may come in, what he sees, and what he may do. It stands behind
// a reverse proxy of this computer, which speaks HTTPS with the world.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { createJournal } from '../journal/index.ts';
import type { Gateway, GatewayOptions } from '../ports.ts';
import { ensurePrivateFolder } from '../private-folder.ts';
import { waits } from '../waits.ts';
import { createControl } from './control.ts';
import { createStageDiagnostics } from './diagnostics.ts';
import { BACKUPS, sendBackup, sendImage, sendResource } from './downloads.ts';
import { HttpFailure, refuse } from './failure.ts';
import { serveFile } from './files.ts';
import { createInputs } from './inputs.ts';
import { pack, takesBrotli } from './packing.ts';
import { createRecovery } from './recovery.ts';
import { answerFailure, answerJson, cookieOf, readJson, receive, tokenOf, type Visit } from './requests.ts';
import { createResources } from './resources.ts';
import { createSessions, randomToken } from './sessions.ts';
import { clientAddress, createSignIn } from './sign-in.ts';
import { createSnapshots } from './snapshots.ts';
import { createStreams } from './streams.ts';
import { timeCommand } from './timings.ts';

/**
 * How long a line may take, in ms: an upload may last ten minutes, and a proxy must not find that a quiet line has just
 * been closed.
 */
const TIMEOUTS = { requestTimeout: 620_000, headersTimeout: 80_000, keepAliveTimeout: 75_000 };

/**
 * Wires the parts together around one server. The folder comes before the sessions and the
 * journal, which keep theirs inside it, and the streams come before the inputs, which call
 * `streams.show`. Throws when the origin is no valid URL or is not HTTPS, before anything is
 * written.
 */
export function createGateway(options: GatewayOptions): Gateway {
  const { services, ownerUid, directory, roots, trustedLoopbackProxy, backups, host, logError } = options;
  const { fs, clock, folders } = services;
  const home = new URL(options.origin);
  if (home.protocol !== 'https:') throw new Error('HTTPS origin required');
  ensurePrivateFolder(fs, directory);
  const sessions = createSessions(options, join(directory, 'sessions'));
  const journal = createJournal({
    services,
    folder: join(directory, 'journal'),
    epoch: randomToken(),
    onTimeout: host.onEffectTimeout,
  });
  // A function and not a value, because `resetEpoch` replaces the epoch while the parts that hold
  // this go on running.
  const epoch = () => journal.epoch;
  const resources = createResources(services, roots);
  const control = createControl(options, sessions);
  // The same `images` serves `/blob/` below and is emptied in `close`, so an address written into
  // a snapshot is looked up where it was made.
  const { images, snapshot } = createSnapshots({ host, epoch, journal, control, resources });
  const recovery = createRecovery({ host, journal, control, epoch });
  const signIn = createSignIn(options, sessions);

  const diagnostics = createStageDiagnostics(services, directory);
  const streams = createStreams({ sessions, diagnostics, snapshot, logError });
  const inputs = createInputs({ host, journal, control, clock, show: streams.show });

  async function logIn({ request, response }: Visit): Promise<void> {
    const { login, password } = await readJson(request, 16_384, 'Credenciales inválidas');
    // Behind a proxy the socket names the proxy and not the visitor, so the forwarded header and
    // the setting for the proxy go along with it.
    const { remoteAddress } = request.socket;
    const address = clientAddress(remoteAddress, request.headers['x-forwarded-for'], trustedLoopbackProxy);
    const { token, csrf } = await signIn(address, login, password);
    response.setHeader('Set-Cookie', cookieOf(token, waits.session / 1000));
    answerJson(response, 200, { uid: ownerUid, csrf, epoch: epoch() });
  }

  // Answers by itself instead of returning a value: once the token is revoked, the last check in
  // `serve` would refuse the answer. The body is read first, so a request that fails there leaves
  // the session as it was.
  async function logOut({ request, response }: Visit, token: string): Promise<void> {
    await readJson(request, 1024);
    sessions.revoke(token);
    streams.signedOut(token);
    control.signedOut(token);
    response.setHeader('Set-Cookie', cookieOf('', 0));
    answerJson(response, 200, { ok: true });
  }

  async function sendView({ request, response }: Visit, token: string): Promise<void> {
    const isPacked = takesBrotli(request);
    const view = Buffer.concat(await snapshot());
    const body = isPacked ? await pack(view) : view;
    // The session may have ended while the view was made and packed. `serve` does not ask again
    // for this route, since nothing is returned to it.
    control.requireSession(token);
    // Set only after the check, because a refusal goes out on this same response and is not
    // packed.
    if (isPacked) response.setHeader('Content-Encoding', 'br');
    answerJson(response, 200, body);
  }

  /** Answers what anybody may ask. False when the request is for somebody who has signed in. */
  async function serveOpenly(visit: Visit): Promise<boolean> {
    const { method, path, response } = visit;
    // Files come first, so every GET passes through here, `/session` and `/blob/` too, and goes on
    // only when `serveFile` has not answered.
    if (method === 'GET' && (await serveFile(fs, folders.application, visit))) return true;
    if (method === 'GET' && path === '/health') {
      const ok = host.ready();
      answerJson(response, ok ? 200 : 503, { ok, version: 1 });
      return true;
    }
    if (method !== 'POST' || path !== '/login') return false;
    await logIn(visit);
    return true;
  }

  /** What a route answers; undefined when it has done so by itself. */
  async function answerFor(visit: Visit, token: string, csrf: string): Promise<object | undefined> {
    const { request, method, path } = visit;
    // Wakes the streams only after the work has succeeded; a failure skips that and goes up to the
    // `catch` of the server.
    const thenWake = async (answer: Promise<object>) => {
      const value = await answer;
      streams.wake();
      return value;
    };
    switch (`${method} ${path}`) {
      case 'GET /session': {
        const { fence, controller } = control.state();
        // The token comes from the session itself, so a page that was loaded anew gets back what
        // its POST requests must carry.
        return { uid: ownerUid, csrf, epoch: epoch(), fence, controller };
      }
      case 'GET /snapshot':
        return void (await sendView(visit, token));
      case 'GET /events':
        return void streams.open(visit, token);
      case 'POST /logout':
        return void (await logOut(visit, token));
      case 'POST /control':
        return recovery.control(request, token);
      case 'POST /receipt':
        return recovery.receipt(request, token);
      case 'POST /stop':
        return recovery.stop(request, token);
      case 'POST /reconcile':
        return recovery.reconcile(request, token);
      case 'POST /execution-recovery': {
        // This goes out here, because the check of the session would refuse it now.
        answerJson(visit.response, 200, await recovery.retry(request, token));
        return undefined;
      }
      case 'POST /command':
        return thenWake(
          timeCommand(
            diagnostics,
            visit,
            () => sessions.get(token) !== null,
            (timing) => inputs.command(request, token, timing),
          ),
        );
      case 'POST /native': {
        const { answer, isListing } = await inputs.native(request, token);
        // A listing does not go through the journal as an operation, so there is nothing new to
        // wake the watchers for.
        if (!isListing) streams.wake();
        return answer;
      }
      case 'POST /upload':
        return thenWake(inputs.upload(request, token));
      case 'POST /viewport':
        return inputs.viewport(request, token);
      default:
        // These paths end in a part that varies, as in `GET /blob/abc`, so no `case` can match
        // them whole.
        if (method === 'GET' && path.startsWith('/blob/')) return void sendImage(visit, images);
        if (method === 'GET' && path.startsWith('/resource/')) return void sendResource(fs, visit, resources);
        if (method === 'GET' && path.startsWith(BACKUPS)) return void sendBackup(fs, visit, backups);
        return refuse(404, 'No encontrado');
    }
  }

  // The order matters: open routes first, then the session, then for a POST its token against
  // forgery, and only then the route. `refuse` must throw, because after the second one the code
  // simply goes on.
  async function serve(request: IncomingMessage, response: ServerResponse, token: string | undefined): Promise<void> {
    const visit = receive(request, response, home);
    if (await serveOpenly(visit)) return;
    const session = sessions.get(token);
    if (!token || !session) return refuse(401, 'Inicia sesión');
    if (visit.method === 'POST') {
      if (!sessions.isOwnRequest(session, request.headers['x-csrf-token'])) refuse(403, 'CSRF rejected');
      control.requireSession(token);
    }
    const answer = await answerFor(visit, token, session.csrfValue);
    if (answer === undefined) return;
    // Asked again because the route may have waited long: whoever was signed out meanwhile does
    // not get the answer.
    control.requireSession(token);
    answerJson(response, 200, answer);
  }

  const server = createServer(TIMEOUTS, (request, response) => {
    const token = tokenOf(request);
    // Taken on arrival, so that a failure can later tell a session that ended during the request
    // from a visitor who never had one.
    const isIn = sessions.get(token) !== null;
    // A stranger who goes on sending after his answer would keep the application from its work.
    if (!isIn) response.shouldKeepAlive = false;
    // `serve` is async, so even what `receive` throws at once arrives in this `catch`. Refusals
    // are ordinary answers and are not logged.
    serve(request, response, token).catch((failure) => {
      if (!(failure instanceof HttpFailure)) logError(`web request failed: ${String(failure)}`);
      // What is still to come is read away, so that the browser hears the answer.
      request.resume();
      answerFailure(response, failure, isIn && !sessions.get(token));
    });
  });

  const stopLooking = clock.every(waits.snapshot, () => void streams.flush());
  const stopBeating = clock.every(waits.heartbeat, () => {
    void control.expire();
    streams.beat();
  });

  return {
    server,
    journal,
    resourceFor: (file) => `/resource/${resources.issue(file)}`,
    // A getter, so that a caller reads the present epoch after a reset and not the one from the
    // start.
    get epoch() {
      return journal.epoch;
    },
    resetEpoch() {
      journal.epoch = randomToken();
      control.dropAll();
      return journal.epoch;
    },
    close() {
      // The timers stop first, so that neither a flush nor a beat comes upon streams that are
      // already closed.
      stopLooking();
      stopBeating();
      // What still waits in the journal must not reach a page that is closing.
      control.dropAll();
      images.clear();
      streams.close();
      backups.close();
      diagnostics?.close();
      server.close();
      // `server.close` only stops new connections and waits for the open ones, and an event stream
      // could stay open for long. `attempt` keeps a failure here from reaching the caller.
      attempt(() => server.closeAllConnections());
    },
  };
}
