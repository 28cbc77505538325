// Passes over shared chats in which nobody has said anything.
import { writeFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { systemClock } from '../../src/base/clock.ts';
import { MiB } from '../../src/base/sizes.ts';
import type { ChatMessage, Conversation } from '../../src/conversations/records.ts';
import { createShareable, SHARE_MAX_MSGS } from '../../src/sharing/chats/messages.ts';
import type { ChatShareRecord } from '../../src/sharing/records.ts';
import { storageLogOf } from '../../src/shell/main/storage.ts';
import type { Kit } from '../kit.ts';
import type { World } from '../world.ts';
import { messageAt } from './conversations.ts';
import { besideLimit, type Figure, median } from './figures.ts';
import { serveShares, USER } from './share-routes.ts';
import { inWindow } from './window.ts';

const CHATS = 10;
/** The others are closed. */
const OPEN = 5;
/** More than travel, so that each pass has to find out what does. */
const MESSAGES = SHARE_MAX_MSGS + 200;
/**
 * The messages that travel come to about 1.5 MiB for each chat. The rest of `MESSAGES` comes on
 * top of that.
 */
const SIZE = (1.5 * MiB) / SHARE_MAX_MSGS;
const PASSES = 20;
/** One frame. */
const LIMIT_MS = 16;

function chatAt(place: number): Conversation & { messages: ChatMessage[] } {
  const messages = Array.from({ length: MESSAGES }, (_, at): ChatMessage => {
    const { content, ...message } = messageAt(at);
    // Repeated until it is at least `SIZE` long, then cut to 120 less. With a `SIZE` of 5000, a
    // text of 400 is repeated 13 times to 5200 and cut to 4880. An empty text would make `repeat`
    // throw.
    const long = content.repeat(Math.ceil(SIZE / content.length));
    return { ...message, content: long.slice(0, SIZE - 120), _mid: `m${at}` };
  });
  return { id: `chat${place}`, title: `Chat ${place}`, messages };
}

/**
 * The service starts out with what the application's own `createShareable` makes of the same
 * messages, under the chat's id and at revision 1. `putShares` has to write the same id and
 * revision, or the two sides would not begin in agreement.
 */
async function startService(chats: ReturnType<typeof chatAt>[]) {
  const service = await serveShares();
  const shareableMsgs = createShareable((content) => content, systemClock);
  for (const { id, title, messages } of chats) {
    const shared = { title, messages: await shareableMsgs(messages), ctx: null, rev: 1 };
    service.state.chats.set(id, { owner: USER.email, members: [USER.email], inbox: [], ...shared });
  }
  return service;
}

/** What a user finds who shared all of them. */
function putShares({ profile }: World, chats: Conversation[]): void {
  const recordOfShare = (shareId: string): ChatShareRecord => ({ shareId, members: [], rev: 1, owner: true });
  const shares = Object.fromEntries(chats.map(({ id }) => [id, recordOfShare(id)]));
  const stored = { zuvShares: JSON.stringify(shares), shareUnitProjectV1: '1' };
  // The log holds one JSON pair of key and value on each line, such as
  // `["shareUnitProjectV1","1"]`. The values are strings, so the shares are JSON within JSON.
  const lines = Object.entries(stored).map((entry) => `${JSON.stringify(entry)}\n`);
  writeFileSync(storageLogOf(profile), lines.join(''));
}

/** The longest time in which each pass let nothing else happen in the page. */
const standstills = (page: Page) =>
  page.evaluate(async (passes) => {
    // Each message posts the next one, so the gap between two shows how long the page was kept
    // from its other tasks. Messages at 100 and 130 ms mean a hold of 30. Nested timers would not
    // do, as browsers stretch them to 4 ms or more.
    const { port1, port2 } = new MessageChannel();
    let last = performance.now();
    let longest = 0;
    port1.onmessage = () => {
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
      port2.postMessage(0);
    };
    port2.postMessage(0);
    const times: number[] = [];
    for (let pass = 0; pass < passes; pass++) {
      await new Promise((later) => setTimeout(later, 200));
      // Reset after the pause, so that whatever held the page between two passes is not charged to
      // the next one.
      longest = 0;
      await window.zuv.shareSyncNow();
      times.push(longest);
    }
    port1.close();
    return times;
  }, PASSES);

export async function benchSharing(kit: Kit): Promise<Figure[]> {
  const chats = Array.from({ length: CHATS }, (_, place) => chatAt(place));
  const { asked, env, close } = await startService(chats);
  const times = await inWindow(
    kit,
    { uno: chats.slice(0, OPEN).map(({ id }) => id) },
    chats,
    ({ page }) => standstills(page),
    (world) => {
      // Both must be in place before the application starts: the environment leads it to the local
      // service, and the storage log tells it that the chats are shared.
      Object.assign(world.env, env);
      putShares(world, chats);
    },
  );
  close();
  const uploads = asked.filter((route) => route === '/share/put').length;
  return [
    besideLimit(`page held, ${CHATS} quiet shared chats`, median(times), LIMIT_MS),
    {
      name: `uploads in ${PASSES} passes`,
      unit: '',
      value: uploads,
      yardstick: { name: 'questions', value: asked.length },
    },
  ];
}
