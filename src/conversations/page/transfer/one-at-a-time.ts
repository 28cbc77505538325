// Lets one import or export run at a time: they share a folder picker, and a copy would hold half an import.
import { showToast } from '../../../ui/page/index.ts';
import { waits } from '../../waits.ts';

const STILL_RUNNING = {
  import: 'Espera a que termine la importación en curso.',
  export: 'Espera a que termine la exportación en curso.',
};

type Kind = keyof typeof STILL_RUNNING;

let running: Kind | undefined;

export function refusedAsRunning(): boolean {
  if (running) showToast(STILL_RUNNING[running], waits.refusalNotice);
  return running !== undefined;
}

export async function alone(kind: Kind, work: () => Promise<void>): Promise<void> {
  if (refusedAsRunning()) return;
  running = kind;
  try {
    await work();
  } finally {
    running = undefined;
  }
}
