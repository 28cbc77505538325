import type { Invokes } from '../../bridge/channels.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { Handler } from '../../bridge/main/registry.ts';
import type { StorageMutation, WebStorageAnswer, WebStorageRequest } from '../channels.ts';

type ExecutionChannel = 'chat:send' | 'loop:gate';

/** What lets the worker page's state and its agent runs survive a crash of the process. */
export interface WorkerStores {
  /** Both operations throw unless the state is on disk. */
  storage: {
    /** Answers the whole durable state; the seed counts only while there is none. */
    init(seed: unknown): Record<string, string>;
    mutate(change: StorageMutation): void;
  };
  webExecutions: {
    /** An execution of an earlier start still waits for the user's review. */
    blocked(): boolean;
    complete(reqId: string): void;
  };
  webExecutionHandler<C extends ExecutionChannel>(channel: C, handler: Handler<Invokes[C]>): Handler<Invokes[C]>;
}

/** Call it before any other channel is registered, so that no execution goes past the ledger. */
export function registerWorkerChannels(
  { registry, shell }: MainContext,
  { storage, webExecutions, webExecutionHandler }: WorkerStores,
  convFlushedRef: () => Promise<void>,
): void {
  /** The page must never go on with a state that is not on disk. The supervisor starts the process again. */
  function fail(): { ok: false } {
    shell.lifecycle.exit(1);
    return { ok: false };
  }

  function serve(request: WebStorageRequest): WebStorageAnswer {
    try {
      if (request.op === 'init')
        return { ok: true, stateJSON: JSON.stringify(storage.init(JSON.parse(request.stateJSON))) };
      storage.mutate(request);
      return { ok: true };
    } catch {
      return fail();
    }
  }

  registry.wrap('chat:send', (handler) => webExecutionHandler('chat:send', handler));
  registry.wrap('loop:gate', (handler) => webExecutionHandler('loop:gate', handler));
  registry.handleSync('zuv:web-storage', serve);
  registry.handleSync('zuv:web-storage-failed', fail);
  registry.handleSync('zuv:web-execution-state', () => ({ ok: true, blocked: webExecutions.blocked() }));
  registry.handle('zuv:web-execution-complete', async (reqId) => {
    await convFlushedRef();
    webExecutions.complete(reqId);
    return { ok: true };
  });
}
