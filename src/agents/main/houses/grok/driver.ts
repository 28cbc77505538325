import type { Accounts } from '../../../../accounts/main/index.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { Latency } from '../../latency.ts';
import type { Processes } from '../../processes/index.ts';
import type { Slots } from '../../slots/index.ts';
import type { GrokHouse } from '../isolated-run.ts';
import type { GrokInstances } from './instances.ts';

export interface GrokDriverPorts {
  grok: Pick<GrokInstances, 'activeGrokProvider'>;
  processes: Pick<Processes, 'killTree' | 'segadoInmediato'>;
  slots: Slots;
  latency: Pick<Latency, 'marca'>;
  effort: Pick<Accounts['effort'], 'esfuerzoDe'>;
  /** Whether the CLI runs for the owner's Mac is noted by the process's id. Its failures are ignored. */
  macApunta(reqId: string, pid: number): void;
}

export function createGrokDriver(_context: MainContext, _ports: GrokDriverPorts): GrokHouse {
  return {
    grokRun: async () => ({ error: 'The Grok binary failed trust validation before spawn', safeToReplay: true }),
    grokSinSesion: () => false,
  };
}
