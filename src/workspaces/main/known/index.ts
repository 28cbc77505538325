import { attemptAsync, messageOf } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { Brought, MetWorkspace, Newcomer } from '../../channels.ts';
import { waits } from '../../waits.ts';
import { instructionsOutside, placesOutside } from '../links/own.ts';
import { isWithinReach } from '../presence.ts';
import { acceptedInClaude } from './accepted.ts';
import { foldersInPlay } from './around.ts';
import { broughtBy } from './brought.ts';
import { type Known, ROOT } from './decisions.ts';

export { createKnown, decisionsFile, type Known, noteRoot } from './decisions.ts';

export interface KnownPorts {
  /** The skills that would leave the folder for everybody's. */
  movableSkills(folder: string): Promise<string[]>;
  /** Those of the named skills that the application has not put there itself. */
  foreignSkills(folder: string, names: string[]): Promise<string[]>;
  /** Called once the user has let in a data root that was new here. */
  welcomeRoot(): void;
}

const NOTHING: Brought = { commands: [], servers: [], skills: [], places: [] };

export function registerKnown(context: MainContext, known: Known, ports: KnownPorts): void {
  const { services, registry } = context;
  const { clock, fs } = services;

  async function foreignIn(folder: string) {
    const brought = await broughtBy(fs, folder);
    return { ...brought, skills: await ports.foreignSkills(folder, brought.skills) };
  }

  async function describe({ id, folder }: MetWorkspace, isAccepted: (folder: string) => boolean): Promise<Newcomer> {
    if (!folder) return { id, brought: NOTHING };
    const real = isWithinReach(context, folder) && (await attemptAsync(() => fs.promises.realpath(folder)));
    if (!real) return { id };
    // It is the user's home, or another workspace has the same folder.
    if (known.isKnown(real)) return { id, brought: NOTHING };
    const places = [...(await placesOutside(fs, folder)), ...instructionsOutside(services, real)];
    // He knows its hooks and servers. That its skills become everybody's is news.
    if (isAccepted(real)) return { id, brought: { ...NOTHING, skills: await ports.movableSkills(folder), places } };
    const found = await Promise.all(foldersInPlay({ services, known }, real).map(foreignIn));
    const all = (kind: 'commands' | 'servers' | 'skills') => [...new Set(found.flatMap((brought) => brought[kind]))];
    return { id, brought: { commands: all('commands'), servers: all('servers'), skills: all('skills'), places } };
  }

  registry.handle('ws:meet', async (workspaces, knownBefore) => {
    const newcomers = known.meet(workspaces, knownBefore);
    const told: Newcomer[] = workspaces.flatMap(({ id }) => (known.isRefused(id) ? { id, isRefused: true } : []));
    if (newcomers.length === 0) return told;
    const isAccepted = acceptedInClaude(services);
    // One after the other: together, dozens would hold up the main loop.
    for (const newcomer of newcomers) {
      // The page waits for all: one on a slow drive counts as away until the next look.
      told.push(await within(clock, waits.newcomerLook, describe(newcomer, isAccepted), { id: newcomer.id }));
    }
    return told;
  });
  registry.handle('ws:decide', (ids, may) => {
    try {
      known.decide(ids, may);
      if (may && ids.includes(ROOT)) ports.welcomeRoot();
      return { ok: true };
    } catch (failure) {
      return { ok: false, error: messageOf(failure) };
    }
  });
}
