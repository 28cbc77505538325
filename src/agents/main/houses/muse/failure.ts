// Why a run of Meta's CLI brought no answer, in a sentence for the user.
import { TERMINAL_ESCAPE } from '../../../../accounts/failures/diagnostic.ts';
import type { RunResult } from '../../../records.ts';
import type { MuseReport } from './stream.ts';
import { museRedacta, museSinSesion } from './texts.ts';

const DETAIL_MAX = 400;
const DETAIL_LINES = 3;
/**
 * Tested against trimmed lines, since the pattern is anchored at the start.
 */
const SMALL_TALK = /^muse: (?:local session messaging|workspace root|workspace trust|no system bwrap)/;

function detailOf(stderr: string): string {
  // Redaction comes before the cut to 400 characters: a secret split by the cut might no longer be
  // recognised. Of `muse: workspace root /x` and `Missing Meta credentials`, only the second line
  // is told.
  const lines = stderr.replace(TERMINAL_ESCAPE, '').split('\n');
  const told = lines.map((line) => line.trim()).filter((line) => line && !SMALL_TALK.test(line));
  return museRedacta(told.slice(-DETAIL_LINES).join(' · ')).slice(0, DETAIL_MAX);
}

function endingOf({ final, terminal, reason, partial }: MuseReport, code: number | null): string {
  if (final && terminal === 'completed') return 'terminó sin respuesta';
  if (final) return `terminó con estado ${terminal}${reason && ` (${reason})`}`;
  // Reached only without a final event. A null exit code reads as an interruption, just as partial
  // output does, so a code is named only when neither applies.
  return partial || code === null ? 'se cortó antes de terminar' : `salió con código ${code}`;
}

export function failedRun(report: MuseReport, readOnly: boolean, code: number | null, stderr: string): RunResult {
  const { vistas, actions, eventos } = report;
  if (readOnly && vistas.length > 0) {
    const error = `Meta (Muse Code) usó en un turno de solo lectura una herramienta que puede cambiar cosas (${vistas.join(', ')}): su respuesta no se usa.`;
    return { error, actions: vistas, hadAction: true, safeToReplay: false };
  }
  // The one failure that is known to come before anything has run.
  const sinSesion = eventos === 0 && museSinSesion(stderr);
  // A run that may write counts as having acted even when `actions` is empty, unless it lacked a
  // session before its first event. `safeToReplay` is the exact opposite.
  const acted = !readOnly && !sinSesion;
  const sentence = museRedacta(`${sinSesion ? 'Session expired — ' : ''}Meta (Muse Code) ${endingOf(report, code)}`);
  const detail = detailOf(stderr);
  const error = detail ? `${sentence}. Detalle: ${detail}` : sentence;
  return { error, sinSesion, actions, hadAction: acted, safeToReplay: !acted };
}
