import { attempt } from '../base/answer.ts';
import type { PageTransport } from '../shell/index.ts';
import type { AnswerOf, Calls, Invokes } from './channels.ts';

export const WEB_WORKER_SWITCH = '--zuv-web-worker';

type Completion = AnswerOf<Invokes['zuv:web-execution-complete']>;

/** The members that come alive in the worker page of web mode. Elsewhere they send nothing. */
export interface WorkerMembers {
  readonly webMode: boolean;
  webExecutionBlocked(): boolean;
  webExecutionComplete(reqId: string): Promise<Completion>;
  webStorage: Calls['zuv:web-storage'];
  webStorageFailed(): void;
}

const OUTSIDE_THE_WORKER: WorkerMembers = {
  webMode: false,
  webExecutionBlocked: () => false,
  webExecutionComplete: async () => ({ ok: true }),
  webStorage: () => ({ ok: false }),
  webStorageFailed() {},
};

export function workerMembers(transport: PageTransport, webMode: boolean): WorkerMembers {
  if (!webMode) return OUTSIDE_THE_WORKER;
  let blocked: boolean | undefined;
  function askBlocked(): boolean {
    const state = attempt(
      () => transport.call('zuv:web-execution-state', []) as AnswerOf<Calls['zuv:web-execution-state']>,
    );
    return !(state?.ok === true && state.blocked === false);
  }
  return {
    webMode,
    webExecutionBlocked: () => (blocked ??= askBlocked()),
    webExecutionComplete: (reqId) => transport.invoke('zuv:web-execution-complete', [reqId]) as Promise<Completion>,
    webStorage: (request) => transport.call('zuv:web-storage', [request]) as AnswerOf<Calls['zuv:web-storage']>,
    webStorageFailed: () => void transport.call('zuv:web-storage-failed', []),
  };
}
