// Loops without a window: files in memory, a gate and agents that the test plays, and a clock that it moves.

import type { GateAnswer, LoopsSaveRequest } from '../src/loops/channels.ts';
import { createLoops } from '../src/loops/index.ts';
import type { LoopPorts } from '../src/loops/ports.ts';
import type { Loop, StoredLoop } from '../src/loops/records.ts';
import type { FailedTurn, RanTurn, TurnAnswer, TurnRequest } from '../src/turns/records.ts';
import { type ManualClock, manualClock } from './clock.ts';
import { memoryStorage, RAN } from './runner.ts';

/**
 * Each field may be left out, and `openLoops()` without a scene gives one workspace and no loops.
 */
export interface LoopScene {
  /** What the files hold, each loop with its scope. */
  stored?: StoredLoop[];
  /** The folders of the workspaces w0, w1 and so on. A test may change the list. */
  folders?: string[];
  /** Replaces single ports. */
  ports?: Partial<LoopPorts>;
  /**
   * Replaces single calls of the api. An `api` inside `ports` replaces the whole object instead,
   * these calls included, because `ports` is spread last.
   */
  api?: Partial<LoopPorts['api']>;
  clock?: ManualClock;
}

/**
 * A turn that the loops have asked for. Its promise stays open until the test calls one of the
 * three methods, and the first call decides.
 */
interface AskedPass {
  request: TurnRequest;
  answer(text: string, more?: Partial<RanTurn>): Promise<void>;
  fail(error: string, more?: Partial<FailedTurn>): Promise<void>;
  /** The call itself fails. */
  break(message: string): Promise<void>;
}

/**
 * An enabled loop with an interval of 30 minutes that has not run yet. `more` wins over each
 * default.
 */
export function storedLoop(more: Partial<Loop> = {}): StoredLoop {
  return {
    id: 'lp1',
    name: 'Docs',
    task: 'Revisa los documentos',
    gate: '',
    stopWhen: '',
    mode: 'every',
    type: 'stateless',
    skills: [],
    ctxConv: '',
    model: '',
    intervalMin: 30,
    folder: null,
    enabled: true,
    createdAt: 0,
    lastRunAt: 0,
    lastResult: '',
    lastError: '',
    ...more,
  };
}

/** `loopsLoad` has answered, unless `api` says otherwise. */
export async function openLoops({
  stored = [],
  folders = ['/data/uno'],
  ports,
  api,
  clock = manualClock(),
}: LoopScene = {}) {
  /** Oldest first. Those that were answered stay. */
  const asked: AskedPass[] = [];
  // Gate calls, oldest first. Like the turns, they stay in the list after their answer.
  const gates: { cmd: string; reqId?: string; answer(gate: Partial<GateAnswer>): Promise<void> }[] = [];
  const aborted: string[] = [];
  // By request. A second abort of the same request overwrites the reason here, while `aborted`
  // lists both.
  const abortReasons = new Map<string, string | undefined>();
  const toasts: string[] = [];
  const reports: string[] = [];
  const saves: LoopsSaveRequest[] = [];

  function requestTurn(request: TurnRequest): Promise<TurnAnswer> {
    // Moves no time. Awaiting the result lets the code behind the promise go on before the test
    // looks at what it did.
    const settle = (end: () => void) => {
      end();
      return clock.advance(0);
    };
    return new Promise((resolve, reject) => {
      asked.push({
        request: structuredClone(request),
        answer: (text, more) => settle(() => resolve({ ...RAN, text, ...more })),
        // A failed turn is still an answer, so this resolves; `break` is the one that rejects.
        fail: (error, more) => settle(() => resolve({ ok: false, error, ...more })),
        break: (message) => settle(() => reject(new Error(message))),
      });
    });
  }

  const loops = createLoops({
    clock,
    storage: memoryStorage(),
    api: {
      webMode: false,
      webExecutionBlocked: () => false,
      webExecutionComplete: async () => ({ ok: true }),
      // A copy, so that the loops' changes leave `stored` alone. Saves don't flow back into it
      // either: a second load gives the first state again.
      loopsLoad: async () => structuredClone(stored),
      async loopsSave(request) {
        saves.push(structuredClone(request));
        return { ok: true };
      },
      loopGate: (cmd, _cwd, reqId) =>
        new Promise((resolve) => {
          // A gate that hasn't fired unless told otherwise: `answer({ fired: true })` leaves
          // output and error empty.
          const answer = (gate: Partial<GateAnswer>) => {
            resolve({ fired: false, output: '', error: '', ...gate });
            return clock.advance(0);
          };
          gates.push({ cmd, reqId, answer });
        }),
      // Just takes note. The aborted turn stays open until the test ends it.
      abort(reqId, reason) {
        aborted.push(reqId);
        abortReasons.set(reqId, reason);
      },
      onProgress() {},
      subtaskEstimate: async () => ({ ok: true, text: 'WORKING' }),
      ...api,
    },
    // Built anew at each call, with ids by position: once the first of two folders is removed, the
    // second changes from w1 to w0.
    workspaces: () => folders.map((folder, index) => ({ id: `w${index}`, name: folder, folder, panels: [] })),
    newcomers: { add() {}, isKnown: () => true, isTrusted: () => true, lookAgain() {} },
    isOnline: () => true,
    requestTurn,
    chats: { titleOf: () => undefined, messages: async () => [], isAgentWorking: () => false },
    models: {
      appModel: () => 'claude-opus-5',
      appModelSettled: async () => {},
      displayName: (model) => model,
      judge: () => ({ model: 'claude-haiku-4-5', isSmall: true }),
    },
    context: async () => '[SKILLS]',
    rulesTail: () => '[RULES]',
    report: (line) => void reports.push(line),
    toast: (text) => void toasts.push(text),
    repaint() {},
    ...ports,
  });
  await loops.list.load();
  await clock.advance(0);

  return { ...loops, LOOPS: loops.list.LOOPS, clock, asked, gates, aborted, abortReasons, toasts, reports, saves };
}
