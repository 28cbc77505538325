import { attempt, attemptAsync } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import { waits } from '../../waits.ts';
import { PurgeRefusal } from './failure.ts';
import { wsDentroR } from './paths.ts';
import type { Purger } from './purger.ts';

const LOOKS_AT_TURNS = 40;
const LOOKS_AT_PROCESSES = 10;
const REMOVED_MARK = / \(deleted\)$/;

/** Request id and working folder of the turns that run, or ran, at or inside the folder. */
export function turnsIn({ services: { fs }, turns }: Purger, folder: string): [string, string][] {
  const all = [...turns.folders()];
  const inside = new Set([...new Set(all.map(([, cwd]) => cwd))].filter((cwd) => wsDentroR(fs, cwd, folder)));
  return all.filter(([, cwd]) => inside.has(cwd));
}

export async function stopTurns(purger: Purger, folder: string): Promise<void> {
  const { services, turns } = purger;
  const isLive = (reqId: string) => turns.isLive(reqId);
  const live = turnsIn(purger, folder)
    .map(([reqId]) => reqId)
    .filter(isLive);
  for (const reqId of live) turns.abort(reqId, 'se borró su espacio de trabajo');
  for (let looks = 0; live.some(isLive); looks++) {
    if (looks === LOOKS_AT_TURNS) throw new PurgeRefusal('sus agentes aún no se han parado');
    await pause(services.clock, waits.turnsStop);
  }
}

/** What agents have left at work in the folder. Programs of the user that stand there are none of ours to end. */
async function wsProcesosEn({ services, agentProcesses }: Purger, folder: string): Promise<number[]> {
  const { fs, platform } = services;
  if (platform !== 'linux') return [];
  const names = (await attemptAsync(() => fs.promises.readdir('/proc'))) ?? [];
  const pids = names.filter((name) => /^\d+$/.test(name)).map(Number);
  const cwds = await Promise.all(pids.map((pid) => attemptAsync(() => fs.promises.readlink(`/proc/${pid}/cwd`))));
  const inside = pids.filter((pid, index) => {
    const cwd = cwds[index] ?? '';
    // A folder's own name may end like the mark.
    const path = REMOVED_MARK.test(cwd) && !fs.existsSync(cwd) ? cwd.replace(REMOVED_MARK, '') : cwd;
    return pid !== process.pid && isAtOrBelow(path, folder);
  });
  const ofAgents = inside.length > 0 && (await attemptAsync(() => agentProcesses(services)));
  return ofAgents ? inside.filter((pid) => ofAgents.has(pid)) : [];
}

function signal(pids: number[], name: NodeJS.Signals): void {
  for (const pid of pids) attempt(() => process.kill(pid, name));
}

/** Ends what agents have left in the folder: a development server would go on writing into it. */
export async function endProcesses(purger: Purger, folder: string): Promise<void> {
  const { clock } = purger.services;
  let left = await wsProcesosEn(purger, folder);
  signal(left, 'SIGTERM');
  for (let looks = 0; looks < LOOKS_AT_PROCESSES && left.length > 0; looks++) {
    await pause(clock, waits.processesEnd);
    left = await wsProcesosEn(purger, folder);
  }
  if (left.length === 0) return;
  signal(left, 'SIGKILL');
  await pause(clock, waits.afterKill);
  left = await wsProcesosEn(purger, folder);
  if (left.length > 0) throw new PurgeRefusal('aún hay procesos trabajando en esa carpeta');
}
