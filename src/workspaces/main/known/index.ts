import { attemptAsync, messageOf } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { Brought, MetWorkspace, Newcomer } from '../../channels.ts';
import { waits } from '../../waits.ts';
import { instructionsOutside, placesOutside } from '../links/own.ts';
import { isWithinReach } from '../presence.ts';
import { broughtBy, runByAsync } from './brought.ts';
import { type Known, ROOT } from './decisions.ts';

export {
  copyDecisions,
  createKnown,
  decisionsFile,
  type Known,
  lastPlaceOf,
  letNothingGoOn,
  notePlace,
  noteRoot,
  takeRootAsOwn,
} from './decisions.ts';

export interface KnownPorts {
  /** The skills that would leave the folder for everybody's. */
  movableSkills(folder: string): Promise<string[]>;
  /** Those of the named skills that the application has not put there itself. */
  foreignSkills(folder: string, names: string[]): Promise<string[]>;
  /** Called once the user has let in a data root that was new here. */
  welcomeRoot(): void;
}

function together(found: Partial<Brought>[]): Brought {
  const all = (kind: keyof Brought) => [...new Set(found.flatMap((brought) => brought[kind] ?? []))];
  return { commands: all('commands'), servers: all('servers'), skills: all('skills'), places: all('places') };
}

const NOTHING = together([]);

export function registerKnown(context: MainContext, known: Known, ports: KnownPorts): void {
  const { services, registry } = context;
  const { clock, fs } = services;

  async function foreignIn(folder: string) {
    const brought = await broughtBy(fs, folder);
    return { ...brought, skills: await ports.foreignSkills(folder, brought.skills) };
  }

  const realPathOf = async (folder: string) =>
    isWithinReach(context, folder) ? attemptAsync(() => fs.promises.realpath(folder)) : undefined;

  async function describe({ id, folder }: MetWorkspace): Promise<Newcomer> {
    if (!folder) return { id, brought: NOTHING };
    const real = await realPathOf(folder);
    if (!real) return { id };
    if (known.waitsInCopy(id)) return { id, isCopied: true, brought: NOTHING };
    const itself = known.mayWorkIn(folder) ? [] : [real];
    // It is the user's home, or another workspace has the same folder.
    if (known.isKnown(real)) return { id, brought: { ...NOTHING, places: itself } };
    const places = [...itself, ...(await placesOutside(fs, folder)), ...instructionsOutside(services, real)];
    // He knows its hooks and servers. That its skills become everybody's is news.
    if (known.isAccepted(real)) {
      return { id, brought: { ...NOTHING, skills: await ports.movableSkills(folder), places } };
    }
    const found = await Promise.all(known.inPlay(real).map(foreignIn));
    return { id, brought: together([...found, { places }]) };
  }

  /** What would run of what has reached a folder that brought nothing. */
  async function newsIn(folder: string): Promise<Brought> {
    const real = await realPathOf(folder);
    if (!real) return NOTHING;
    const news = together(await Promise.all(known.inPlay(real).map((one) => runByAsync(fs, one))));
    return news.commands.length + news.servers.length > 0 && known.isAccepted(real) ? NOTHING : news;
  }

  registry.handle('ws:meet', async (workspaces, knownBefore) => {
    const newcomers = known.meet(workspaces, knownBefore);
    const told: Newcomer[] = workspaces.flatMap(({ id }) => (known.isRefused(id) ? { id, isRefused: true } : []));
    // One after the other: together, dozens would hold up the main loop.
    for (const newcomer of newcomers) {
      // The page waits for all: one on a slow drive counts as away until the next look.
      told.push(await within(clock, waits.newcomerLook, describe(newcomer), { id: newcomer.id }));
    }
    const clean = known.clean().map(async ({ id, folder, isRefused }): Promise<Newcomer> => {
      if (isRefused) return { id, isClean: true, isRefused };
      return {
        id,
        isClean: true,
        brought: await within(clock, waits.newcomerLook, newsIn(folder), NOTHING),
      };
    });
    return [...told, ...(await Promise.all(clean))];
  });
  registry.handle('ws:decide', (ids, may) => {
    try {
      known.decide(ids, may);
      if (may !== false && ids.includes(ROOT)) ports.welcomeRoot();
      return { ok: true };
    } catch (failure) {
      return { ok: false, error: messageOf(failure) };
    }
  });
}
