// Whatever happens to a chat, in whatever order: a stop holds until its user acts, and without one the chat comes to
// rest with an answer, or with a note that says why there is none.
import { expect, test } from 'vitest';
import { randomFrom } from '../../../../test/random.ts';
import { openRunner, restart } from '../../../../test/runner.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import { lastIsUnanswered } from '../../../conversations/unanswered.ts';
import type { FailedTurn } from '../../records.ts';
import type { RunnerPorts } from '../ports.ts';

const FAILURES: [error: string, more?: Partial<FailedTurn>][] = [
  ['El sistema cortó el proceso', { externalKill: true }],
  ['El sistema cortó el proceso', { externalKill: true, safeToReplay: false, actions: ['Creó a.ts'] }],
  ['Overloaded', { authRequired: true }],
  ['fetch failed: session expired'],
  ["You've hit your token limit — resets in 5 min"],
  ['codex exited 1: permission denied', { retryable: true }],
  ['The agent got stuck', { authRequired: true }],
  ['issue with the selected model'],
  ['Falta algo', { needsUser: true }],
  ['cupo', { cuentaSaturada: true }],
];
const PAUSES = [100, 1000, 10_000, MINUTE, 20 * MINUTE, HOUR];
const JUMPS = [5 * MINUTE, 9 * HOUR, -MINUTE, -26 * HOUR];

type Page = ReturnType<typeof restart>;

function reopen(before: Pick<Page, 'clock' | 'storage' | 'chat'>): Page {
  const api = {
    abort: (reqId: string, reason: string) =>
      void page.asked
        .find(({ request }) => request.reqId === reqId)
        ?.answer('', { aborted: true, abortReason: reason || null }),
    liveReqs: async () => [page.panel.reqId],
    subtaskEstimate: async () => ({ ok: true, text: 'STUCK' }),
    modelsFresh: async () => ({ ok: false }),
    usageGet: async () => ({}),
    cliUpdate: async () => ({ ok: true, after: '2.0.0' }),
  };
  const page: Page = restart(before, before.chat, { api: api as unknown as RunnerPorts['api'] });
  return page;
}

/** Answers what went wrong, with what had happened until then. */
async function walk(seed: number): Promise<string[]> {
  const { pick } = randomFrom(seed);
  const first = openRunner();
  let page = reopen({ ...first, chat: first.chat() });
  const happened: string[] = [];
  /** How many turns the page had begun when the user stopped the chat. */
  let stoppedAt: number | undefined;

  const events = {
    async write() {
      stoppedAt = undefined;
      await page.write(page.chat, `Encargo ${happened.length}`);
    },
    steer() {
      const [next] = page.panel.queue;
      if (!next || next._committing) return;
      stoppedAt = undefined;
      page.runner.queue.steerNow(page.host, next.msg);
    },
    async stop() {
      const { runner, host, panel, asked } = page;
      stoppedAt = asked.length;
      runner.stops.markUserStopped(host);
      if (panel.busy) asked.at(-1)?.answer('', { aborted: true, abortReason: 'lo detuviste tú' });
      await runner.stops.markUserStoppedDurably(host);
    },
    answer: () => page.asked.at(-1)?.answer('Hecho'),
    fail: () => page.asked.at(-1)?.fail(...pick(FAILURES)),
    pass: () => page.clock.advance(pick(PAUSES)),
    jump: () => page.clock.setNow(page.clock.now() + pick(JUMPS)),
    restart() {
      page = reopen(page);
      if (stoppedAt !== undefined) stoppedAt = 0;
    },
  };
  const names = Object.keys(events) as (keyof typeof events)[];

  for (let step = 0; step < 40; step++) {
    const name = pick(names);
    happened.push(name);
    await events[name]();
    // Nothing of a page goes on once it has ended.
    await page.clock.advance(0);
    if (stoppedAt !== undefined && page.asked.length > stoppedAt) return [...happened, 'a stopped chat went on'];
  }

  const { clock, asked, panel, seen } = page;
  clock.every(MINUTE, () => void asked.at(-1)?.answer('Hecho'));
  await clock.advance(4 * HOUR);
  if (stoppedAt !== undefined) return asked.length > stoppedAt ? [...happened, 'a stopped chat went on later'] : [];
  const saysWhy = panel.history.at(-1)?.content.startsWith('⚠') || seen.some(([call]) => call === 'showStopLine');
  const isAtRest = !panel.busy && panel.queue.length === 0 && !lastIsUnanswered(panel.history);
  return isAtRest || saysWhy ? [] : [...happened, 'the chat stands still'];
}

test('a stop holds until the user acts, and any other chat comes to rest', async () => {
  const walks = Array.from({ length: 40 }, (_, seed) => walk(seed));
  expect((await Promise.all(walks)).filter((fault) => fault.length > 0)).toEqual([]);
});
