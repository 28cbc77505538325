// The entry of relay-files.cjs, the thread in which the explorer waits for the disk.
import { spawnSync } from 'node:child_process';
import * as fs from 'node:fs';
import { parentPort } from 'node:worker_threads';
import { hearFaults, noteFault } from '../../../../base/faults.ts';
import type { Fields } from '../../../../base/json.ts';
import { sentenceOf } from '../explorer/failures.ts';
import { createExplorer } from '../explorer/index.ts';
import type { FilesAnswer } from '../records.ts';

export interface FilesQuestion {
  id: string;
  a: Fields;
}

export type FromFilesThread =
  /** The identity of the root, before anything is done in it: the thread may never get to its answer. */
  | { pin: string; root: unknown }
  | { id: string; value: FilesAnswer }
  /** A fault of the thread's code, on its way to those who hear faults in the main process. */
  | { fault: Error };

const SENTENCE_MAX = 2000;

const post = (message: FromFilesThread) => parentPort?.postMessage(message);

const filesOp = createExplorer({ fs, spawnSync, now: Date.now });

function valueFor(a: Fields): FilesAnswer {
  try {
    return { ...filesOp(a, (pin) => post({ pin, root: a.root })), ok: true };
  } catch (failure) {
    noteFault(failure);
    return { ok: false, error: sentenceOf(failure).slice(0, SENTENCE_MAX) };
  }
}

hearFaults((fault) => post({ fault }));
parentPort?.on('message', ({ id, a }: FilesQuestion) => post({ id, value: valueFor(a) }));
