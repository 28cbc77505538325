import type { Accounts } from '../../../../accounts/main/index.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { MacServer } from '../../codex/records.ts';
import type { Latency } from '../../latency.ts';
import type { Processes } from '../../processes/index.ts';
import type { Slots } from '../../slots/index.ts';
import type { MuseHouse } from '../isolated-run.ts';
import type { Muse } from './index.ts';

export interface MuseDriverPorts {
  muse: Muse;
  processes: Pick<Processes, 'spawn' | 'killTree' | 'segadoInmediato'>;
  slots: Slots;
  latency: Pick<Latency, 'marca'>;
  effort: Pick<Accounts['effort'], 'esfuerzoDe'>;
  macServer(): MacServer | null | undefined;
}

export function createMuseDriver(_context: MainContext, { muse }: MuseDriverPorts): MuseHouse {
  return {
    metaRun: async () => ({ error: 'Meta failed to start.', safeToReplay: true }),
    metaInstalled: muse.metaInstalled,
    ensureMeta: muse.ensureMeta,
  };
}
