// How soon the manager's agent begins on a message from a phone, beside one that is written in its chat.
import { setTimeout as pause } from 'node:timers/promises';
import { sha256OfText } from '../../src/base/sha256.ts';
import type { Kit } from '../kit.ts';
import { type Figure, median } from './figures.ts';
import { serveShares } from './share-routes.ts';
import { inWindow, type Running } from './window.ts';

const TURNS = 11;
const BETWEEN_TURNS = 300;
const CHAT = '42';

/**
 * Milliseconds since the epoch, with fractions, so that they can be set against times taken in
 * another process.
 */
const now = () => performance.timeOrigin + performance.now();

type Service = Awaited<ReturnType<typeof serveShares>>;

async function measureTurns({ page, world }: Running, { state, answered }: Service) {
  world.claude.always('reply');
  const { apiKey } = await page.evaluate(() => window.api.tgSet({ enabled: true }));
  const apiHash = sha256OfText(apiKey);
  // Ties the chat to the hash of the key; say sends its messages with the same pair.
  state.telegram.links.set(CHAT, apiHash);
  await page.keyboard.press('Control+1');
  const replies = page.locator('#zuvChatMsgs > .msg.assistant');

  /** From `begin`, which answers its time, to the start of the CLI. */
  async function timeOf(begin: () => Promise<number>): Promise<number> {
    // Counted before the message goes out, as the wait ends when there is one reply more. By then
    // the turn has run, so the last run on record is the one that this message began.
    const before = await replies.count();
    const began = await begin();
    while ((await replies.count()) === before) await pause(20);
    await pause(BETWEEN_TURNS);
    return (world.claude.runs('turn').at(-1)?.startedAt ?? Number.NaN) - began;
  }

  async function press(): Promise<number> {
    await page.fill('#zuvAsk', 'Sigue');
    // Taken after the text is filled in, so only Enter and what follows it counts.
    const began = now();
    await page.press('#zuvAsk', 'Enter');
    return began;
  }

  /** The time until the next question to the relay is no part of it. */
  async function say(updateId: number): Promise<number> {
    state.telegram.waiting.push({ updateId, chatId: CHAT, text: 'Sigue', apiHash });
    for (;;) {
      // Other requests pass by until a poll carries this very message, and its time is the start.
      // The text for update 1 would also fit 10, but a higher number is not sent until the turn
      // before has ended.
      const { route, at, body } = await answered();
      if (route === '/share/telegram-poll' && body.includes(`"updateId":${updateId}`)) return at;
    }
  }

  const taken = { written: [] as number[], said: [] as number[] };
  // The turn number is also the update id, so no id comes twice. Both ways take turns within the
  // same window.
  for (let turn = 1; turn <= TURNS; turn++) {
    taken.written.push(await timeOf(press));
    taken.said.push(await timeOf(() => say(turn)));
  }
  return taken;
}

export async function benchPhones(kit: Kit): Promise<Figure[]> {
  const service = await serveShares();
  const { written, said } = await inWindow(
    kit,
    { uno: [null] },
    [],
    (app) => measureTurns(app, service),
    ({ env }) => Object.assign(env, service.env, { ZUV_TELEGRAM_BOT: 'https://telegram.example/bot' }),
  );
  service.close();
  return [
    {
      name: 'phone message to start of the CLI',
      unit: 'ms',
      value: median(said),
      yardstick: { name: 'Enter in the chat', value: median(written) },
      aimAbove: 200,
    },
  ];
}
