// Random days of people who write "continúa" and its like, at the computer and on a phone. What their word starts is told
// from what has happened, and not from the chat: the oldest work that was left since the last that was finished, else none.
import { expect, test } from 'vitest';
import { newWorld, openPage } from '../../../test/phones.ts';
import { randomFrom } from '../../../test/random.ts';
import { openRunner, restart } from '../../../test/runner.ts';
import { HOUR, MINUTE } from '../../base/durations.ts';
import type { FailedTurn } from '../../turns/records.ts';

const PEOPLE = 40;
const DAYS = 14;
const WORDS = ['continúa', 'sigue', 'dale', 'Adelante', 'go on', 'Reintenta', 'sigue, porfa'];
const ACTED = { actions: ['Running: rm -r datos'], safeToReplay: false as const };
const FAILURES: [error: string, more: Partial<FailedTurn>][] = [
  ["You've hit your token limit — resets in 5 min", ACTED],
  ['Sin permiso', { ...ACTED, lasting: true }],
  ['Sin sesión', { ...ACTED, authRequired: true }],
];

interface Work {
  text: string;
  isPhone: boolean;
  state: 'begun' | 'done' | 'failed' | 'stopped';
  /** Which stop has ended it. */
  stop?: number;
  at: number;
}

/** What a "continue" takes up now, the first thing first. `questions`: how often its user has asked since. */
function expected(works: readonly Work[], now: number, questions: number): string[] {
  const [lastEnd] = works.toSorted((a, b) => b.at - a.at);
  if (lastEnd?.state === 'done') return [];
  const doneAt = works.findLastIndex(({ state }) => state === 'done');
  const isSince = ({ at }: Work, place: number) => place > doneAt || at > (works[doneAt]?.at ?? 0);
  const left = works.filter(
    (work, place) => work.state !== 'done' && isSince(work, place) && now - work.at < 12 * HOUR,
  );
  // What was stopped before the last of them was passed over, and any stop once he has gone on to talk.
  const since = left.at(-1)?.stop ?? Number.POSITIVE_INFINITY;
  const isMeant = ({ state, stop = 0 }: Work) => state === 'failed' || (questions < 2 && stop >= since);
  return left.filter(isMeant).map(({ text }) => text);
}

interface Desk {
  write(text: string, isPhone: boolean): Promise<unknown>;
  answer(text: string, hasActed: boolean): Promise<unknown>;
  fail(error: string, more: Partial<FailedTurn>): Promise<unknown>;
  stop?(): Promise<unknown>;
  reopen?(): Promise<unknown>;
  pass(ms: number): Promise<unknown>;
  /** How long its user is away. */
  pauses: readonly number[];
  now(): number;
  /** The tasks of the turn that runs. */
  running(): string[] | undefined;
}

async function live(seed: number, desk: Desk, hasPhone: boolean): Promise<string[]> {
  const { below, pick } = randomFrom(seed);
  const faults: string[] = [];
  const works: Work[] = [];
  let hasShown = false;
  let lastWordAt = 0;
  let stops = 0;
  let questions = 0;

  /**
   * The agent answers, and its user has not waited for that. His word is for that work: it takes up nothing that he had
   * stopped and, if the agent has acted, nothing that had failed.
   */
  async function insist(isPhone: boolean, hasActed: boolean): Promise<void> {
    const word = pick(WORDS);
    hasShown ||= isPhone;
    await desk.pass(1000);
    await desk.write(word, isPhone);
    await desk.pass(1000);
    await desk.answer('Hecho.', hasActed);
    for (let begun = desk.running(); begun; begun = desk.running()) {
      const text = String(begun);
      const work = works.findLast((one) => one.text === text && one.state !== 'done');
      if (text !== word && (hasActed || work?.state !== 'failed'))
        faults.push(`"${word}" started "${text}" behind other work`);
      await desk.answer('Hecho.', true);
      questions = 0;
      lastWordAt = desk.now();
      if (work) Object.assign(work, { state: 'done', at: lastWordAt });
      else works.push({ text, isPhone, state: 'done', at: lastWordAt });
    }
  }

  /** The agent ends what it works on, in whatever way. */
  async function end(work: Work, ways = desk.stop ? 8 : 7): Promise<void> {
    const way = below(ways);
    if (way < 4) {
      await desk.answer(pick(['Hecho.', 'Hecho. ¿Lo publico?', 'Hecho. Si quieres, sigo con el resto.']), way > 0);
      work.state = 'done';
    } else if (way < 7) {
      await desk.fail(...pick(FAILURES));
      work.state = 'failed';
    } else {
      await desk.stop?.();
      stops++;
      // It holds whatever was left before, too.
      for (const one of works)
        if (one.state === 'begun' || one.state === 'failed') Object.assign(one, { state: 'stopped', stop: stops });
    }
    questions = 0;
    lastWordAt = work.at = desk.now();
    hasShown ||= work.isPhone;
    await desk.pass(1000);
  }

  async function begin(text: string, isPhone: boolean, ways?: number): Promise<void> {
    const work: Work = { text, isPhone, state: 'begun', at: desk.now() };
    works.push(work);
    if (below(4) > 0) return end(work, ways);
    work.state = 'done';
    await insist(isPhone, below(2) === 0);
  }

  async function goOn(): Promise<void> {
    const isPhone = hasPhone && below(2) === 0;
    // On a phone its user knows of what it has shown. As long as that is nothing, he knows the computer.
    const known = works.filter((work) => work.isPhone || !(isPhone && hasShown));
    const due = expected(known, lastWordAt, questions);
    const word = pick(WORDS);
    await desk.write(word, isPhone);
    if (due.length === 0) {
      if (String(desk.running()) !== word) faults.push(`"${word}" started "${desk.running()}" unasked`);
      // From two places, the same word could fail twice.
      return begin(word, isPhone, hasPhone ? 4 : undefined);
    }
    for (const text of due) {
      if (String(desk.running()) !== text) faults.push(`"${word}" started "${desk.running()}", not "${text}"`);
      const work = works.findLast((one) => one.text === text);
      if (!work) return;
      Object.assign(work, { state: 'begun', stop: undefined, isPhone: work.isPhone || isPhone });
      await end(work);
      if (work.state !== 'done') return;
    }
  }

  async function ask(): Promise<void> {
    const isPhone = hasPhone && below(2) === 0;
    hasShown ||= isPhone;
    await desk.write('¿Qué ha pasado?', isPhone);
    if (below(4) === 0) return insist(isPhone, false);
    questions++;
    await desk.answer(pick(['Nada más.', 'Quedó a medias. ¿Sigo?']), false);
    lastWordAt = desk.now();
    await desk.pass(1000);
  }

  for (let step = 0; step < DAYS && faults.length === 0; step++) {
    await desk.pass(pick(desk.pauses));
    const way = below(10);
    if (way < 4) {
      const isPhone = hasPhone && below(2) === 0;
      const text = `tarea ${step}`;
      await desk.write(text, isPhone);
      if (String(desk.running()) !== text) faults.push(`"${text}" started "${desk.running()}"`);
      await begin(text, isPhone);
    } else if (way < 8) await goOn();
    else if (way < 9) await ask();
    else await desk.reopen?.();
    if (desk.running()) faults.push(`"${desk.running()}" started by itself`);
  }
  return faults;
}

function openChat(): Desk {
  const first = openRunner({ outcome: {} });
  for (const part of [first.runner.failures, first.runner.limits, first.runner.watches]) part.start();
  let page: Pick<typeof first, 'runner' | 'clock' | 'asked' | 'write' | 'storage'> = first;
  let chat = first.chat();
  return {
    write: (text) => page.write(chat, text),
    answer: (text, hasActed) => page.asked.at(-1)?.answer(text, hasActed ? ACTED : {}) ?? Promise.resolve(),
    fail: (error, more) => page.asked.at(-1)?.fail(error, more) ?? Promise.resolve(),
    async stop() {
      page.runner.stops.markUserStopped(chat.host);
      await page.asked.at(-1)?.answer('', { aborted: true, abortReason: 'lo detuviste tú', ...ACTED });
    },
    async reopen() {
      const next = restart(page, chat, { outcome: {} });
      page = next;
      chat = next.chat;
    },
    // The computer sleeps at night.
    async pass(ms) {
      page.clock.setNow(page.clock.now() + Math.max(ms - MINUTE, 0));
      await page.clock.advance(Math.min(ms, MINUTE));
    },
    pauses: [MINUTE, MINUTE, HOUR, 5 * HOUR, 14 * HOUR, 50 * HOUR],
    now: () => page.clock.now(),
    running: () => (chat.panel.busy ? chat.panel._turnTaskUsers?.map(({ content }) => content) : undefined),
  };
}

async function openManager(): Promise<Desk> {
  const page = await openPage(newWorld());
  return {
    write: (text, isPhone) => (isPhone ? page.say(text) : page.write(text)),
    answer: (text, hasActed) => page.reply(text, hasActed ? ACTED : {}),
    fail: (error, more) => page.asked.at(-1)?.fail(error, more) ?? Promise.resolve(),
    pass: page.pass,
    pauses: [MINUTE],
    now: () => page.chat.host.history().at(-1)?.ts ?? 0,
    running: () => (page.chat.panel.busy ? page.chat.panel._turnTaskUsers?.map(({ content }) => content) : undefined),
  };
}

test.each([
  ['in a chat', false],
  ['at the manager, from a phone and the computer in turn', true],
])('"continúa" starts nothing twice and nothing unasked, %s', async (_where, hasPhone) => {
  const faults: string[] = [];
  for (let seed = 1; seed <= PEOPLE; seed++) {
    const found = await live(seed, hasPhone ? await openManager() : openChat(), hasPhone);
    faults.push(...found.map((fault) => `${seed}: ${fault}`));
  }
  expect(faults).toEqual([]);
});
