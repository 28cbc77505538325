// File operations, one after the other in a thread of their own: the main loop runs the agents' turns and never waits for
// a disk.
import { Worker } from 'node:worker_threads';
import { attempt, messageOf } from '../../../../base/answer.ts';
import { type Cancel, type Clock, within } from '../../../../base/clock.ts';
import { noteFault } from '../../../../base/faults.ts';
import { randomHex } from '../../../../base/ids.ts';
import { recordOf } from '../../../../base/json.ts';
import { waits } from '../../../waits.ts';
import type { FilesAnswer } from '../records.ts';
import type { FilesQuestion, FromFilesThread } from './worker.ts';

const OUTSTANDING_MAX = 4;
const OPERATION_MS = 60_000;

const refusal = (error: string): FilesAnswer => ({ ok: false, error });

const STILL_BUSY = refusal('el disco sigue ocupado con la operación anterior: espera un momento');
const TOO_MANY = refusal('hay demasiadas operaciones de archivos en curso: espera un momento');
const TOO_LATE = refusal('el disco no respondió en 60 s: el resultado es incierto, vuelve a abrir la carpeta');
const INTERRUPTED = refusal('la operación de archivos se interrumpió: vuelve a intentarlo');

interface Outstanding {
  answer(value: FilesAnswer): void;
  cancel: Cancel;
  thread: Worker;
}

export function createFilesThread(clock: Clock, script: string) {
  let filesW: Worker | undefined;
  /** A thread that took too long. Until it has really ended, a second one could work on the same files. */
  let filesMuriendo: Worker | undefined;
  let isOver = false;
  /** The operation that was asked for last. Those before it are over by its end. */
  let last: Promise<unknown> = Promise.resolve();
  const filesEspera = new Map<string, Outstanding>();
  /** The identity of each root. A folder that takes the place of one is refused, also by a new thread. */
  const FILES_RAIZ_RELE = new Map<unknown, string>();

  function settle(id: string, value: FilesAnswer): void {
    const operation = filesEspera.get(id);
    filesEspera.delete(id);
    operation?.cancel();
    operation?.answer(value);
  }

  function interrupt(thread: Worker): void {
    for (const [id, operation] of [...filesEspera]) if (operation.thread === thread) settle(id, INTERRUPTED);
  }

  function hear(message: FromFilesThread): void {
    if ('fault' in message) noteFault(message.fault);
    else if ('id' in message) settle(message.id, message.value);
    else if (!FILES_RAIZ_RELE.has(message.root)) FILES_RAIZ_RELE.set(message.root, message.pin);
  }

  function start(): Worker {
    const thread = new Worker(script);
    function lose(): void {
      if (filesW === thread) filesW = undefined;
      interrupt(thread);
    }
    thread.unref();
    thread.on('message', hear);
    thread.on('error', (failure) => {
      console.error(`[archivos] ${messageOf(failure)}`);
      lose();
    });
    thread.on('exit', () => {
      if (filesMuriendo === thread) filesMuriendo = undefined;
      lose();
    });
    return thread;
  }

  function giveUp(id: string, thread: Worker): void {
    settle(id, TOO_LATE);
    if (filesW !== thread) return;
    filesW = undefined;
    filesMuriendo = thread;
    void thread.terminate();
    interrupt(thread);
  }

  async function allAnswered(): Promise<void> {
    let answered: unknown;
    // Others may come meanwhile.
    while (answered !== last) {
      answered = last;
      await last;
    }
  }

  /** Settles once what has begun is over and answered, unless the disk hangs. */
  const settled = () => within(clock, waits.answersAtQuit, allAnswered(), undefined);

  return {
    /** Carries out an operation in the thread. Resolves with its answer, and never rejects. */
    async filesEnHilo(given: unknown): Promise<FilesAnswer> {
      if (isOver) return INTERRUPTED;
      if (filesMuriendo) return STILL_BUSY;
      if (filesEspera.size >= OUTSTANDING_MAX) return TOO_MANY;
      filesW ??= attempt(start);
      const thread = filesW;
      if (!thread) return INTERRUPTED;
      const request = recordOf(given);
      const id = randomHex(8);
      const answered = new Promise<FilesAnswer>((answer) => {
        const cancel = clock.after(OPERATION_MS, () => giveUp(id, thread));
        filesEspera.set(id, { answer, cancel, thread });
        const a = { ...request, _raizId: FILES_RAIZ_RELE.get(request.root) };
        thread.postMessage({ id, a } satisfies FilesQuestion);
      });
      last = answered;
      return answered;
    },
    settled,
    /** Lets nothing more begin, and settles once the rest is over. For a quit. */
    async finish(): Promise<void> {
      isOver = true;
      await settled();
    },
    end(): void {
      isOver = true;
      void filesW?.terminate();
    },
  };
}
