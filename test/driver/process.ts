import { once } from 'node:events';
import type { Socket } from 'node:net';
import type { Insides } from './main.ts';
import { onLine, type Reply, writeLine } from './protocol.ts';

export type MainStep<Result, Argument = undefined> = (insides: Insides, argument: Argument) => Result;

/** A test's end of the line to one main process. */
export interface MainProcess {
  /** Runs the arrow function `step` over there. It travels as text, so it sees none of the test's variables; values travel as JSON. */
  main<Result, Argument = undefined>(step: MainStep<Result, Argument>, argument?: Argument): Promise<Awaited<Result>>;
  /** Resolves when the process has ended. */
  gone: Promise<unknown>;
}

export function mainProcessAt(socket: Socket): MainProcess {
  const waiting = new Map<number, (reply: Reply) => void>();
  let lastId = 0;
  onLine<Reply>(socket, (reply) => waiting.get(reply.id)?.(reply));
  const gone = once(socket, 'close').catch(() => {});
  return {
    gone,
    async main(step, argument) {
      const id = ++lastId;
      const reply = new Promise<Reply>((resolve) => waiting.set(id, resolve));
      writeLine(socket, { id, source: String(step), argument });
      const { value, error } = await Promise.race([
        reply,
        gone.then((): Reply => ({ id, error: 'The application has ended.' })),
      ]);
      waiting.delete(id);
      if (error !== undefined) throw new Error(error);
      return value as never;
    },
  };
}
