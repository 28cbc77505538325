// What a pass asks of the outside. A stop must reach everything that runs for its loop, so the id of each call is known
// before the call, and none is made after the stop.
import { ESFUERZO_FIJO } from '../../accounts/effort-levels.ts';
import { attemptAsync } from '../../base/answer.ts';
import { randomBase36 } from '../../base/ids.ts';
import { REVIEW_SENTINEL } from '../../turns/language.ts';
import type { TurnAnswer } from '../../turns/records.ts';
import { saidBy, withQuestions } from '../../turns/runner/replies/reply-text.ts';
import { withSummary } from '../../turns/runner/replies/wordless.ts';
import { canonicalProductText } from '../../ui/product-text.ts';
import type { GateAnswer } from '../channels.ts';
import { modelOf } from '../live/tick.ts';
import type { LoopParts } from '../parts.ts';
import type { LoopPorts } from '../ports.ts';
import type { Loop } from '../records.ts';
import { type Kept, restPass } from './kept.ts';
import type { Outcome } from './outcome.ts';
import { chatContext, chatLines, loopRules } from './texts.ts';

const ID_LENGTH = 10;
/** What stands behind the id of the pass in the requests of its phases. */
const TAGS = ['', '_plan', '_fix', '_rev0', '_rev1', '_rev2', '_rev3'];

export interface Call {
  content: string;
  /** One of `TAGS`. */
  tag?: string;
  readOnly?: boolean;
}

/**
 * The calls that may have to run a review by another house. The others only answer a question about the work, and the
 * reviewers could not run another house's CLI at all.
 */
const WORKING = ['', '_fix'];

/** Thrown when the loop was switched off or deleted: nobody may learn of the pass. */
export class Stopped extends Error {}

/**
 * Ends whatever runs for the loop, also what an earlier page has begun. A pass that has not noticed yet stays stopped
 * when its loop is on again: it no longer has the loop's id.
 */
export function abortLoopReqs(api: LoopPorts['api'], { memories }: LoopParts, loop: Loop): void {
  const { reqId } = loop;
  const running = [...(reqId ? TAGS.map((tag) => reqId + tag) : []), restPass(memories, loop) ?? ''];
  for (const one of new Set(running.filter(Boolean))) api.abort(one);
  loop.reqId = null;
}

export function openCalls(
  ports: LoopPorts,
  { agents, list }: LoopParts,
  loop: Loop,
  { confirmLater }: Outcome,
  kept: Kept,
) {
  const { api, clock, chats, models, checkFolder = async (folder) => folder } = ports;
  let reqId = '';

  function enter(prefix: string): void {
    reqId = prefix + randomBase36(ID_LENGTH);
    loop.reqId = reqId;
  }

  /** Waits, and throws when the pass was stopped meanwhile. Every wait of a pass goes through here. */
  async function still<T>(waiting: Promise<T>): Promise<T> {
    const [end] = await Promise.allSettled([waiting]);
    if (loop.reqId !== reqId || !list.isAlive(loop)) throw new Stopped();
    if (end.status === 'rejected') throw end.reason;
    return end.value;
  }

  /**
   * Whether the folder is there, in which gate and agents work. Since the last pass it may have got another name, and
   * another folder its old one.
   */
  async function hasFolder(folder: string): Promise<boolean> {
    enter('loop');
    const look = async () => {
      const place = await checkFolder(folder);
      list.keepUp();
      return place;
    };
    const place = await still(attemptAsync(look));
    // A rename is told only once, and maybe to another loop.
    if (loop.folder && loop.folder !== folder) return hasFolder(loop.folder);
    return place !== undefined;
  }

  async function contextOfChat(convId: string): Promise<string> {
    const lines = convId && (await attemptAsync(async () => chatLines(await chats.messages(convId))));
    return lines ? chatContext(chats.titleOf(convId) ?? '', lines) : '';
  }

  return {
    still,
    hasFolder,

    async askGate(): Promise<GateAnswer> {
      enter('loopgate');
      const ask = async () => {
        const gate = confirmLater(await api.loopGate(loop.gate, loop.folder, reqId));
        // Also when its loop was stopped meanwhile: it may never tell this again.
        if (gate.fired) kept.begin(gate.output);
        return gate;
      };
      const gate = await still(attemptAsync(ask));
      // The application ends. The next start asks again.
      if (gate?.unanswered === 'stopped') throw new Stopped();
      loop.lastRunAt = clock.now();
      return gate ?? { fired: false, output: '', error: 'gate error', unanswered: 'failed' };
    },

    /** Prepares the agents of a pass, for all of which model, rules and context are the same. */
    async openAgents() {
      enter('loop');
      const [context, chat] = await still(
        Promise.all([ports.context(), contextOfChat(loop.ctxConv), !loop.model && models.appModelSettled()]),
      );
      const rules = canonicalProductText(ports.rulesTail());
      const model = modelOf(loop, models);
      kept.keep({ model });
      const setting = {
        ctx: canonicalProductText(context + loopRules(loop) + chat),
        model,
        modelPinned: !!loop.model,
        cwd: loop.folder ?? undefined,
        effort: ESFUERZO_FIJO,
      };

      async function ask({ content, tag = '', readOnly = false }: Call, id = reqId + tag): Promise<TurnAnswer> {
        const answer = await agents.ask({
          ...setting,
          ctxTail: WORKING.includes(tag) ? rules : rules.replace(`\n${REVIEW_SENTINEL}`, ''),
          messages: [{ role: 'user', content }],
          reqId: id,
          convId: `loop:${loop.id}${tag}`,
          readOnly,
          t0: clock.now(),
        });
        return confirmLater(answer.ok ? { ...answer, text: withSummary(withQuestions(saidBy(answer.text))) } : answer);
      }
      /** Asks an agent. Nothing for a call that breaks off. */
      const tryToAsk = (call: Call) => attemptAsync(() => ask(call));

      /** Has an agent do something. What it does is noted, whatever becomes of the loop meanwhile. */
      async function haveDone(call: Call): Promise<TurnAnswer> {
        const id = kept.asks(reqId + (call.tag ?? ''));
        let answer: TurnAnswer | undefined;
        try {
          answer = await ask(call, id);
          return answer;
        } finally {
          kept.hears(answer);
        }
      }
      return { tryToAsk, haveDone };
    },
  };
}

export type Calls = ReturnType<typeof openCalls>;
export type Agents = Awaited<ReturnType<Calls['openAgents']>>;
