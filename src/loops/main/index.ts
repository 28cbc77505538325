import { createQueue } from '../../base/queue.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { LoopsSaveRequest } from '../channels.ts';
import { createLoopFiles } from './files.ts';
import { createGate, type GatePorts } from './gate.ts';

export interface LoopWork {
  agents: Pick<GatePorts, 'processes'>;
  accounts: Pick<GatePorts, 'signIn'>;
}

const inTurn = createQueue();

/** Settles when every save until now has been attempted. */
export const settled = (): Promise<void> => inTurn(() => {});

/** Saves again what the disk has refused. */
let saveAgain: (() => Promise<boolean>) | undefined;

/** Whether nothing would be lost by ending now. */
export const keepUnsaved = (): Promise<boolean> => inTurn(async () => (await saveAgain?.()) ?? true);

export function register(context: MainContext & LoopWork): void {
  const { registry, services, agents, accounts } = context;
  const files = createLoopFiles(context);

  async function save(request: LoopsSaveRequest, heard: number) {
    const answer = await files.save(request, heard);
    // What another writer has changed meanwhile would be refused for ever: only the page can bring both together.
    const isRefused = !answer.ok && !answer.unread?.length;
    saveAgain = isRefused ? async () => (await save(request, heard)).ok : undefined;
    return answer;
  }

  registry.handle('loops:load', (folders) => inTurn(() => files.load(folders)));
  registry.handle('loops:save', (request) => {
    const heard = files.loads();
    return inTurn(() => save(request, heard));
  });
  registry.handle('loop:gate', createGate(services, { ...agents, ...accounts }));
}
