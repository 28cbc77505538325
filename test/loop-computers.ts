// Computers that run loops on one data root: each with its main process, its files and its page, any of which may end.
import * as fs from 'node:fs';
import { join } from 'node:path';
import { HOUR, MINUTE } from '../src/base/durations.ts';
import { createQueue } from '../src/base/queue.ts';
import { createLoopDirectives } from '../src/loops/directives.ts';
import { createLoopFiles } from '../src/loops/main/files.ts';
import type { Loop, StoredLoop } from '../src/loops/records.ts';
import type { ReplyTurn } from '../src/outcome/reply-outcome.ts';
import type { TurnRequest } from '../src/turns/records.ts';
import type { Workspace } from '../src/workspaces/records.ts';
import { directive } from './agent-world.ts';
import { manualClock } from './clock.ts';
import { testContext } from './context.ts';
import { openLoops } from './loops.ts';
import { useRoot } from './profile.ts';
import { promptDisk } from './prompt-disk.ts';
import type { randomFrom } from './random.ts';
import { memoryStorage } from './runner.ts';
import { createWorld } from './world.ts';

/**
 * Replies to pick from: plain ones, clear and contradictory verdicts, whole and broken JSON, an
 * empty text and one of 40,000 characters. The good verdict takes two of the eleven places.
 */
const SAID = [
  'He ordenado la galería y todo queda comprobado con las fotos nuevas.',
  'OBJETIVO CUMPLIDO. No queda nada.',
  'OBJETIVO CUMPLIDO: no, faltan las fotos.',
  'VEREDICTO: BIEN',
  'VEREDICTO: BIEN',
  '**VEREDICTO: MAL** — faltan las fotos',
  'VEREDICTO: BIEN o VEREDICTO: MAL',
  '{"workers":2,"reviewers":3,"why":"varios"}',
  '{"workers":"muchos"',
  '',
  'palabra '.repeat(5000),
];

const wordsOf = ({ request }: { request: TurnRequest }) =>
  (request.messages ?? []).map(({ content }) => content).join('\n');

/**
 * Cuts at the first underscore: `ab_1_2` gives `ab`. Calls with the same beginning count as one
 * pass.
 */
const baseOf = (reqId: string) => reqId.replace(/_.*/, '');

type Saved = (loops: StoredLoop[], deleted: string[]) => void;

/** `saved` is called with what is on disk now, also when its page is gone. */
export function openComputers({ below: roll, pick }: ReturnType<typeof randomFrom>, count: number, saved: Saved) {
  // Each computer has a world of its own, but the root and the workspace folders are those of the
  // first, so `count` must be at least 1.
  const worlds = Array.from({ length: count }, () => createWorld());
  const [world] = worlds as [ReturnType<typeof createWorld>];
  useRoot({ world });
  // Made here and not with the page, so that a page opened again at the same place finds what the
  // one before it stored.
  const storages = worlds.map(() => memoryStorage());
  const clock = manualClock();
  // One queue for all the computers: every load and save of theirs goes through it.
  const onDisk = createQueue();
  const work = new Set<Promise<unknown>>();
  /** Answers that are still on their way to a page. */
  const late: (() => void)[] = [];
  const busy = new Set<string>();
  // Turns and gates that no longer end by themselves. They stay until they are aborted, and
  // `subtaskEstimate` calls such a turn stuck.
  const hung = new Set<object>();
  /** Until then nobody can be reached, by the time that no clock change moves. */
  const network = { backAt: 0 };

  const workspaces: Workspace[] = ['uno', 'dos', 'tres'].map((name) => {
    const folder = join(world.root, name);
    fs.mkdirSync(folder);
    return { id: name, name, folder, panels: [] };
  });
  const left: Workspace[] = [];

  // A job that fails does not end the wait. Advancing by 0 runs what is due now, which may send
  // new work, so both steps repeat until none is left. The clock gets its turn even when there was
  // no work.
  async function quiet(): Promise<void> {
    do {
      await Promise.allSettled([...work]);
      await clock.advance(0);
    } while (work.size > 0);
  }

  /** Nothing is on its way any more. */
  async function hearAll(): Promise<void> {
    await quiet();
    // The list is emptied before its answers go out. What they set off may be held up again, and
    // then the next round releases it.
    while (late.length > 0) {
      for (const answer of late.splice(0)) answer();
      await quiet();
    }
  }

  // Another call for the same world stands for a main process started anew: the same files, but a
  // disk with its own `changesLeft`.
  function startMain(own: typeof world) {
    const disk = promptDisk();
    return { disk, files: createLoopFiles(testContext({ world: own, services: { fs: disk.fs, clock } })) };
  }

  async function openPage(at: number, main: ReturnType<typeof startMain>) {
    const state = { isGone: false, isOpen: false, deleted: new Set<string>() };

    /** The bridge. What a page that is gone has sent is still done. */
    async function call<T>(run: () => Promise<T>): Promise<T> {
      if (state.isGone) throw new Error('gone');
      const job = onDisk(run);
      work.add(job);
      // Waits without throwing, so that the job leaves `work` even when it fails. Its failure
      // reaches the caller through `return job`.
      await Promise.allSettled([job]);
      work.delete(job);
      // One answer in ten is held until `hearAll`. Not while the page opens: `openPage` would then
      // wait for an answer that nobody releases.
      if (state.isOpen && !state.isGone && roll(10) === 0) await new Promise<void>((resolve) => late.push(resolve));
      // Asked again, as the page may have gone during the waits. The job has run by then, but its
      // caller gets an error, as it does when the disk has no changes left.
      if (state.isGone || main.disk.changesLeft <= 0) throw new Error('gone');
      return job;
    }

    const opened = await openLoops({
      clock,
      ports: {
        storage: storages[at],
        workspaces: () => workspaces,
        chats: { titleOf: (id) => id, messages: async () => [], isAgentWorking: (id) => busy.has(id) },
      },
      api: {
        subtaskEstimate: async (question) => {
          // `opened` has no value until `openLoops` resolves, so no estimate may be asked for
          // before that. A turn is recognised by the first 300 characters of its words in the
          // question.
          const isHung = opened.asked.some((turn) => hung.has(turn) && question.includes(wordsOf(turn).slice(0, 300)));
          return { ok: true, text: isHung ? 'STUCK' : 'WORKING' };
        },
        loopsLoad: (asked) => call(() => main.files.load(asked)),
        loopsSave(request) {
          // Both copies are taken now, because the save waits in the queue while the page may go
          // on changing its loops and deleting others.
          const sent = structuredClone(request);
          const gone = [...state.deleted];
          return call(async () => {
            const answer = await main.files.save(sent);
            // The drive seems to be away to a program that has died, and nothing is lost with an empty list.
            if (answer.ok && main.disk.changesLeft > 0) saved(sent.loops, gone);
            return answer;
          });
        },
      },
    });
    state.isOpen = true;
    // The timer of a page that is gone stops itself at its next tick.
    const stopLooking = clock.every(3 * MINUTE, () => (state.isGone ? stopLooking() : opened.agents.look()));
    return {
      ...opened,
      state,
      main,
      at,
      /** Loops that were deleted here, as they were then. */
      gone: new Map<Loop, string>(),
      undos: [] as { name: string; restore(): void }[],
      /** Names that the page has shown. */
      shown: new Set<string>(),
      off: new Map<Loop, string>(),
      /** The time when each last ended, was made or switched on. */
      rested: new Map<string, number>(),
      /** When a pass of each was last seen to end. */
      ended: new Map<string, number>(),
      /** When the next one is to come, at the earliest, as the card of each has told last. */
      promised: new Map<string, number>(),
      /** What each loop's pass began with, by the loop's name. */
      tasks: new Map<string, string>(),
      byUser: new Set<string>(),
      running: new Set<string>(),
    };
  }
  type Opened = Awaited<ReturnType<typeof openPage>>;

  const isAborted = ({ aborted }: Opened, reqId: string) => aborted.includes(reqId);

  function callsOf(page: Opened) {
    // Turns and gates get one shape, so `agentsWork` can treat them alike. `key` is the original
    // object, by which it is found again in `asked` or `gates`. A `convId` of `loop:a1_2` gives
    // the loop `a1`, and one of another form gives an empty id.
    const turns = page.asked.map((turn) => ({
      key: turn,
      reqId: turn.request.reqId ?? '',
      loopId: /^loop:([^_]*)/.exec(turn.request.convId ?? '')?.[1] ?? '',
      text: wordsOf(turn),
      end: () => {
        if (clock.monotonic() < network.backAt)
          return turn.fail("API Error: Can't reach the API server", { offline: true });
        // Of twelve outcomes one is an overloaded service, one a broken turn and one a reply cut
        // short. The other nine are a text from `SAID`.
        const deed = roll(12);
        if (deed === 0) return turn.fail('API Error: 529 overloaded_error');
        if (deed === 1) return turn.break('cut');
        if (deed === 2) return turn.answer('a medias', { aborted: true });
        return turn.answer(pick(SAID));
      },
      abort() {
        const abortReason = page.abortReasons.get(turn.request.reqId ?? '');
        // Half of the aborted turns still give an ordinary reply, as when the answer and the abort
        // cross on their way.
        return roll(2) ? turn.answer('', { aborted: true, abortReason }) : turn.answer(pick(SAID));
      },
    }));
    const gates = page.gates.map((gate) => ({
      key: gate,
      reqId: gate.reqId ?? '',
      loopId: gate.cmd,
      text: '',
      end: () => gate.answer({ fired: roll(3) > 0, output: 'x'.repeat(roll(100)) }),
      abort: () => gate.answer({ error: 'aborted' }),
    }));
    return [...turns, ...gates].map((call) => ({
      ...call,
      pass: baseOf(call.reqId),
      isAborted: isAborted(page, call.reqId),
    }));
  }

  async function command(page: Opened, scopeOf: () => string | null, name: string, payload: object): Promise<void> {
    let isDone = false;
    const carryOut = async () => {
      for (const { run } of createLoopDirectives({ list: page.list, scopeOf })) {
        await run(directive(name, payload), { actions: [], owns: () => true } as unknown as ReplyTurn);
      }
    };
    void carryOut().finally(() => {
      isDone = true;
    });
    // Waiting for `carryOut` alone could last forever: it may need a save whose answer is held in
    // `late`, which only `hearAll` lets go.
    while (!isDone) await hearAll();
  }

  // `chance` is a percentage. At 100 every call ends that is not hung or aborted, and none begins
  // to hang. Below it, one in forty does. Aborted calls end in 80 of 100 cases whatever the
  // chance, hung ones included.
  async function agentsWork(page: Opened, chance: number): Promise<void> {
    for (const call of callsOf(page)) {
      const isOver = call.isAborted;
      if (!isOver && chance < 100 && roll(40) === 0) hung.add(call.key);
      if (roll(100) >= (isOver ? 80 : chance) || (hung.has(call.key) && !isOver)) continue;
      // Changed in place, since others may hold the same array, and before the call ends, so that
      // no call is answered twice.
      page.asked.splice(0, page.asked.length, ...page.asked.filter((one) => one !== call.key));
      page.gates.splice(0, page.gates.length, ...page.gates.filter((one) => one !== call.key));
      await (isOver ? call.abort() : call.end());
    }
    await quiet();
  }

  // Numbers both the new ids and the moved folders, so neither repeats.
  let moved = 0;
  /** What happens around the loops. */
  const outside = {
    leave() {
      // One workspace always stays, because `move` picks from the list.
      if (workspaces.length > 1) left.push(...workspaces.splice(roll(workspaces.length), 1));
    },
    join() {
      const back = left.pop();
      // Half of them come back under a new id, with the same name and folder.
      if (back) workspaces.push(roll(2) ? back : { ...back, id: `new${moved++}` });
    },
    move() {
      const one = pick(workspaces);
      const to = join(world.root, `moved${moved++}`);
      fs.renameSync(one.folder as string, to);
      one.folder = to;
    },
    network() {
      // Up to eleven hours from now. A roll of 0 makes the network reachable at once.
      network.backAt = clock.monotonic() + roll(12) * HOUR;
    },
    chat() {
      const id = `c${roll(3)}`;
      if (!busy.delete(id)) busy.add(id);
    },
  };

  return {
    clock,
    outside,
    workspaces,
    left,
    busy,
    network,
    quiet,
    hearAll,
    callsOf,
    command,
    agentsWork,
    open: (at: number) => openPage(at, startMain(worlds[at] as typeof world)),
    /** What the page has sent is still done. */
    async next(page: Opened, isKilled: boolean): Promise<Opened> {
      // A page that closes in order saves first and keeps its main process. A killed one loses
      // what it had not sent, and its main process is replaced.
      if (!isKilled) page.list.flush();
      await quiet();
      // Set between the two waits: what was sent has run by now, while answers still held meet a
      // page that is gone and become errors.
      page.state.isGone = true;
      await hearAll();
      const main = isKilled ? startMain(worlds[page.at] as typeof world) : page.main;
      const opened = await openPage(page.at, main);
      await quiet();
      return opened;
    },
  };
}

export type Page = Awaited<ReturnType<ReturnType<typeof openComputers>['open']>>;
