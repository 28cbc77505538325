/*
 * Acts on what the web side keeps on disk: a durable map, a journal of inputs, the executions and
 * the page storage. Those that stand for a command with an outcome append to a file `effects` in
 * the world's home, so that what was done can be compared with what was recorded. Where `arm`
 * stands decides whether opening a store belongs to the step or to its preparation.
 */
import { join } from 'node:path';
import { openPageStorage } from '../../src/app/main/page-state.ts';
import type { Services } from '../../src/base/main/services.ts';
import { createJournal } from '../../src/web/main/journal/index.ts';
import { openDurableMap } from '../../src/web/main/stores/durable-map.ts';
import { createExecutions } from '../../src/web/main/stores/executions.ts';
import type { WebCommand } from '../../src/web/records.ts';
import type { CrashAct } from '../crash.ts';
import type { World } from '../world.ts';

/**
 * Returns a function, so that it can be handed over as `act`. Each call appends one `x`, so two
 * calls leave `xx` and a repeated effect can be seen.
 */
const actOn = (services: Services, world: World) => async () =>
  services.fs.appendFileSync(join(world.home, 'effects'), 'x');

/** Between the two, the log becomes one file with the map. */
export const changeTwice: CrashAct = async ({ services, world }, arm) => {
  const map = openDurableMap(services, join(world.profile, 'web'));
  arm();
  await map.change(['draft', 'the new text']);
  await map.change(['more', 'words']);
  return true;
};

/**
 * The folder and the epoch are the same at each call, so a journal opened later in the same world
 * finds the earlier one's entries. The epoch must match the one that `inputOf` puts in its
 * commands.
 */
const journalOf = (services: Services, world: World) =>
  createJournal({ services, folder: join(world.profile, 'journal'), epoch: 'one', onTimeout() {} });

export const actOnce: CrashAct = async ({ services, world }, arm) => {
  const journal = journalOf(services, world);
  arm();
  await journal.execute('tab-one', inputOf(1), { validate: async () => {}, act: actOn(services, world) });
  return true;
};

/** What each of two does, and that all of it is saved, stands in one file. */
export const actTogether: CrashAct = async ({ services, world }, arm) => {
  const journal = journalOf(services, world);
  const note = (text: string) => services.fs.appendFileSync(join(world.home, 'effects'), text);
  arm();
  // Both callbacks append to the same file, so it shows their order as well: the two acts followed
  // by the save give `12 saved`.
  await journal.executeAll('tab-one', [inputOf(1), inputOf(2)], {
    validate: async () => {},
    act: async ({ seq }) => {
      note(String(seq));
      return { seq };
    },
    async save() {
      note(' saved');
      return {};
    },
  });
  return true;
};

/** The journal that it finds ends in half a line. */
export const reviewDamage: CrashAct = async ({ services, world }, arm) => {
  // Armed before the journal is opened, unlike in the acts above, so that whatever opening does
  // with the damaged end is part of the step.
  arm();
  const journal = journalOf(services, world);
  for (const { key } of journal.reviewPending()) await journal.reconcile(key, () => {});
  return true;
};

export const beginRun: CrashAct = async ({ services, world }, arm) => {
  // Opening the map is preparation; the step is `begin` and the effect after it.
  const executions = createExecutions(services.clock, openDurableMap(services, join(world.profile, 'executions')));
  arm();
  await executions.begin({ reqId: 'run', convId: 'chat', owners: [] });
  // Runs only once `begin` has resolved, so an `x` in the file means that the run's beginning was
  // completed first.
  await actOn(services, world)();
  return true;
};

const takeOver =
  (isWeb: boolean): CrashAct =>
  async ({ services, world }, arm) => {
    arm();
    // Opened after `arm`, so both opening and reading the storage belong to the take-over.
    const storage = openPageStorage(services, world.profile, isWeb);
    await storage.read();
    return true;
  };

export const takeOverForWeb = takeOver(true);
export const takeOverForDesktop = takeOver(false);

/** A click, the input of a tab with this number. */
export const inputOf = (seq: number, more: Partial<WebCommand> = {}): WebCommand => ({
  id: `input-number-${seq}-of-all`,
  seq,
  epoch: 'one',
  node: 'n1',
  event: 'click',
  data: {},
  context: '',
  ...more,
});
