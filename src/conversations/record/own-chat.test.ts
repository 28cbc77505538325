/*
 * Stops a chat at 40 successive points while it handles two messages, then lets a second page on
 * the same disk finish the work.
 */
import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { openOwnChat } from '../../../test/own-chat.ts';
import { memoryStorage } from '../../../test/runner.ts';
import { storedLoopChat } from '../../loops/agent/host.ts';
import { storedManagerChat } from '../../manager/chat/host.ts';

test.each([
  ['the manager', { stored: storedManagerChat, mode: 'manager' as const }],
  ['the loop agent', { stored: storedLoopChat }],
])('each message to %s is answered once and in its order, wherever the page is killed', async (_who, chat) => {
  for (let changes = 0; changes < 40; changes++) {
    const disk = memoryStorage();
    const first = openOwnChat({ disk, ...chat });
    await first.say('Uno');
    await first.say('Dos');
    first.life.changes = changes;
    await first.asked[0]?.answer('Hecho uno');
    await first.clock.advance(5000);

    // The new clock starts where the first stopped, so times already on disk never lie in its
    // future.
    const next = openOwnChat({ disk, ...chat, clock: manualClock(first.clock.now()) });
    await next.resume();
    // The length is read anew each round, because an answer may lead to another request.
    for (let at = 0; at < next.asked.length; at++) {
      await next.asked[at]?.answer('Hecho');
      await next.clock.advance(2000);
    }
    // Either page may have given the first answer, so both wordings count.
    const said = next.said().map((text) => text.replace(' uno', ''));
    expect(said, `killed after ${changes} changes`).toEqual(['Uno', 'Hecho', 'Dos', 'Hecho']);
  }
});
