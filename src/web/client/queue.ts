// What the user does, on its way to the server: one after another, each once.
import type { CommandResult } from '../records.ts';
import type { ReceiptAnswer } from './delivery.ts';
import type { Message } from './messages.ts';
import type { Parts } from './parts.ts';
import { createServerFields } from './server-fields.ts';
import { checkGeneration, failure, isUnanswered, marksOf, textOfFailure } from './state.ts';
import { NODE } from './view.ts';

export type InputData = Record<string, unknown>;

/** In place of a context, for text: it belongs to its field, whatever has opened over it meanwhile. */
export const ANYWHERE = '';

interface CommandAnswer {
  result: Partial<CommandResult>;
}

interface RequestAnswer {
  next: number;
  /** What came of each input. There are fewer when the next was refused: that comes again, with those behind it. */
  results?: CommandResult[];
  /** The last input's result, which is all that is known when the answer was lost. */
  result?: CommandResult;
}

interface Waiting {
  node: string;
  event: string;
  context: string;
  generation: number;
  data: InputData | (() => InputData);
  hasLeft?: boolean;
  /** The version of the content that a rich text was made from. */
  version?: number;
  /** There once the input has acted. */
  answer?: CommandAnswer;
  /** How many operations came before it. */
  operations: number;
  /** True when the text that it was for has not reached the server. */
  isVoid?: boolean;
  /** The message that this brings, or sends on there. */
  message?: Message | undefined;
  job: Promise<CommandAnswer | undefined>;
}

/** Inputs of which only the newest counts while one waits. */
const MERGED = ['scroll', 'pointermove', 'mousemove', 'dragover', 'input'];
/** Inputs that act. What else goes with a press is not worth a word when it comes too late. */
const ACTIONS = ['click', 'dblclick', 'contextmenu', 'keydown', 'drop'];
/** Inputs that begin a new group: what they tell hangs on the answer to what came before them. */
const FIRST = ['input', 'change', 'scroll'];
/** The events of a press. The browser tells the rest of it right after them. */
const PRESSES = ['pointerdown', 'mousedown', 'pointerup', 'mouseup'];

/** Whether this is a letter that was typed ahead: its data is asked for as it leaves. */
const isLetter = ({ event, data }: Waiting) => event === 'keydown' && typeof data === 'function';

/** Whether this presses for a message: its words go ahead as an input of their own. */
const isSender = ({ event, message }: Waiting) => message !== undefined && event !== 'input';

/** Whether the input must not leave any more. */
const isOff = (entry: Waiting) => entry.isVoid || (isSender(entry) && entry.message?.isBack);

const CONFLICT = 'Cambio pendiente: vuelve a conectar antes de repetir la acción.';
/** What the server's journal says to programs. */
const OF_JOURNAL = /^(?:ambiguous|command|operation|reviewed|sequence|stale) /;
export const VIEW_CHANGED = 'La vista ha cambiado; vuelve a seleccionar el destino.';

export const idOf = (element: Element | null | undefined) => element?.getAttribute(NODE) ?? '';

export function createQueue(parts: Parts) {
  const { state, view } = parts;
  const fields = createServerFields(parts);
  /** What is still to be done, in the order in which it leaves. */
  const waiting: Waiting[] = [];
  /** The inputs that left last, as long as nobody knows what has come of them. */
  let unsettled: Waiting[] = [];
  let operations = 0;
  /** The operations that are not over, by the control that they were begun under. */
  const underWay = new Set<{ generation: number }>();
  let last: { generation: number; job: Promise<unknown> } = { generation: 0, job: Promise.resolve() };

  /** Does a job after those before it, but for those from before control changed hands: their answers count no more. */
  function inTurn<Result>(job: () => Promise<Result>): Promise<Result> {
    const { generation } = state;
    const done = last.generation === generation ? last.job.then(job) : job();
    last = { generation, job: done.catch(() => {}) };
    return done;
  }

  /** An input of the same kind that has not left yet, and whose place matters to nothing that waits behind it. */
  function earlier({ node, event, context, generation }: Waiting): Waiting | undefined {
    const isOver = (entry: Waiting) =>
      entry.hasLeft || !MERGED.includes(entry.event) || entry.operations !== operations;
    const first = waiting.findLastIndex(isOver) + 1;
    const isSame = (entry: Waiting) =>
      entry.node === node && entry.event === event && entry.context === context && entry.generation === generation;
    return MERGED.includes(event) ? waiting.slice(first).find(isSame) : undefined;
  }

  /** Whether nothing is under way. What was begun before control changed hands is over, answered or not. */
  const isIdle = () => [...waiting, ...underWay].every(({ generation }) => generation !== state.generation);

  /** What leaves together with an input. Whatever follows an action is for what that brings about. */
  function groupOf(first: Waiting): Waiting[] {
    const group = [first];
    // Of several inputs only the last one's result outlives a lost answer, and the next text needs this one's version.
    if (first.event === 'input' && fields.versionOf(first.node) !== undefined) return group;
    for (const entry of waiting.slice(waiting.indexOf(first) + 1)) {
      const last = group.at(-1) as Waiting;
      const isWord = isLetter(last) && isLetter(entry);
      const isOver = (ACTIONS.includes(last.event) && !isWord) || entry.operations !== first.operations;
      if (isOver || FIRST.includes(entry.event) || isOff(entry) || entry.generation !== first.generation) break;
      group.push(entry);
    }
    return group;
  }

  /** What an input says, as things stand when it leaves. */
  function contentOf(entry: Waiting): InputData {
    const { node, data } = entry;
    const content = typeof data === 'function' ? data() : { ...data };
    // An edit before this one may have been answered only now.
    entry.version = content.html === undefined ? undefined : fields.versionOf(node);
    if (entry.version !== undefined) content.editorVersion = entry.version;
    if (typeof content.value === 'string') fields.noteSent(node, content.value);
    return content;
  }

  /** Takes out of the fields what the server has taken there. */
  function learnTexts(last: Waiting, results: Partial<CommandResult>[]): void {
    const message = isSender(last) ? last.message : undefined;
    const texts = results.flatMap(({ edited }) => edited ?? []);
    for (const edited of texts) if (edited.node !== message?.node) fields.cutSent(edited, waiting);
    const own = texts.findLast(({ node }) => node === message?.node);
    if (message && (own || last.answer)) parts.edits.messages.settle(message, own?.value);
  }

  async function send(group: Waiting[]): Promise<void> {
    const { client, seq, epoch, generation } = state;
    const commands = group.map((entry, at) => {
      const { node, event, context } = entry;
      entry.hasLeft = true;
      if (entry.message && isSender(entry)) entry.message.hasLeft = true;
      return { id: crypto.randomUUID(), seq: seq + at, epoch, node, event, data: contentOf(entry), context };
    });
    const { id = '' } = commands.at(-1) ?? {};
    const receipt = { client, id, seq: seq + group.length - 1, epoch };
    unsettled = group;
    const answer = await parts.delivery.perform(receipt, () =>
      parts.request<RequestAnswer>('/command', { client, commands }),
    );
    const results: Partial<CommandResult>[] = answer.results ?? group.map(() => ({}));
    // All inputs have acted when the last one has, which is the only one that a lost answer leaves something of.
    if (!answer.results) Object.assign(results.at(-1) ?? {}, answer.result);
    for (const [at, entry] of group.entries()) {
      entry.answer = results[at] && { result: results[at] };
      if (entry.message && entry.answer) entry.message.isThere = true;
    }
    // Whoever has taken control anew meanwhile has learnt of this by the receipt.
    if (unsettled !== group) return;
    unsettled = [];
    // Also done without control: the words would be sent once more when it is back, or go with an older view.
    learnTexts(group.at(-1) as Waiting, results);
    fields.keepVersion(group[0] as Waiting, results[0]?.editorVersion);
    // A new start of the server counts its views anew.
    if (state.epoch !== epoch) return;
    for (const { revision = 0 } of results) state.revisionFloor = Math.max(state.revisionFloor, revision);
    if (state.generation === generation) state.seq = answer.next;
  }

  async function deliver(entry: Waiting): Promise<CommandAnswer | undefined> {
    const { node, event, generation } = entry;
    if (!entry.answer) {
      if (PRESSES.includes(event)) await new Promise((told) => setTimeout(told));
      if (isOff(entry) || !state.isController || state.generation !== generation) {
        throw failure('Sin control: la acción sigue pendiente', { isStale: true });
      }
      if (event === 'scroll' && !view.nodes.get(node)?.isConnected) return undefined;
      await send(groupOf(entry));
    }
    if (state.generation !== generation) {
      const hasActed = entry.answer !== undefined;
      throw failure('Servidor reiniciado durante el envío', { isStale: true, hasActed });
    }
    return entry.answer;
  }

  /**
   * Gives control up for an input that was refused, or of which nobody knows what has become, and says so. What to do is
   * said last, for it tells more than that the line is down.
   */
  function loseAnswer(error: unknown, told = textOfFailure(error)): void {
    const marks = marksOf(error);
    const isCut = isUnanswered(marks);
    if (isCut) parts.tools.warn(told);
    parts.connection.doubt();
    parts.control.lose(marks.status === 409);
    if (!isCut) parts.tools.warn(told);
  }

  function fail(error: unknown, { node, event, generation, message }: Waiting): undefined {
    const marks = marksOf(error);
    const isCurrent = state.generation === generation;
    // What has surely not acted. Of anything else nobody knows until control is back.
    const isRefused = event !== 'input' && (marks.isStale || marks.isNotDispatched);
    if (message && isCurrent && (isRefused || (marks.wasLost && !marks.isNotDispatched))) {
      parts.edits.messages.giveBack(message);
    }
    if (marks.isStale || !isCurrent) throw error;
    if (!marks.isNotDispatched) {
      loseAnswer(error, marks.status === 409 ? CONFLICT : undefined);
    } else if (event === 'scroll') {
      return undefined;
    } else if (event === 'input') {
      fields.drop(node);
      // A press on "Enviar" must not send what stood there before.
      for (const entry of waiting) entry.isVoid ||= ACTIONS.includes(entry.event);
      parts.tools.notice(VIEW_CHANGED);
      if (message) parts.edits.messages.refuse(message, marks.status);
    } else if (ACTIONS.includes(event)) {
      parts.tools.notice(VIEW_CHANGED);
    }
    throw Object.assign(error as Error, { isTold: true });
  }

  return {
    /** While this is true, what the server says is how things are. */
    isIdle,

    /** Whether a press or a key of the user's is on its way. Letters are kept by themselves. */
    isActing: () =>
      waiting.some(
        ({ event, generation, data }) =>
          generation === state.generation && ACTIONS.includes(event) && typeof data !== 'function',
      ),

    /**
     * Whether the user has gone on from what the server works on: to a field of his own choice, with another press, or by
     * closing what it may just be showing.
     */
    isMovingOn: () =>
      waiting.some(({ event, data, hasLeft }) => {
        const isClosing = typeof data === 'object' && data.key === 'Escape';
        return event === 'focusin' || (ACTIONS.includes(event) && (!hasLeft || isClosing));
      }),

    hasSent: fields.hasSent,
    catchUp(): void {
      fields.catchUp();
      parts.edits.messages.catchUp();
    },

    /**
     * Sends an input in its turn. `data` may be a function, which is asked when it leaves. Answers nothing when the
     * input has become pointless.
     */
    enqueue(
      target: Element | string,
      event: string,
      data: Waiting['data'] = {},
      context = state.context,
      message?: Message,
    ): Promise<CommandAnswer | undefined> {
      if (!state.isController) return Promise.reject(failure('Esta pestaña está en modo lectura', { isStale: true }));
      const node = typeof target === 'string' ? target : idOf(target);
      if (!node) return Promise.reject(failure('Control no disponible', { isStale: true }));
      const isAct = typeof data === 'object' && [...ACTIONS, ...PRESSES].includes(event);
      if (isAct) parts.ahead.flush();
      const { generation } = state;
      const entry = { node, event, context, generation, data, operations, message } as Waiting;
      const before = earlier(entry);
      if (before) {
        Object.assign(before, { data, message });
        return before.job;
      }
      waiting.push(entry);
      entry.job = inTurn(() => deliver(entry))
        .catch((error) => fail(error, entry))
        .finally(() => {
          waiting.splice(waiting.indexOf(entry), 1);
          parts.connection.settled();
        });
      return entry.job;
    },

    /** Has what waits for this field say what stands in it now, whatever is typed before it leaves. */
    freeze(node: string): void {
      for (const entry of waiting) {
        if (entry.node === node && typeof entry.data === 'function') entry.data = entry.data();
      }
    },

    /** Does something else that acts on the server, in its turn. `task` sends it under the number that is next then. */
    queueOperation<Answer extends { next: number; revision?: number; result?: { revision?: number } }>(
      task: () => Promise<Answer>,
      tellsRefusal = false,
    ): Promise<Answer> {
      parts.ahead.flush();
      const { generation } = state;
      const operation = { generation };
      operations++;
      underWay.add(operation);
      return inTurn(async () => {
        if (!state.isController || state.generation !== generation) {
          throw failure('Esta pestaña no tiene el control', { isStale: true });
        }
        try {
          const answer = await task();
          checkGeneration(state, generation, 'Servidor reiniciado durante la operación');
          state.seq = answer.next;
          state.revisionFloor = Math.max(state.revisionFloor, answer.revision ?? answer.result?.revision ?? 0);
          return answer;
        } catch (error) {
          const { isStale, isNotDispatched } = marksOf(error);
          if (isStale || state.generation !== generation) throw error;
          if (isNotDispatched && tellsRefusal) throw error;
          if (isNotDispatched) parts.tools.notice(textOfFailure(error));
          else loseAnswer(error, OF_JOURNAL.test(textOfFailure(error)) ? CONFLICT : undefined);
          throw Object.assign(error as Error, { isTold: true });
        }
      }).finally(() => {
        underWay.delete(operation);
        parts.connection.settled();
      });
    },

    /** Learns what became of the inputs under way when control was lost. The view shows what the fields hold now. */
    learn(receipt: ReceiptAnswer['receipt'] = null): void {
      parts.edits.messages.learn(receipt !== null);
      parts.drafts.offerLeft();
      const { edited, editorVersion } = (receipt?.result ?? {}) as Partial<CommandResult>;
      if (edited) fields.cutSent(edited, waiting);
      const last = unsettled.at(-1);
      if (last) fields.keepVersion(last, editorVersion);
      for (const node of parts.edits.all().keys()) {
        const value = view.textOf(node);
        if (typeof value !== 'string') continue;
        // Once the last input is written down, all before it have acted. It may be the key that sent an earlier text.
        const isOpen = receipt?.status !== 'committed' && last?.event === 'input' && last.node === node;
        if (receipt && last && !isOpen) fields.cutSent({ node, value }, waiting);
        else fields.noteShown(node, value);
      }
      unsettled = [];
    },

    /** Forgets what the fields hold: the server has begun anew, or somebody else may have written. */
    forgetTexts(): void {
      fields.forget();
      unsettled = [];
    },
  };
}

export type Queue = ReturnType<typeof createQueue>;
