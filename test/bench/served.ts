// The application on a server, behind a proxy, with a second browser.
import type { Page } from 'playwright-core';
import type { Conversation } from '../../src/conversations/records.ts';
import type { Spaces } from '../desk.ts';
import type { Kit } from '../kit.ts';
import { freePort, openTab, prepareServer, startBrowser, startProxy } from '../web.ts';
import type { World } from '../world.ts';
import { deskWith, type Running, whileRunning } from './window.ts';

export interface Served extends Running {
  /** What has gone over the line to the browsers, by path. */
  sent: Record<string, number>;
  openTab(): Promise<Page>;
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
  const { origin, sent, stop } = await startProxy(kit, port);
  const browser = await startBrowser(kit);
  try {
    const env = await prepareServer(world, origin, port);
    return await whileRunning(kit, world, env, (app) =>
      work({ ...app, sent, openTab: () => openTab(browser, origin) }),
    );
  } finally {
    await browser.close();
    stop();
  }
}
