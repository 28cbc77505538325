import { attemptAsync } from '../../base/answer.ts';
import type { Fields } from '../../base/json.ts';
import type { StorageChange } from '../../base/storage.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { PageStorage } from '../../shell/index.ts';
import type { WebStorageAnswer, WebStorageRequest } from '../channels.ts';
import type { Executions } from './stores/executions.ts';
import type { createGate } from './stores/gate.ts';

/** What lets the worker page's state and its agent runs survive a crash of the process. */
export interface WorkerStores {
  /** The page's storage. A change that rejects has changed nothing. */
  storage: Pick<PageStorage, 'read' | 'change'>;
  executions: Pick<Executions, 'blocked' | 'complete'>;
  webExecutionHandler: ReturnType<typeof createGate>;
}

/** The change that a request asks for. A key that is missing must never make a removal of everything. */
function changeOf({ op, key, value }: Fields): StorageChange {
  if (op === 'clear') return [];
  if (op !== 'set' && op !== 'remove') throw new Error('Invalid storage operation');
  if (typeof key !== 'string') throw new Error('Invalid storage key');
  if (op === 'remove') return [key];
  if (typeof value !== 'string') throw new Error('Invalid storage value');
  return [key, value];
}

/**
 * Registers the channels of the page in web mode. This comes before any other channel is registered, so that no
 * execution goes past the ledger.
 */
export function registerWorkerChannels(
  { registry, shell }: MainContext,
  { storage, executions, webExecutionHandler }: WorkerStores,
  convFlushedRef: () => Promise<void>,
): void {
  async function serve(request: WebStorageRequest): Promise<WebStorageAnswer> {
    try {
      if (request.op !== 'init') {
        await storage.change(changeOf({ ...request }));
        return { ok: true };
      }
      return { ok: true, stateJSON: JSON.stringify(Object.fromEntries(await storage.read())) };
    } catch {
      return { ok: false };
    }
  }

  /**
   * Turns whose end stands in their chats. One that was stopped or has failed is over as well, once those are on disk.
   */
  const ended = new Set<string>();

  async function confirmEnded(): Promise<void> {
    const stored = [...ended];
    await convFlushedRef();
    // A turn that is refused now comes again with the next.
    for (const reqId of stored) await attemptAsync(() => executions.complete(reqId).then(() => ended.delete(reqId)));
  }

  registry.wrap('chat:send', (handler) => webExecutionHandler('chat:send', handler));
  registry.wrap('loop:gate', (handler) => webExecutionHandler('loop:gate', handler));
  registry.handleSync('zuv:web-storage', serve);
  registry.handleSync('zuv:web-storage-failed', () => {
    // The page could not begin with the state that is on disk. The supervisor starts the process again.
    shell.lifecycle.exit(1);
    return { ok: false };
  });
  registry.handleSync('zuv:web-execution-state', () => ({ ok: true, blocked: executions.blocked() }));
  registry.handle('zuv:web-execution-complete', async (reqId) => {
    await convFlushedRef();
    await executions.complete(reqId);
    return { ok: true };
  });
  registry.on('chat:stored', (reqId) => {
    ended.add(reqId);
    void attemptAsync(confirmEnded);
  });
}
