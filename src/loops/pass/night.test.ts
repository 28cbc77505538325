// Ten loops through a night of limits, kills, reloads, quits, edits and lost connections, on the engine's own road. Their
// gates tell once what they have seen, or each pass has the same mail to send again. Their agents know nothing but what
// they are told: each mail must go out, and only once.
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { openLoops, storedLoop } from '../../../test/loops.ts';
import { randomFrom } from '../../../test/random.ts';
import { memoryStorage } from '../../../test/runner.ts';
import { createTurnScopes } from '../../accounts/main/service/turns.ts';
import { createContinuation } from '../../agents/main/continuation/index.ts';
import { createLatency } from '../../agents/main/latency.ts';
import { turnoCancelado } from '../../agents/main/running-turns.ts';
import { DAY, HOUR, MINUTE } from '../../base/durations.ts';
import { createEntry } from '../../turns/main/entry/index.ts';
import { stopped, type Turn, type TurnOutcome, turnFailure } from '../../turns/main/turn.ts';
import type { TurnAnswer } from '../../turns/records.ts';
import { crearRelojDeTurnos } from '../../turns/worked-time.ts';
import type { LoopMemory } from '../records.ts';

const LIMIT = "You've hit your token limit — resets in 50 min";
const UNREACHED = "API Error: Can't reach the API server";
const never = new Promise<never>(() => {});

/**
 * Two days of trouble on a simulated clock, then calm days in which all that is owed must go out.
 * The seed drives the rolls and picks, so a failing number can be run again. World, clock,
 * storage, saved loops and gate orders outlive a restart; only `main` and `window` are replaced.
 */
async function liveThrough(seed: number, hasGates: boolean) {
  const { below: roll, pick } = randomFrom(seed);
  const { world, clock } = testContext();
  const storage = memoryStorage();
  /** What the gates have yet to see. */
  const orders = new Map<string, string[]>();
  /** The mails that must go out, and those that did. */
  const due = new Set<string>();
  // A list and not a set, so that a mail sent twice shows up as one too many in the final
  // comparison.
  const sent: string[] = [];
  let isCalm = false;
  let isOffline = false;
  let stored = Array.from({ length: 10 }, (_, at) =>
    storedLoop({
      ...{
        id: `lp${at}`,
        name: `n${at}`,
        gate: hasGates ? `gate ${at}` : '',
        task: 'Atiende los pedidos',
        intervalMin: pick([10, 60, 600]),
      },
      agentPlan: roll(2) ? { workers: 1, reviewers: 1 + roll(2), why: '' } : null,
    }),
  );

  // Each start has its own `life`. Work begun under an earlier one still holds that object and
  // sees there that its process has ended.
  function startMain() {
    const life = { isOver: false };
    const context = testContext({ world, services: { clock } });
    const pause = () => new Promise<void>((resolve) => void clock.after(roll(20) * MINUTE, resolve));

    /** The mails that an agent is to send, by the names that it knows. */
    function mailsIn(told: string, convId = ''): Map<string, string> {
      if (hasGates) return new Map([...told.matchAll(/pedido (\d+);/g)].map(([, order = '']) => [order, order]));
      // Work and fix of one pass share a memory: `loop:lp3_fix` and `loop:lp3` both give `lp3`.
      const id = convId.replace(/^loop:|_fix$/g, '');
      const { pass } = JSON.parse(storage.getItem(`loopMemory:${id}`) ?? '{}') as LoopMemory;
      // The start of the pass is part of the name, so a pass that goes on after a cut owes the
      // same mail, while a new pass owes a new one.
      const mail = `${id} ${pass?.startedAt}`;
      // Without gates a mail is owed once an agent is asked for it. Asking again adds nothing to
      // the set.
      due.add(mail);
      return new Map([[id, mail]]);
    }

    /** An agent that sends what it was asked for, unless it is told that this was done. What was cut it looks up. */
    async function work({ reqId, convId, messages, ctx = '', onProgress }: Turn): Promise<TurnOutcome> {
      const told = `${ctx}\n${messages.map(({ content }) => content).join('\n')}`;
      const mails = mailsIn(told, convId);
      const actions: string[] = [];
      for (const [name, mail] of mails) {
        // A mail named after this phrase, with no closing bracket in between, is one whose fate is
        // in doubt, so the agent looks at what was really sent. Any other mention of it counts as
        // done. The semicolon keeps `mail 1;` from matching inside `mail 12;`.
        const isCut = new RegExp(`COMPRUEBA cómo quedó antes de repetirlo: [^\\]]*mail ${name};`).test(told);
        if (isCut ? sent.includes(mail) : told.includes(`mail ${name};`)) continue;
        // Told before the mail goes out, with a possible pause in between. A cut may therefore
        // fall before or after the sending, and the announcement alone does not prove which.
        onProgress({ tokens: 0, summary: `Running: mail ${name};` });
        if (roll(2)) await pause();
        // An ended process answers nobody, so its promise stays open. Returning a stop here would
        // tell the pass something that a killed process could not.
        if (life.isOver) return never;
        if (turnoCancelado(reqId)) return stopped({ actions });
        sent.push(mail);
        actions.push(`Running: mail ${name};`);
        await pause();
        if (life.isOver) return never;
        if (turnoCancelado(reqId)) return stopped({ actions });
        // The mail has gone out by now. The failure has to carry `actions`, or whoever goes on
        // would not learn of it.
        if (isOffline) throw turnFailure(UNREACHED, { actions, offline: true });
        if (!isCalm && roll(5) === 0) throw turnFailure(pick([LIMIT, 'overloaded']), { actions });
      }
      return { text: `He atendido ${[...mails.keys()].map((name) => `mail ${name};`).join(' ')}`, tokens: 1, actions };
    }

    async function cuerpoDelTurno(turn: Turn): Promise<TurnOutcome> {
      // Turns that choose the team or review send no mail and take the short road below. The work
      // itself and its `_fix` go through `work`.
      if (!/_(?:plan|rev\d)$/.test(turn.convId ?? '')) return work(turn);
      await pause();
      if (life.isOver) return never;
      if (turnoCancelado(turn.reqId)) return stopped({});
      if (isOffline) throw turnFailure(UNREACHED, { offline: true });
      if (!isCalm && roll(5) === 0) throw turnFailure(LIMIT, {});
      // Before the calm about one verdict in four rejects, which brings in a fix that is told of
      // the same mails.
      return { text: isCalm || roll(4) ? 'VEREDICTO: BIEN' : 'VEREDICTO: MAL — no consta', tokens: 1 };
    }

    createEntry(context, {
      cuerpoDelTurno,
      reloj: crearRelojDeTurnos({ ahora: clock.now }),
      setting: { project: { projectDir: '' } },
      wsPurgadaContiene: () => false,
      isDead: () => false,
      mac: { macRecuerda() {}, isOwnersStop: () => false, macDuenos: () => [], macCancela() {} },
      messagesSince: () => undefined,
      forgetGrokProvider() {},
      signIn: { isLoggedIn: () => true, hasSession: async () => true, refreshAuthInfo: async () => {} },
      settings: { activeKey: () => '' },
      leases: createTurnScopes(context),
      latency: createLatency(context),
      slots: { releaseEarlyEntry() {} },
      continuation: createContinuation(context, { casaCompat: () => null, isDead: () => false }),
    }).register();
    return { ...context, life };
  }

  async function openPage(main: ReturnType<typeof startMain>) {
    const page = { isOver: false };
    /** A page that has ended asks nothing, hears nothing and stores nothing. */
    const ask = async <T>(request: () => Promise<T>): Promise<T> => {
      // Checked on both sides of the wait: an ended page does not ask, and one that ends meanwhile
      // does not hear the answer.
      const answer = page.isOver ? never : await request();
      return page.isOver || main.life.isOver ? never : answer;
    };
    const setItem = (key: string, value: string) => void (page.isOver || storage.setItem(key, value));
    await main.invoke('chat:left');
    const opened = await openLoops({
      stored,
      clock,
      ports: {
        storage: { ...storage, setItem },
        requestTurn: (request) => ask(() => main.invoke('chat:send', request) as Promise<TurnAnswer>),
      },
      api: {
        abort: (reqId, reason) => void (page.isOver || main.send('chat:abort', reqId, reason)),
        // Nobody tells of his work here, and the judge of silence only guesses.
        subtaskEstimate: async () => ({ ok: true, text: isCalm || roll(2) ? 'WORKING' : 'STUCK' }),
        async loopsSave({ loops }) {
          // The copy cuts the tie to the page's own objects; otherwise an ended page could still
          // change what the next one opens with.
          if (!page.isOver) stored = structuredClone(loops);
          return { ok: true };
        },
        loopGate: (gate) =>
          ask(async () => {
            // Reading empties the gate, so an order is told once. A second look finds nothing and
            // does not fire.
            const seen = orders.get(gate)?.splice(0) ?? [];
            const output = seen.map((order) => `pedido ${order};`).join('\n');
            return { fired: seen.length > 0, output, error: seen.length > 0 ? '' : 'exit 1' };
          }),
      },
    });
    const stopLooking = clock.every(3 * MINUTE, () => (page.isOver ? stopLooking() : opened.agents.look()));
    return { ...opened, page };
  }

  let main = startMain();
  let window = await openPage(main);

  // The old page, and on a full restart the old process, are marked as ended before the new ones
  // open, so that they write nothing into the storage they share.
  async function restart(isReload: boolean): Promise<void> {
    window.page.isOver = true;
    if (!isReload) {
      main.life.isOver = true;
      main = startMain();
    }
    window = await openPage(main);
  }

  async function happen(): Promise<void> {
    const loop = pick(window.LOOPS);
    // Deeds 5 to 8 place an order at a gate. Without gates these and 10 do nothing, and 11 is a
    // quiet turn either way.
    const deed = roll(13);
    if (deed === 0) await restart(true);
    else if (deed === 1) await restart(false);
    else if (deed === 2) {
      await main.shell.emit('before-quit');
      // Longer than the longest pause of an agent, 19 minutes, so those at work get to see that
      // they were stopped before the process ends.
      await clock.advance(20 * MINUTE);
      await restart(false);
    } else if (deed === 3) window.list.switchLoop(loop, !loop.enabled);
    else if (deed === 4) void window.passes.runLoop(loop, true);
    else if (deed === 12) isOffline = !isOffline;
    else if (deed === 9) window.list.editLoop(loop, { task: `Atiende los pedidos, aviso ${due.size}` });
    else if (deed === 10 && hasGates) clock.setNow(clock.now() + (roll(24) - 12) * HOUR);
    else if (deed < 9 && hasGates) {
      const gate = `gate ${roll(10)}`;
      // With gates `due` grows only here, so its size is a number not used before: 0, 1, 2 and so
      // on.
      const order = `${due.size}`;
      due.add(order);
      orders.set(gate, [...(orders.get(gate) ?? []), order]);
    }
  }

  const end = clock.monotonic() + 2 * DAY;
  while (clock.monotonic() < end) {
    await clock.advance(10 * MINUTE);
    window.loopTick();
    // What a gate has told to nobody is lost, whatever its loop does.
    await clock.advance(0);
    await happen();
  }
  // From here on there are no limits and no lost connection, and loops that were switched off come
  // back, so that nothing owed can stay behind for those reasons.
  [isCalm, isOffline] = [true, false];
  for (const loop of window.LOOPS) if (!loop.enabled) window.list.switchLoop(loop, true);
  for (let waited = 0; waited < 3 * DAY; waited += HOUR / 2) {
    await clock.advance(HOUR / 2);
    window.loopTick();
  }
  await clock.advance(HOUR);
  // What was given up waits for its user.
  for (const loop of window.LOOPS) void window.passes.runLoop(loop, true);
  await clock.advance(DAY);
  return { due: [...due].sort(), sent: sent.sort() };
}

// Seeds 0 to 11 run with gates, 12 to 15 without.
test.each(Array.from({ length: 16 }, (_, seed) => seed))('each mail is sent once (%i)', async (seed) => {
  const { due, sent } = await liveThrough(seed, seed < 12);
  // Fails on a missing mail as well as on a doubled one.
  expect(sent).toEqual(due);
});
