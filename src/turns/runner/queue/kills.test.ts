// The page dies after each of its effects in turn, and another one goes on with what it left.
import { expect, test } from 'vitest';
import { emptyWorld, openMortalPage, type World } from '../../../../test/mortal-page.ts';
import { lastIsUnanswered } from '../../../conversations/unanswered.ts';

/** A page of which only the first effects reach storage and disk. */
function openPage(world: World, effects = Number.POSITIVE_INFINITY) {
  const page = openMortalPage(world);
  const { life, chat } = page;
  life.effects = effects;
  const isOver = () => life.effects <= 0;

  /** The agent answers whatever it is asked, until there is nothing left to do. */
  async function work(): Promise<void> {
    const { runner, asked, clock } = page;
    if (lastIsUnanswered(chat.panel.history)) runner.runs.start(chat.host, { automatic: true });
    for (let at = 0; !isOver(); at++) {
      await clock.advance(0);
      await runner.queue.panelDrainOne(chat.host);
      await clock.advance(0);
      const turn = asked[at];
      if (!turn) return;
      await turn.answer('R');
    }
  }
  return { ...page, isOver, work };
}

type Page = ReturnType<typeof openPage>;

interface Scene {
  /** What the user does while the agent works on "uno", and "dos" and "tres" wait. */
  act?(page: Page): void;
  /** What the user writes to the next page. */
  next?: string;
}

const SCENES: Record<string, Scene> = {
  'only waits': {},
  'steers the last one': {
    act({ chat, runner }) {
      const [, last] = chat.panel.queue;
      if (last) runner.queue.steerNow(chat.host, last.msg);
    },
  },
  'stops the chat as its last task is saved': {
    act({ chat: { host }, runner }) {
      const { saveProven } = host;
      host.saveProven = (proof) => {
        const saving = saveProven(proof);
        if (proof.messages?.some(({ text }) => text === 'tres')) runner.stops.markUserStopped(host);
        return saving;
      };
    },
    next: 'fin',
  },
};

/** Answers whether the page lived to its end. */
async function live({ act, next }: Scene, lifetime: number): Promise<boolean> {
  const world = emptyWorld();
  const page = openPage(world, lifetime);
  const written: string[] = [];
  for (const text of ['uno', 'dos', 'tres']) {
    if (page.isOver()) break;
    await page.write(page.chat, text);
    written.push(text);
  }
  if (!page.isOver()) act?.(page);
  await page.work();
  const nextPage = openPage(world);
  if (next) {
    await nextPage.write(nextPage.chat, next);
    written.push(next);
  }
  await nextPage.work();

  const messages = world.chats.get('c1')?.messages ?? [];
  const texts = messages.filter(({ _hidden }) => !_hidden).map(({ content }) => content);
  const isSteered = texts.indexOf('tres') === 1;
  // The first word after a stop goes ahead of what the stop took back.
  const isFirst = next && texts.indexOf(next) < texts.indexOf('tres');
  const expected = isFirst ? ['uno', 'dos', next, 'tres'] : written;
  expect(texts.filter((text) => text !== 'R')).toEqual(isSteered ? ['uno', 'tres', 'dos'] : expected);
  // A steer goes to the turn that it finds, and shares its answer.
  expect(texts.join(' ')).toMatch(isSteered ? /^uno tres R .*dos R$/ : /^(?:\w{3,} R ?)+$/);
  return !page.isOver();
}

test.each(Object.entries(SCENES))(
  'whenever the page dies for a user who %s, each message is answered once, in order',
  async (_name, scene) => {
    let lifetime = 1;
    while (!(await live(scene, lifetime))) lifetime++;
    expect(lifetime).toBeGreaterThan(10);
  },
);
