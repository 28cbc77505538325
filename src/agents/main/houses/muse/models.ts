// The live list of Meta's models. Whoever asks never waits for an installation.
import { cliPaths } from '../../../../accounts/main/cli-paths.ts';
import type { Accounts } from '../../../../accounts/main/index.ts';
import type { ModelEntry } from '../../../../accounts/records.ts';
import { attemptAsync } from '../../../../base/answer.ts';
import type { Services } from '../../../../base/main/services.ts';
import type { Processes } from '../../processes/index.ts';
import { buildMuseEnv } from './command.ts';
import { prepareMuseHome } from './homes.ts';
import type { MuseProgram } from './program.ts';
import { museModelList, parseMuseModels } from './serve.ts';

/**
 * A good list is served from memory for ten minutes.
 */
const FRESH = 10 * 60_000;
/**
 * After a failed or empty answer, the next attempt waits two minutes.
 */
const AFTER_FAILURE = 2 * 60_000;

export interface MuseModelPorts {
  processes: Pick<Processes, 'spawn' | 'killTree'>;
  program: Pick<MuseProgram, 'bin' | 'metaInstalled' | 'ensureMeta'>;
  accounts(): Accounts;
  metaRoot(): string;
}

export interface MuseModels {
  /** The live list, or the last good one when no better is to be had. Never rejects. */
  metaModels(): Promise<ModelEntry[]>;
  /** Forgets the list, for a CLI that has just been installed. */
  forget(): void;
}

export function createMuseModels(services: Services, ports: MuseModelPorts): MuseModels {
  const { clock, fs } = services;
  let _metaModels: { list: ModelEntry[]; at: number } = { list: [], at: 0 };
  let _metaModelsProx = 0;
  let _metaModelsEnVuelo: Promise<ModelEntry[]> | undefined;

  // An empty list stands for every reason to have none: no program yet, no active key, or nothing
  // listed. When the program is missing, its installation starts in the background and the caller
  // gets its answer at once.
  async function list(): Promise<ModelEntry[]> {
    const { program, processes, accounts, metaRoot } = ports;
    if (!program.metaInstalled()) {
      void attemptAsync(program.ensureMeta);
      return [];
    }
    const { leases, settings } = accounts();
    if (!settings.activeKey()) return [];
    // Outside a turn the session would stay on the disk.
    return leases.inTurn('meta', undefined, async () => {
      // Must come before the CLI starts: taking the lease is what puts the session file into the
      // home of this turn. The returned credential itself is not needed here.
      await leases.withProviderLock('meta', () => leases.subscriptionsCredential('meta'));
      // Without a Mac server and as read-only, so listing models never gets the owner's tools.
      const home = prepareMuseHome(fs, metaRoot(), null, true);
      const env = buildMuseEnv(cliPaths.CLAUDE_ENV, home);
      return parseMuseModels(await museModelList(services, processes, program.bin(), { cwd: home, env }));
    });
  }

  async function refresh(): Promise<ModelEntry[]> {
    // A rejection becomes undefined here and is treated like an empty list: the last good list
    // stays, and a failure at 12:00 bars new attempts until 12:02.
    const fresh = await attemptAsync(list);
    if (fresh?.length) _metaModels = { list: fresh, at: clock.now() };
    _metaModelsProx = fresh?.length ? 0 : clock.now() + AFTER_FAILURE;
    _metaModelsEnVuelo = undefined;
    return _metaModels.list;
  }

  return {
    async metaModels() {
      if (_metaModels.list.length > 0 && clock.now() - _metaModels.at < FRESH) return _metaModels.list;
      // A refresh in flight is joined even during the pause. Nothing is awaited between this test
      // and the assignment below, so overlapping callers share one promise.
      if (!_metaModelsEnVuelo && clock.now() < _metaModelsProx) return _metaModels.list;
      _metaModelsEnVuelo ??= refresh();
      return _metaModelsEnVuelo;
    },
    // Clearing the pause matters as much as clearing the list: asking while the program was
    // missing has started a two-minute wait, which would otherwise outlast the installation.
    forget() {
      _metaModels = { list: [], at: 0 };
      _metaModelsProx = 0;
    },
  };
}
