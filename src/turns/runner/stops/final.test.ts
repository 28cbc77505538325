// Every road by which a chat goes on by itself, and a user who stops it there.
import { expect, test } from 'vitest';
import { openRunner, restart } from '../../../../test/runner.ts';
import { unjudged } from '../../../../test/unjudged.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { ReplyOutcome } from '../../../outcome/reply-outcome.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { FailedTurn } from '../../records.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

/** A long plan that is in progress is pushed at once. */
function pushing(runner: () => Parts): ReplyOutcome {
  // The runner comes in as a function because this object is built before `openRunner` has
  // returned; it is looked up only when a turn ends.
  return {
    ...unjudged,
    continuaTareaLarga(host) {
      // The stop is respected here as well: a plan in progress is pushed only while automatic
      // turns are allowed for the chat.
      if (!PLAN_LARGO.enMarcha(host.plan()) || !runner().stops.autoTurnAllowed(host)) return;
      runner().runs.start(host, { automatic: true });
    },
  };
}

function openChat() {
  const api = {
    // Aborting answers the open request as aborted, so the turn ends through the ordinary answer
    // path.
    abort: (reqId: string) => void turnOf(reqId)?.answer('', { aborted: true, abortReason: 'parado' }),
    liveReqs: async () => opened.asked.map(({ request }) => request.reqId),
    // A silent turn is judged stuck whenever an estimate is asked for, which lets the watches act
    // on the road where nothing is shown.
    subtaskEstimate: async () => ({ ok: true, text: 'STUCK' }),
    usageGet: async () => ({}),
  };
  const opened = openRunner({ api: api as unknown as RunnerPorts['api'], outcome: pushing(() => opened.runner) });
  const turnOf = (reqId: string) => opened.asked.find(({ request }) => request.reqId === reqId);
  const { runner } = opened;
  // Several roads go on through these parts, so they must be running before a chat is prepared.
  for (const part of [runner.failures, runner.limits, runner.watches]) part.start();
  const chat = opened.chat();
  return {
    ...opened,
    ...chat,
    chat,
    /** Stops the chat as ✕ does. */
    async stop() {
      const { panel, host } = chat;
      // The mark comes before the abort, since the aborted answer ends the turn and whatever
      // follows must already find the chat stopped. The durable mark is awaited last, so that a
      // restart knows of the stop too.
      runner.stops.markUserStopped(host);
      if (panel.busy && panel.reqId) api.abort(panel.reqId);
      await runner.stops.markUserStoppedDurably(host);
    },
  };
}

type Opened = ReturnType<typeof openChat>;

async function work({ write, chat }: Opened): Promise<void> {
  await write(chat, 'Trabaja');
}

const failing = (error: string, more?: Partial<FailedTurn>) => async (opened: Opened) => {
  await work(opened);
  // `more` is spread last and can override the default, as the failing provider does with
  // `authRequired: true`.
  await opened.asked[0]?.fail(error, { authRequired: false, ...more });
};

async function answered(opened: Opened): Promise<void> {
  await work(opened);
  await opened.asked[0]?.answer('Hecho');
}

/** Brings the chat to where it goes on by itself, sooner or later. */
const ROADS: Record<string, (opened: Opened) => unknown> = {
  async 'a message that waits'(opened) {
    await work(opened);
    await opened.write(opened.chat, 'Después');
    // The disk refuses just while the reply comes in, so the second message is still waiting when
    // the road is ready and a later try has to send it.
    opened.disk.refuses = true;
    await opened.asked[0]?.answer('Hecho');
    opened.disk.refuses = false;
  },
  'an outside cut': failing('El sistema cortó el proceso', { externalKill: true }),
  'a failing provider': failing('Overloaded', { authRequired: true }),
  'a lost connection': failing('fetch failed: session expired'),
  'a limit that lifts': failing("You've hit your token limit — resets in 5 min"),
  'a turn that shows nothing': work,
  async 'a turn that never leaves'(opened) {
    const { host } = opened;
    const { saveProven } = host;
    host.saveProven = () => new Promise(() => {});
    await work(opened);
    // Only the first turn hangs on its save; later ones get the real method back.
    host.saveProven = saveProven;
  },
  'a task that nobody goes on with': ({ panel, clock }) =>
    void panel.history.push({ role: 'user', content: 'Trabaja', ts: clock.now() }),
  async 'a cut reply'(opened) {
    await answered(opened);
    opened.host.setPendingContinuation({ acts: [], dirs: [] });
    opened.runner.resume.maybeResume(opened.host);
  },
  async 'a long plan'(opened) {
    await answered(opened);
    opened.host.setPlan(PLAN_LARGO.nuevo({ titulo: 'Reglas', total: 40 }));
    // This timer still fires after a stop, so it is the runner that has to refuse the resume.
    opened.clock.after(MINUTE, () => opened.runner.resume.maybeResume(opened.host));
  },
};

test.each(Object.entries(ROADS))(
  '%s goes on by itself, and not once its user has stopped it',
  async (_name, prepare) => {
    const free = openChat();
    await prepare(free);
    const begun = free.asked.length;
    await free.clock.advance(HOUR);
    // Proves that the road really leads on. Without this half, a road that went nowhere would pass
    // the stopped half too.
    expect(free.asked.length).toBeGreaterThan(begun);

    const stopped = openChat();
    await prepare(stopped);
    await stopped.stop();
    const before = stopped.asked.length;
    // Three times the span in which the free chat has gone on, so a merely delayed start would
    // show up.
    await stopped.clock.advance(3 * HOUR);
    expect(stopped.asked.length).toBe(before);

    const next = restart(stopped, stopped.chat, { outcome: pushing(() => next.runner) });
    await next.clock.advance(3 * HOUR);
    expect(next.asked).toEqual([]);
    // A message from the user ends the stop, and exactly one request follows from it.
    await next.write(next.chat, 'Sigo yo');
    expect(next.asked).toHaveLength(1);
  },
);
