// The entry of board-store.cjs, the thread in which a folder's store lives.
import * as fs from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '../../../base/answer.ts';
import { hearFaults, noteFault } from '../../../base/faults.ts';
import { isRecord } from '../../../base/json.ts';
import { KiB } from '../../../base/sizes.ts';
import { encode } from '../../../shell/values.ts';
import type { KanbanStoreOptions } from '../store/index.ts';
import { type Call, createAnswerer, type Reply } from './questions.ts';

export type StoreFolder = Pick<KanbanStoreOptions, 'dir' | 'lastSave' | 'formerLastSave'>;

export interface Question {
  call: Call;
  args: unknown[];
}

/** `encoded` are the fields of the answer that only the page reads, as the shell sends them. */
export type FromThread = (Reply & { encoded: Record<string, string> }) | { failure: string };

/** A fault on its way to those who hear them in the main process. */
export interface ThreadFault {
  fault: Error;
}

const SHORT = 64 * KiB;

const isForPage = (value: unknown) =>
  typeof value === 'string' ? value.length > SHORT : typeof value === 'object' && value !== null;

function pack({ answer, ...news }: Reply): FromThread {
  const fields = isRecord(answer) ? Object.entries(answer) : [];
  const large = fields.filter(([, value]) => isForPage(value));
  if (large.length === 0) return { answer, ...news, encoded: {} };
  return {
    answer: Object.fromEntries(fields.filter(([, value]) => !isForPage(value))),
    ...news,
    encoded: Object.fromEntries(large.map(([key, value]) => [key, encode(value).text])),
  };
}

const folder: StoreFolder = workerData;
const answer = createAnswerer({ ...folder, fs, platform: process.platform, now: Date.now });

function reply({ call, args }: Question): FromThread {
  try {
    return pack(answer(call, args));
  } catch (failure) {
    noteFault(failure);
    return { failure: messageOf(failure) };
  }
}

hearFaults((fault) => parentPort?.postMessage({ fault } satisfies ThreadFault));
parentPort?.on('message', (question: Question) => parentPort?.postMessage(reply(question)));
