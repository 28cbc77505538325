// An engine that is too old for the model of a turn is updated, and the turn runs again, once with each version.
import type { CliHouse } from '../../../accounts/records.ts';
import type { CliUpdateResult } from '../../../agents/records.ts';
import { attemptAsync } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { waits } from '../../waits.ts';
import { cleanErr, sentenceOf } from '../failures/wording.ts';
import type { Engines, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { decide, isLower, isUpdateDue, type Versions, versionsIn } from './decide.ts';
import { type ModelFailure, modelFailure } from './failure.ts';
import { casaDeMotor, listadoFresco } from './models.ts';
import { type Names, notUpdated, retired, stillFailing } from './notes.ts';

const ENGINE_NAMES: Record<CliHouse, string> = { claude: 'Claude', codex: 'ChatGPT (Codex)', grok: 'grok' };

const TOO_LATE: CliUpdateResult = { ok: false, error: 'tiempo agotado' };
/**
 * By how much a skipped update counts as older. One had just been made, so it may be tried again after ten minutes, in
 * place of an hour.
 */
const SKIPPED_IS_OLDER = 50 * MINUTE;

interface StaleTurn extends ModelFailure, Versions {
  host: ChatHost;
  house: CliHouse;
  names: Names;
}

export function createStaleEngines({ api, clock, models }: RunnerPorts, parts: Parts): Engines['manejaMotorViejo'] {
  /** Updates the engine, and tells of it meanwhile. Undefined when the call itself failed. */
  async function update({ host, house, names, needed }: StaleTurn): Promise<CliUpdateResult | undefined> {
    const { panel } = host;
    const wait = { reason: `Actualizando el motor de ${names.engine}…` };
    panel._nextTry = wait;
    host.showRest();
    const updating = attemptAsync(() => api.cliUpdate({ provider: house, minVersion: needed }));
    const result = await within(clock, waits.engineUpdate, updating, TOO_LATE);
    if (panel._nextTry === wait) panel._nextTry = null;
    host.showRest();
    return result;
  }

  /** Updates the engine, or tells why that failed. True when the turn may go on with what is installed then. */
  async function renewEngine(turn: StaleTurn): Promise<boolean> {
    const { model, names, needed } = turn;
    const { panel } = turn.host;
    const attempt = { model, at: clock.now(), enCurso: true };
    panel._cliIntento = attempt;
    const { ok, after = '', skipped, error = '?' } = (await update(turn)) ?? { ok: false };
    // A later failure has joined the update, and takes it from here.
    if (panel._cliIntento !== attempt) return false;

    const isNewEnough = ok || (needed !== '' && after !== '' && !isLower(after, needed));
    const at = clock.now() - (skipped ? SKIPPED_IS_OLDER : 0);
    panel._cliIntento = isNewEnough ? { model, at, enCurso: false, version: after } : undefined;
    if (!turn.isCurrent()) return false;
    if (!isNewEnough) turn.close(notUpdated({ ...names, error: cleanErr(error) }, { ...turn, installed: after }));
    return isNewEnough;
  }

  async function tryAgainOrTell(turn: StaleTurn, isUpdated: boolean, isListed?: boolean): Promise<void> {
    const { model, names } = turn;
    const { panel } = turn.host;
    const { version: installed = '' } = panel._cliIntento ?? {};
    const tried = panel._motorProbado?.model === model ? panel._motorProbado.afters : [];
    const isTried = tried.includes(installed);
    const known = { ...turn, installed, isUpdated, isTried, isListed, mayGoOn: turn.mayGoOn() };
    const step = decide(known);
    if (step === 'askHouse') {
      const answer = await listadoFresco(api, model);
      if (turn.isCurrent()) await tryAgainOrTell(turn, isUpdated, answer);
    } else if (step === 'runAgain') {
      panel._motorProbado = { model, afters: [...tried, installed] };
      turn.runAgain();
    } else if (step === 'tellRetired') {
      panel._cliIntento = undefined;
      turn.close(retired(names.error));
    } else turn.close(stillFailing(step, names, known));
  }

  return async function manejaMotorViejo(host, answer) {
    const failure = modelFailure(parts, host, answer);
    const house = casaDeMotor(failure.model) ?? 'claude';
    const names = { model: models.displayName(failure.model), engine: ENGINE_NAMES[house], error: sentenceOf(answer) };
    const turn = { ...failure, ...versionsIn(answer.error), host, house, names };
    const isDue = isUpdateDue(host.panel._cliIntento, turn, clock.now());
    if (!isDue || (await renewEngine(turn))) await tryAgainOrTell(turn, isDue);
  };
}
