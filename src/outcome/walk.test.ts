// Whatever an agent answers and its user does, in whatever order, and wherever its page dies: no word is lost, nothing is
// done twice, a stop holds, and the chat comes to rest.
import { expect, test } from 'vitest';
import { manualClock } from '../../test/clock.ts';
import { emptyWorld, openMortalPage } from '../../test/mortal-page.ts';
import { randomFrom } from '../../test/random.ts';
import { HOUR } from '../base/durations.ts';
import { STEER_REASON } from '../turns/runner/queue/waiting.ts';
import { esSoloSigue, isVisible } from './tasks/kinds.ts';

const WALKS = 24;
const STEPS = 25;
/** Three tries, and as many once the long plan of the task was pushed on. */
const TURNS_MAX = 6;

const FULL = '@@ZUV:progreso:300/300@@';
const FALSE = '# I have edited the file.';
/** "#" is a word that no other reply has. */
const REPLIES = [
  `# ${FULL}`,
  `# ${FULL}`,
  `# @@ZUV:rename_chat:#@@ ${FULL}`,
  '# @@ZUV:progreso:100/300@@',
  '# @@ZUV:progreso:200/300@@',
  '#',
  '# @@ZUV:await_user:Which colour do you want?@@',
  FALSE,
  '# Te avisaré cuando termine',
  '# Connection closed mid-response.',
  '✓',
];

/** Answers what went wrong. */
async function walk(seed: number): Promise<string[]> {
  const { below: number, pick: one } = randomFrom(seed);
  const world = emptyWorld();
  const faults: string[] = [];
  const written: string[] = [];
  const answered = new Set<string>();
  /** What the agent did: each word that must stay, and each order that was carried out. */
  const said: string[] = [];
  const done: string[] = [];
  let words = 0;
  let isStopped = false;

  function openPage() {
    world.clock = manualClock(world.clock.now());
    const rename = {
      names: ['rename_chat'],
      run: (text: string) =>
        text.replace(/@@ZUV:rename_chat:(\w+)@@/, (_order, word) => {
          page.act(() => done.push(word));
          return '';
        }),
    };
    const page = openMortalPage(world, { outcome: {}, directives: [rename] });
    const { failures, limits, watches } = page.runner;
    for (const part of [failures, limits, watches]) part.start();
    return { ...page, seen: 0 };
  }
  let page = openPage();

  /** What has begun and ended since the last look. */
  function look(): void {
    const { history, _turnTaskUsers: tasks = [] } = page.panel;
    const isResumed = esSoloSigue(history.findLast(isVisible) ?? { role: 'user', content: '' });
    if (page.asked.length > page.seen) {
      if (isStopped) faults.push('a stopped chat went on');
      for (const { content } of tasks) {
        if (isResumed) answered.delete(content);
        else if (answered.has(content)) faults.push(`"${content}" was done again`);
      }
    }
    page.seen = page.asked.length;
    for (const { content, _taskPending } of world.chats.get('c1')?.messages ?? []) {
      if (_taskPending === false && written.includes(content)) answered.add(content);
    }
  }

  async function say(text: string): Promise<void> {
    isStopped = false;
    await page.write(page.chat, text);
  }
  async function order(text: string): Promise<void> {
    written.push(`${text} ${written.length}`);
    await say(written.at(-1) ?? '');
  }
  async function reply(text: string): Promise<void> {
    if (!page.panel.busy) return;
    const word = `palabra${++words}x`;
    // A false claim goes with its draft.
    if (text.includes('#') && text !== FALSE) said.push(word);
    await page.reply(text.replaceAll('#', word));
  }
  async function abort(abortReason: string): Promise<void> {
    if (page.panel.busy) await page.asked.at(-1)?.answer('', { aborted: true, abortReason });
  }

  const moves: (() => unknown)[] = [
    () => order('Pinta'),
    () => order('Revisa 300 fichas'),
    () => say('sigue'),
    () => say('La respuesta es azul'),
    ...Array.from({ length: 6 }, () => () => reply(one(REPLIES))),
    () => page.clock.advance(one([100, 10_000, HOUR])),
    async function steer() {
      const [next] = page.panel.queue;
      if (!next) return;
      isStopped = false;
      page.runner.queue.steerNow(page.host, next.msg);
      await abort(STEER_REASON);
    },
    async function stop() {
      isStopped = true;
      page.runner.stops.markUserStopped(page.host);
      await abort('lo detuviste tú');
    },
    async function die() {
      page.life.effects = number(8);
      await reply(one(REPLIES));
      await page.clock.advance(10_000);
      page = openPage();
      await page.resume();
    },
  ];
  for (let step = 0; step < STEPS; step++) {
    await page.clock.advance(7);
    await one(moves)();
    await page.clock.advance(0);
    look();
  }

  const usual = one(REPLIES);
  const open = page.panel.queue.length + page.panel.history.filter(isVisible).length;
  const before = page.asked.length;
  for (let rests = 0; rests < 3 && page.asked.length - before <= TURNS_MAX * open; rests++) {
    if (page.panel.busy) rests = 0;
    await reply(usual);
    await page.clock.advance(HOUR / 2);
    look();
  }
  const { history, queue, busy } = page.panel;
  if (busy || page.asked.length - before > TURNS_MAX * open) faults.push(`no rest after "${usual}"`);
  const shown = [...history, ...queue.map(({ msg }) => msg).filter((msg) => !history.includes(msg))];
  const times = (text: string) => shown.filter(({ content }) => content === text).length;
  faults.push(
    ...written.filter((text) => times(text) !== 1).map((text) => `"${text}" stands there ${times(text)} times`),
  );
  faults.push(
    ...said.filter((word) => !history.some(({ content }) => content.includes(word))).map((word) => `${word} is lost`),
  );
  faults.push(...done.filter((word, at) => done.indexOf(word) < at).map((word) => `order ${word} ran twice`));
  return faults;
}

test('no word is lost, nothing is done twice, a stop holds, and the chat comes to rest', async () => {
  const walks = await Promise.all(Array.from({ length: WALKS }, async (_, seed) => [seed, ...(await walk(seed))]));
  expect(walks.filter((faults) => faults.length > 1)).toEqual([]);
});
