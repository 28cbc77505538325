// Deletes once a week what regenerates itself in the profile folder. Nothing but the places listed here is touched.
import { join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import { DAY } from '../../../base/durations.ts';
import { isRecord } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
import { barreRollouts, type Pass, raizSegura, sweepBackups, sweepEntries } from './sweep.ts';

export { desinstalaServicioFinder } from './finder-service.ts';

export interface HygienePorts {
  /** An agent CLI holds a slot, or was granted one. */
  agentsBusy(): boolean;
}

export interface HygieneStamp {
  ultimoCicloAt: number;
  disparador: 'SEMANAL';
  /** The bytes that were freed. */
  liberado: number;
  /** The number of entries walked and deleted. */
  ficheros: number;
}

const HIGIENE_CADA_MS = 7 * DAY;
const HIGIENE_DIAS_SESIONES = 30;

const TARGETS = [
  { sweep: sweepEntries, age: DAY, roots: ['grok-home/.grok/zuv-tmp'] },
  { sweep: sweepBackups, age: DAY, roots: ['grok-home/.grok/downloads'] },
  {
    sweep: sweepEntries,
    age: 7 * DAY,
    roots: ['grok-home/Library/Caches', 'grok-home/.npm', 'zuv-codex/cache', 'zuv-codex/plugins/cache'],
  },
  {
    sweep: barreRollouts,
    age: HIGIENE_DIAS_SESIONES * DAY,
    roots: ['zuv-codex/sessions', 'subscriptions-runtime/codex/sessions'],
  },
];

const higieneFile = ({ profile }: MainContext) => join(profile, 'higiene.json');

function lastPassAt(context: MainContext): number {
  const stamp = readJsonBounded(context.services.fs, higieneFile(context), MiB);
  return Number((isRecord(stamp) && stamp.ultimoCicloAt) || 0);
}

function postpone(context: MainContext, ports: HygienePorts): null {
  context.services.clock.after(waits.hygienePostponed, () => void attemptAsync(() => cicloDeHigiene(context, ports)));
  return null;
}

/**
 * Deletes what is old enough in the profile. Null when the last pass is less than a week old, or when agents work: then
 * it starts itself again later.
 */
export async function cicloDeHigiene(context: MainContext, ports: HygienePorts): Promise<HygieneStamp | null> {
  const { fs, clock } = context.services;
  const now = clock.now();
  if (lastPassAt(context) > now - HIGIENE_CADA_MS) return null;
  if (ports.agentsBusy()) return postpone(context, ports);

  const pass: Pass = { fs, agentsBusy: () => ports.agentsBusy(), walked: 0, interrupted: false };
  let liberado = 0;
  for (const { sweep, age, roots } of TARGETS) {
    for (const name of roots) {
      const root = await raizSegura(fs, join(context.profile, name), context.profile);
      if (root) liberado += await sweep(root, now - age, pass);
    }
  }
  if (pass.interrupted) return postpone(context, ports);

  const stamp: HygieneStamp = { ultimoCicloAt: now, disparador: 'SEMANAL', liberado, ficheros: pass.walked };
  await attemptAsync(async () => {
    await fs.promises.mkdir(context.profile, { recursive: true });
    await fs.promises.writeFile(higieneFile(context), JSON.stringify(stamp));
  });
  if (liberado) console.log(`[higiene] ${pass.walked} elementos, ${Math.round(liberado / 1_000_000)} MB liberados`);
  return stamp;
}
