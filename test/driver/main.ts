// The application's main process for a scratch world: no network beyond this computer, and open to a test's orders.
import { connect } from 'node:net';
import { waits as accountsWaits } from '../../src/accounts/waits.ts';
import { nodeRelease } from '../../src/agents/main/programs/runtime/node-release.ts';
import { waits as agentsWaits } from '../../src/agents/waits.ts';
import { open, startBrowserEarly } from '../../src/app/main/opening.ts';
import { systemServices } from '../../src/app/main/services.ts';
import { assemble, runMain } from '../../src/app/main.ts';
import { waits } from '../../src/app/waits.ts';
import { messageOf } from '../../src/base/answer.ts';
import { type HttpsClient, type HttpsOpener, isLoopback } from '../../src/base/main/https.ts';
import { waits as relayWaits } from '../../src/relay/waits.ts';
import { waits as shellWaits } from '../../src/shell/main/waits.ts';
import { waits as updatesWaits } from '../../src/updates/waits.ts';
import { dataRoot } from '../../src/workspaces/main/index.ts';
import { testMachine } from '../machine.ts';
import { restUpkeep } from '../upkeep.ts';
import { type Order, onLine, writeLine } from './protocol.ts';

/**
 * This object is changed in place by the lines below, which must therefore run before it is spread
 * into `open`.
 */
const services = systemServices(__dirname);
// The service in memory has no certificate, and no setting names such an address.
services.endpoints.shareService ||= process.env.SHARE_STANDIN ?? '';
// Every build of the tests is of the same version.
services.version = process.env.VERSION_STANDIN ?? services.version;

/**
 * Throws before anything is sent, so a request to an outside host fails visibly in the code that
 * made it.
 */
function stayInside(address: URL): void {
  if (!isLoopback(address)) throw new Error(`${address} lies outside the scratch world`);
}

/**
 * Because the wrappers are async, a refused address reaches the caller as a rejected promise and
 * not as an exception from the call.
 */
const https: HttpsClient = async (request) => {
  stayInside(new URL(request.url));
  return services.https(request);
};

const openHttps: HttpsOpener = async (address, options) => {
  stayInside(address);
  return services.openHttps(address, options);
};

/** The port of the real one is fixed. */
const openUpdates: HttpsOpener = async (address, options) => {
  // The address is checked as the caller gave it; after that only its port changes, on the
  // caller's own `URL` object. Without `UPDATES_STANDIN` the port stays as it is.
  stayInside(address);
  address.port = process.env.UPDATES_STANDIN ?? address.port;
  return services.openUpdates(address, options);
};

/**
 * The wrappers follow the spread, so they take the place of the real clients, which they still
 * reach through `services`.
 */
const opening = open({ ...services, https, openHttps, openUpdates, machine: testMachine(services.folders.temp) });
const context = assemble(opening);

// Upkeep is put to rest unless a test asks for it, and before anything runs.
if (!process.env.ZUV_TEST_UPKEEP) restUpkeep(context);

/**
 * All that an order can get at. Its function arrives as text and has lost its imports, so a
 * module's value that a test needs has to be passed in here, such as the `waits` that tests
 * shorten before `run`.
 */
const insides = {
  context,
  control: opening.control,
  dataRoot,
  nodeRelease,
  waits: {
    ...{ app: waits, accounts: accountsWaits, agents: agentsWaits },
    ...{ relay: relayWaits, shell: shellWaits, updates: updatesWaits },
  },
  // The early browser start has to finish before `runMain` begins. `void` returns at once, so an
  // order that calls this is answered without waiting for the application.
  run: () => void startBrowserEarly(opening).then(() => runMain(context, process)),
};

/**
 * Taken from the object itself, so the steps that tests write are checked against what is really
 * handed over.
 */
export type Insides = typeof insides;

// With a driver the application does not start by itself: a test can first adjust `insides` and
// then order `run`. Without one it starts right away.
if (process.env.ZUV_DRIVER) {
  const socket = connect(process.env.ZUV_DRIVER);
  // Orders are not queued. One that waits does not hold up the next, and replies may leave in
  // another order, which is why each carries the `id` of its order.
  onLine<Order>(socket, async ({ id, source, argument }) => {
    try {
      // `return` turns the text of an arrow function into the function itself, which is then
      // called. For the source `({ dataRoot }) => dataRoot.zuvSkillsDir` the reply holds that
      // value. `await` covers steps that return a promise, and the value must survive JSON.
      writeLine(socket, { id, value: await new Function(`return ${source}`)()(insides, argument) });
    } catch (failure) {
      // Only the message crosses the line; the other end makes a new `Error` of it.
      writeLine(socket, { id, error: messageOf(failure) });
    }
  });
  // The test is gone.
  socket.on('close', () => context.shell.lifecycle.exit(1));
} else {
  insides.run();
}
