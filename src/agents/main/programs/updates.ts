// Whether an update of a house's CLI runs, joins the one in flight, or is not needed.
import { cliPaths } from '../../../accounts/main/cli-paths.ts';
import type { CliHouse } from '../../../accounts/records.ts';
import { messageOf } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import type { Services } from '../../../base/main/services.ts';
import type { CliUpdateResult } from '../../records.ts';
import { waits } from '../../waits.ts';
import type { HouseUpdates, UpdateTools } from './house-updates.ts';
import type { Flight } from './npm-update.ts';
import type { ProgramsPorts } from './ports.ts';
import { versionMenor } from './versions.ts';

export interface UpdateOptions {
  /** Somebody asked for it, so the time since the last update does not count. */
  force?: boolean;
  minVersion?: string;
  /** Whether a new model wants it: right after a success too, but not soon after a failure. */
  nuevo?: boolean;
  /** Whether it also runs within minutes of a success. */
  ignoraReciente?: boolean;
  publicada?: string;
  /** Whether the program is broken: nobody can do anything without it, so a slow download is waited for. */
  repairs?: boolean;
  /** The caller has waited for one update already. */
  trasEnCurso?: boolean;
}

export interface Updates {
  /** Updates a CLI that is due, or joins its update in flight. Never rejects. */
  actualizaCli(house: string, options?: UpdateOptions): Promise<CliUpdateResult>;
}

interface Running {
  flight: Flight;
  result: Promise<CliUpdateResult>;
}

const IN_USE = 'lo usan otros agentes y se actualizará cuando acaben';
const AT_WORK = 'la versión nueva aún se está descargando o instalando';

export function createUpdates(
  { clock }: Pick<Services, 'clock'>,
  ports: Pick<ProgramsPorts, 'choice'>,
  { stamps, versions }: UpdateTools,
  steps: HouseUpdates,
): Updates {
  const _actualizando = new Map<CliHouse, Running>();
  const isHouse = (house: string): house is CliHouse => Object.hasOwn(steps, house);
  const isTooOld = (version = '', { minVersion = '' }: UpdateOptions) =>
    version !== '' && minVersion !== '' && versionMenor(version, minVersion);

  async function run(house: CliHouse, flight: Flight): Promise<CliUpdateResult> {
    try {
      return await steps[house](flight);
    } catch (failure) {
      stamps.anotaSelloCli(house, false);
      return { ok: false, error: messageOf(failure) };
    } finally {
      _actualizando.delete(house);
    }
  }

  function start(house: CliHouse, { publicada }: UpdateOptions): Running {
    const flight = { publicada, askedAt: -Infinity };
    const running = { flight, result: run(house, flight) };
    _actualizando.set(house, running);
    return running;
  }

  /** The update's result. Whoever asked for it hears in time that it takes longer; it then goes on by itself. */
  async function resultOf(running: Running, options: UpdateOptions): Promise<CliUpdateResult> {
    const { flight, result } = running;
    if (!options.force || options.nuevo) return result;
    const now = clock.monotonic();
    if (now - flight.askedAt >= waits.updateAsked) flight.askedAt = now;
    const inTime = await within(clock, waits.updateAsked, result, undefined);
    if (inTime) return inTime;
    if (flight.waitsForAgents) return { ok: false, error: IN_USE };
    return options.repairs ? resultOf(running, options) : { ok: false, error: AT_WORK };
  }

  /** Answers soon after a success. Several agents that meet the same error ask for the same update. */
  async function afterRecentSuccess(house: CliHouse, options: UpdateOptions): Promise<CliUpdateResult> {
    const met = { ok: true, skipped: true, reciente: true };
    if (house !== 'claude') return met;
    await ports.choice().eligeClaudeMasNuevo();
    const after = await versions.versionCorta(cliPaths.CLAUDE_BIN, ['--version']);
    if (!isTooOld(after, options)) return { ...met, after };
    const last = stamps.read(house);
    if (last?.after !== after) return actualizaCli(house, { ...options, ignoraReciente: true });
    const publicada = await versions.ultimaPublicadaClaude();
    const isUntried = publicada !== '' && versionMenor(after, publicada) && publicada !== last.publicada;
    return isUntried ? actualizaCli(house, { ...options, ignoraReciente: true, publicada }) : { ...met, after };
  }

  async function afterRunning(running: Running, house: CliHouse, options: UpdateOptions) {
    const result = await resultOf(running, options);
    if (options.trasEnCurso || !isTooOld(result.after, options)) return result;
    return actualizaCli(house, { ...options, trasEnCurso: true });
  }

  async function actualizaCli(house: string, options: UpdateOptions = {}): Promise<CliUpdateResult> {
    if (!isHouse(house)) return { ok: false, error: 'proveedor desconocido' };
    const running = _actualizando.get(house);
    if (running) return afterRunning(running, house, options);
    const { force, nuevo, ignoraReciente } = options;
    if (!force && !stamps.tocaActualizarCli(house)) return { ok: true, skipped: true };
    if (nuevo && stamps.isWithin(house, false, waits.updateAfterFailure))
      return { ok: false, skipped: true, error: 'reintento a las 2 h' };
    const isMet = force && !nuevo && !ignoraReciente && stamps.isWithin(house, true, waits.recentUpdate);
    return isMet ? afterRecentSuccess(house, options) : resultOf(start(house, options), options);
  }

  return { actualizaCli };
}
