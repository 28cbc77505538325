// What the web server has asked and the main process has not yet answered.
import { messageOf } from '../../../base/answer.ts';
import { recordOf, textOf } from '../../../base/json.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { openToWeb, withBytes } from './attachments.ts';
import type { Kinds } from './frames.ts';

/** The calls for which the user may be asked something, as long as one of them runs. */
const RETIENE = ['chat:send', 'loop:gate'];

export interface CallsPorts {
  fs: FileSystem;
  invoke(ch: string, args: unknown[]): unknown;
  /** Gives a turn's answer its last touch. */
  mark(id: string, value: unknown): unknown;
  /** Writes a result to the disk. Tells whether it outlives the engine from then on. */
  store(id: string, text: string): Promise<boolean>;
  /** The call is over, with this result as JSON. */
  answered(id: string, text: string): void;
  /** The answer to this turn cannot be lost any more. */
  turnStored(reqId: string): void;
}

interface Call {
  ch: string;
  args: unknown[];
  reqId?: string;
  running?: Promise<void>;
}

export interface Calls {
  has(id: string): boolean;
  isTurnRunning(reqId: string): boolean;
  mayAsk(): boolean;
  ids(): string[];
  /** The ids of the calls for turns. */
  turns(): string[];
  add(call: Kinds['call']): void;
  /** Settles when the call is over. One that runs already is only waited for. */
  run(id: string): Promise<void>;
}

/** The id of the turn that a call asks for. */
export function turnOf({ ch, args }: Kinds['call']): string | undefined {
  return (ch === 'chat:send' && textOf(recordOf(args[0]).reqId)) || undefined;
}

export function createCalls({ fs, invoke, mark, store, answered, turnStored }: CallsPorts): Calls {
  const inflight = new Map<string, Call>();
  const idsOf = (fits: (call: Call) => boolean) => [...inflight].flatMap(([id, call]) => (fits(call) ? [id] : []));

  function resultText(id: string, value: unknown): string {
    try {
      return JSON.stringify({ t: 'result', id, ok: true, value: value ?? null });
    } catch (failure) {
      throw new Error(`respuesta del motor no serializable: ${messageOf(failure)}`);
    }
  }

  async function resultOf(id: string, { ch, args }: Call): Promise<string> {
    try {
      const value = mark(id, await invoke(ch, withBytes(ch, args)));
      const error = await openToWeb(fs, ch, args[0], value);
      return error ? JSON.stringify({ t: 'result', id, ok: false, value, error }) : resultText(id, value);
    } catch (failure) {
      return JSON.stringify({ t: 'result', id, ok: false, error: messageOf(failure) });
    }
  }

  async function carryOut(id: string, call: Call): Promise<void> {
    const text = await resultOf(id, call);
    const isStored = await store(id, text);
    inflight.delete(id);
    answered(id, text);
    if (isStored && call.reqId) turnStored(call.reqId);
  }

  return {
    has: (id) => inflight.has(id),
    isTurnRunning: (reqId) => idsOf((call) => call.reqId === reqId).length > 0,
    mayAsk: () => idsOf(({ ch }) => RETIENE.includes(ch)).length > 0,
    ids: () => [...inflight.keys()],
    turns: () => idsOf(({ ch }) => ch === 'chat:send'),
    add: (call) => void inflight.set(call.id, { ch: call.ch, args: call.args, reqId: turnOf(call) }),
    async run(id) {
      const call = inflight.get(id);
      if (!call) return;
      call.running ??= carryOut(id, call);
      await call.running;
    },
  };
}
