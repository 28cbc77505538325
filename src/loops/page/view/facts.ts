// What a loop's card says.
import { plainReply } from '../../../chat/drawn-text.ts';
import { nextTryText } from '../../../chat/progress/next-try.ts';
import type { Loop, LoopFinding, LoopRun } from '../../records.ts';
import { fmtAgoEs, lastPassAt, lastPassOf } from '../../times.ts';

const NOT_YET = 'Aún no se ha ejecutado.';
/** What the card says of a pass whose result stands below, among the findings. */
const LAST_PASS = 'Última pasada';
/** So much of a finding tells whether a result is the same. */
const SAME = 100;
const CUT = 'Pasada interrumpida';
const RUNNING = 'en marcha…';
const WAITS_ITS_TURN = 'espera su turno';
const POSTPONED = 'en pausa — su agente está trabajando';

/** The sign of a pass. `icon` draws what not every machine has a font for. */
interface Sign {
  sign: string;
  icon: string;
}

const SIGNS: Partial<Record<LoopRun['state'], Sign>> = {
  ok: { sign: '✅', icon: 'glyph-pass-ok' },
  error: { sign: '⚠\uFE0F', icon: 'glyph-pass-error' },
  interrumpida: { sign: '⏹', icon: 'glyph-pass-cut' },
};
const OTHER_SIGN: Sign = { sign: '👀', icon: 'glyph-pass-watch' };

const DATE = { day: '2-digit', month: 'short', hour: '2-digit', minute: '2-digit' } as const;

export type Light = 'running' | 'on' | 'off';

export const lightOf = ({ _running, enabled }: Loop): Light => (_running ? 'running' : enabled ? 'on' : 'off');

/**
 * Whether the last pass has failed. A quiet check puts nothing right. Older versions noted as an error why a gate did not
 * fire.
 */
export function hasFailed(loop: Loop): boolean {
  const last = lastPassOf(loop);
  return !loop._running && loop.lastError !== '' && last !== undefined && last.state !== 'ok';
}

/** The beginning of a reply without its marks, also without one that the cut has left open. */
export const plainBeginning = (text: string): string =>
  plainReply(text)
    .replace(/(?<!\S)(?:\*\*|`{3}\w*\s?|`)(?=[^*`]*$)/, '')
    .replace(/\[([^\][]*)\]\([^()]*$/, '$1');

/**
 * What came of the last pass, or why it failed. A result that was rejected begins with the reason. One of another computer
 * stands in no finding.
 */
export function resultOf(loop: Loop, [newest]: readonly LoopFinding[] = []): string {
  const { lastError, lastResult } = loop;
  if (!lastError && lastPassOf(loop)?.state === 'interrumpida') return CUT;
  const warning = lastError && `⚠ ${lastError}`;
  if (!lastResult.startsWith(warning)) return warning;
  const standsBelow = newest && !warning && lastResult.includes(newest.text.slice(0, SAME));
  return standsBelow ? LAST_PASS : plainBeginning(lastResult) || NOT_YET;
}

/**
 * What the card says of the loop's state. Nothing for one that only waits for its first pass. `waits`: why the agent of
 * its pass has not begun. `rest`: how long a pass rests that has failed.
 */
export function stateOf(loop: Loop, now: number, waits?: string, rest?: number): string {
  const { _running, _paused, enabled, lastRunAt, runs = [] } = loop;
  if (_running) return waits ? `${WAITS_ITS_TURN} · ${waits}` : RUNNING;
  if (_paused && enabled) return POSTPONED;
  if (resultOf(loop) === NOT_YET) return '';
  const times = [`hace ${fmtAgoEs(lastPassAt(loop), now)}`];
  const [newest] = runs;
  if (newest?.state === 'vigilando' && lastPassOf(loop)) times.push(`vigilado hace ${fmtAgoEs(newest.at, now)}`);
  if (enabled && rest !== undefined) times.push(nextTryText(lastRunAt + rest - now, now));
  return times.join(' · ');
}

const lengthOf = (ms: number) =>
  ms >= 60_000 ? `${Math.round(ms / 60_000)} min` : `${Math.max(1, Math.round(ms / 1000))} s`;

export const signOf = ({ state }: Pick<LoopRun, 'state'>): Sign => SIGNS[state] ?? OTHER_SIGN;

export const dateOf = (at: number): string => new Date(at).toLocaleString('es-ES', DATE);

/** What follows the sign of a pass. */
export const runTimes = ({ at, ms }: Pick<LoopRun, 'at' | 'ms'>): string => ` ${dateOf(at)} · ${lengthOf(ms)}`;
