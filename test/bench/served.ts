// The application on a server, behind a proxy, with a second browser.
import type { Page } from 'playwright-core';
import type { Conversation } from '../../src/conversations/records.ts';
import type { Spaces } from '../desk.ts';
import type { Kit } from '../kit.ts';
import { freePort, type Line, openTab, prepareServer, startBrowser, startProxy } from '../web.ts';
import type { World } from '../world.ts';
import { deskWith, type Running, whileRunning } from './window.ts';

export interface Served extends Running {
  line: Line;
  /** What has gone over the line to the browsers, by path. */
  sent: Record<string, number>;
  openTab(): Promise<Page>;
}

/**
 * Playwright has the browser report whatever comes over the line. No user's browser does, and it makes a menu take three
 * times as long. There is no other way to it than through Playwright's own parts.
 */
async function stopReports(tab: Page): Promise<void> {
  const { delegate } = Reflect.get(tab, '_connection').toImpl(tab);
  await delegate._mainFrameSession._client.send('Network.disable');
}

export async function onServer<Result>(
  kit: Kit,
  spaces: Spaces,
  chats: Conversation[],
  work: (app: Served) => Promise<Result>,
  prepare: (world: World) => void = () => {},
): Promise<Result> {
  const world = deskWith(kit, spaces, chats);
  prepare(world);
  const port = await freePort();
  const { origin, line, sent, stop } = await startProxy(kit, port);
  const browser = await startBrowser(kit);
  async function openQuietTab(): Promise<Page> {
    const tab = await openTab(browser, origin);
    await stopReports(tab);
    return tab;
  }
  try {
    const env = await prepareServer(world, origin, port);
    return await whileRunning(kit, world, env, (app) => work({ ...app, line, sent, openTab: openQuietTab }));
  } finally {
    await browser.close();
    stop();
  }
}
