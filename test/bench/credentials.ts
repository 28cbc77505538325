// A pass over shared credentials that nobody has changed: how long it holds the main loop, and what it asks.
import type { Kit } from '../kit.ts';
import { type Figure, median } from './figures.ts';
import { watchMain } from './saving.ts';
import { PEER, serveShares } from './share-routes.ts';
import { inWindow, type Running } from './window.ts';

/**
 * Together 300 entries, each with the 446 characters of VALUE.
 */
const SHARES = 50;
const ENTRIES = 6;
const PASSES = 15;
/** Beside one for each share: three lists, the own keys, and those of three people. */
const OTHER_REQUESTS = 8;

const VALUE = `https://panel.example.org\nuser: ana\npassword: ${'x'.repeat(400)}`;

async function measurePasses(app: Running, asked: string[]) {
  const { page, main } = app;
  await page.evaluate(
    async ({ shares, entries, email, data }) => {
      for (let at = 0; at < shares; at++) {
        const project = `project ${at}`;
        for (let name = 0; name < entries; name++) await window.api.vaultSet(project, `entry ${name}`, data);
        await window.api.vaultShare(email, { kind: 'project', project });
      }
    },
    { shares: SHARES, entries: ENTRIES, email: PEER.email, data: VALUE },
  );
  const sync = () => page.evaluate(() => window.api.vaultSyncNow());
  // These passes go unmeasured, so that work left over from the new shares does not count as part
  // of a pass without changes.
  for (let settling = 0; settling < 3; settling++) await sync();
  const heldUp = await watchMain(app);
  const figures = { held: [] as number[], load: [] as number[], requests: [] as number[] };
  for (let pass = 0; pass < PASSES; pass++) {
    const before = asked.length;
    // The result is dropped: this call marks the start, and the one after the pass tells of the
    // time between them.
    await heldUp();
    await sync();
    figures.held.push(await heldUp());
    // The list grows with the requests that the service gets, so the difference belongs to this
    // pass. From 120 to 178 is 58, exactly the 50 shares and the 8 others allowed.
    figures.requests.push(asked.length - before);
    figures.load.push(
      await main(({ context }) => {
        // Timed inside the main process, so the way there and back is not part of the yardstick.
        const began = performance.now();
        context.stores.vault.loadVault();
        return performance.now() - began;
      }),
    );
  }
  return figures;
}

export async function benchCredentials(kit: Kit): Promise<Figure[]> {
  // The service must be up before the window, whose environment takes its settings from
  // service.env.
  const service = await serveShares();
  const { held, load, requests } = await inWindow(
    kit,
    { uno: [null] },
    [],
    (app) => measurePasses(app, service.asked),
    ({ env }) => Object.assign(env, service.env),
  );
  service.close();
  return [
    {
      name: `main loop, a pass over ${SHARES} shares`,
      unit: 'ms',
      value: median(held),
      yardstick: { name: 'the vault loaded once', value: median(load) },
      aim: 3,
    },
    {
      name: 'requests of that pass',
      unit: '',
      value: median(requests),
      yardstick: { name: 'shares', value: SHARES },
      aimAbove: OTHER_REQUESTS,
    },
  ];
}
