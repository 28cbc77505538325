import { createQueue } from '../../base/queue.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { createLoopFiles } from './files.ts';
import { createGate, type GatePorts } from './gate.ts';

export interface LoopWork {
  agents: Pick<GatePorts, 'processes'>;
  accounts: Pick<GatePorts, 'signIn'>;
}

const inTurn = createQueue();

/** When every save until now has been attempted. */
export const settled = (): Promise<void> => inTurn(() => {});

export function register(context: MainContext & LoopWork): void {
  const { registry, services, agents, accounts } = context;
  const files = createLoopFiles(context);
  registry.handle('loops:load', (folders) => inTurn(() => files.load(folders)));
  registry.handle('loops:save', (request) => inTurn(() => files.save(request)));
  registry.handle('loop:gate', createGate(services, { ...agents, ...accounts }));
}
