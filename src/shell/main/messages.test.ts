import * as fs from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { PageStorage } from '../page-storage.ts';
import { encode } from '../values.ts';
import type { Sender } from '../window.ts';
import { ANSWER_PIECE, Mark } from '../wire.ts';
import { createMessages } from './messages.ts';
import type { Session } from './pipe.ts';
import type { World } from './world.ts';

// A page that seems silent during its last save is stopped in the middle of it.
test.each(['call-by-worker', 'call-by-address'])('a page that takes a long answer is not silent: %s', async (kind) => {
  const call = () => 'x'.repeat(20 * ANSWER_PIECE);
  const receiver = { call, invoke: call, send: call };
  const messages = createMessages({
    fs,
    profile: '',
    storage: {} as PageStorage,
    receiver,
    sender: () => ({}) as Sender,
  });
  const secret = messages.key.repeat(2);
  const underWay: (() => void)[] = [];
  const worker = { send: () => new Promise<void>((take) => underWay.push(take)) } as unknown as Session;
  messages.take(`${secret}${Mark.hello}blob:worker`, {} as World);
  messages.workerStarted('blob:worker', worker);
  messages.take(secret + Mark.last + encode([kind, 'application', 1, 'load', []]).text, undefined);

  const before = messages.heard();
  if (kind === 'call-by-address') await messages.answer(`${secret}1`);
  else (await vi.waitUntil(() => underWay[0], 15_000))();
  await expect.poll(messages.heard).toBeGreaterThan(before);
});
