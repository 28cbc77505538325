// The store in a thread of its own, so that no board is ever parsed, hashed or written on the main loop.
import { Worker } from 'node:worker_threads';
import { noteFault } from '../../../base/faults.ts';
import { recordOf } from '../../../base/json.ts';
import { createQueue } from '../../../base/queue.ts';
import { asEncoded } from '../../../shell/values.ts';
import type { Call, Reply } from './questions.ts';
import type { FromThread, Question, StoreFolder, ThreadFault } from './worker.ts';

/** The user reads it as the reason for which nothing was saved. */
const ENDED = 'el almacén del tablero se ha interrumpido';

interface Thread {
  isOver(): boolean;
  end(): void;
  ask(question: Question): Promise<Reply>;
}

/** The byte arrays of a question. They change hands and are not copied. */
function bytesOf({ args }: Question): ArrayBuffer[] {
  const fields = Object.values(recordOf(args[0]));
  return fields.flatMap((field) => (field instanceof Uint8Array ? [field.buffer as ArrayBuffer] : []));
}

function startThread(script: string, workerData: StoreFolder, onDeath: (failure: unknown) => void): Thread {
  const worker = new Worker(script, { workerData });
  let waiting: { resolve(message: FromThread): void; reject(failure: unknown): void } | undefined;
  let isOver = false;

  function fail(failure: unknown): void {
    if (isOver) return;
    isOver = true;
    onDeath(failure);
    waiting?.reject(failure);
  }

  worker.on('message', (message: FromThread | ThreadFault) =>
    'fault' in message ? noteFault(message.fault) : waiting?.resolve(message),
  );
  worker.on('error', fail);
  worker.on('exit', () => fail(new Error(ENDED)));
  // Only a question keeps the process alive.
  worker.unref();

  async function put(question: Question): Promise<FromThread> {
    const answered = new Promise<FromThread>((resolve, reject) => {
      waiting = { resolve, reject };
    });
    worker.postMessage(question, bytesOf(question));
    worker.ref();
    return answered.finally(() => worker.unref());
  }

  return {
    isOver: () => isOver,
    end() {
      isOver = true;
      void worker.terminate();
    },
    async ask(question) {
      const message = await put(question);
      if ('failure' in message) throw new Error(message.failure);
      const { encoded, ...reply } = message;
      const unread = Object.entries(encoded).map(([key, text]) => [key, asEncoded(text)]);
      if (unread.length === 0) return reply;
      return { ...reply, answer: { ...recordOf(reply.answer), ...Object.fromEntries(unread) } };
    },
  };
}

/**
 * Asks one question after the other. A thread that died takes its question along, which then rejects: what it was to
 * write is on the disk whole or not at all. The next question starts another thread.
 */
export function openThread(script: string, folder: StoreFolder, onDeath: (failure: unknown) => void) {
  const inTurn = createQueue();
  let thread: Thread | undefined;

  return {
    /**
     * Asks the store. Undefined while the folder is not there, also when it went away meanwhile: the store saw an empty
     * place then, so the next question gets a store that knows nothing and tells its board anew. A layout that was
     * still written counts: the page would take it for somebody else's when the folder is back, and drop what it
     * changed meanwhile.
     */
    ask: (isThere: () => boolean, call: Call, args: unknown[]): Promise<Reply | undefined> =>
      inTurn(async () => {
        if (!isThere()) return undefined;
        if (!thread || thread.isOver()) thread = startThread(script, folder, onDeath);
        const reply = await thread.ask({ call, args });
        if (isThere()) return reply;
        thread.end();
        return call === 'saveUi' && recordOf(reply.answer).ok === true ? { answer: reply.answer } : undefined;
      }),
    settled: () => inTurn(() => {}),
  };
}
