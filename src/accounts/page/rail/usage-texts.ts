// What the rail tells of a house's usage: how much of each window is spent, and when it starts again.
import { DAY, HOUR, MINUTE } from '../../../base/durations.ts';
import { fmtReset } from '../../catalog/account-texts.ts';
import type { PickHouse } from '../../catalog/choice.ts';
import type { UsageSnapshot } from '../../records.ts';

export interface UsageWindow {
  label: string;
  /** Null is unknown, and never shown as 0. */
  pct: number | null;
  reset: string | null;
}

const GROK_CREDITS = 'Créditos de Grok Build';
const GROK_SILENT = 'xAI no ha devuelto el porcentaje de la suscripción.';
/** Anthropic bills such a key for each use. */
export const PAID_BY_KEY = 'Sin suscripción: cada uso se cobra a la clave ANTHROPIC_API_KEY de tu entorno.';
const NOT_YET = 'Uso aún no disponible.';

const FEW_TOKENS = 100_000;
const SMALL_SAVING = 20;

const isKnown = (pct: unknown): pct is number => Number.isFinite(pct);

/** The windows of a house's usage, or why there are none. */
export function usageWindows(house: PickHouse, usage: UsageSnapshot | null): UsageWindow[] | string {
  if (house === 'grok') {
    const grok = usage?.grok;
    if (!grok?.available) return GROK_SILENT;
    return [{ label: grok.tier || GROK_CREDITS, pct: grok.usedPercent, reset: grok.periodEnd }];
  }
  const record = usage?.[house];
  if (!record) return NOT_YET;
  const { session, weekly, sessionReset, weeklyReset } = record;
  const week = { label: 'Semanal', pct: weekly, reset: weeklyReset };
  return isKnown(session) ? [{ label: 'Sesión', pct: session, reset: sessionReset }, week] : [week];
}

/** The line of a folded card. It tells of the window that runs out first, or else names the model. */
export function railMiniLine(house: PickHouse, name: string, usage: UsageSnapshot | null): string {
  const windows = usageWindows(house, usage);
  if (typeof windows === 'string') return name;
  const [fullest] = windows.filter(({ pct }) => isKnown(pct)).sort((a, b) => Number(b.pct) - Number(a.pct));
  if (!fullest) return name;
  const left = Math.round(Math.min(100, Math.max(0, 100 - Number(fullest.pct))));
  const reset = fullest.reset && fmtReset(fullest.reset);
  return `${left}% restante${reset ? ` · ${reset}` : ''}`;
}

export const percentText = (pct: number | null): string => (isKnown(pct) ? `${pct}%` : '—');

export function levelOf(pct: number | null): 'unknown' | 'normal' | 'warning' | 'critical' {
  if (!isKnown(pct)) return 'unknown';
  if (pct >= 90) return 'critical';
  return pct >= 70 ? 'warning' : 'normal';
}

/** When a window starts again; empty for what is no time. A far one is told by its day, never as a count of hours. */
export function resetText(time: string, now: number): string {
  const date = new Date(time);
  const left = date.getTime() - now;
  if (Number.isNaN(left)) return '';
  const hour = date.toLocaleTimeString('es-ES', { hour: '2-digit', minute: '2-digit' });
  if (left >= 20 * HOUR) {
    const weekday = date.toLocaleDateString('es-ES', { weekday: 'short' });
    return `Reinicia ${weekday} (${Math.max(1, Math.round(left / DAY))}d), ${hour}`;
  }
  const minutes = Math.max(0, Math.round(left / MINUTE));
  const hours = Math.floor(minutes / 60);
  return `Reinicia en ${hours > 0 ? `${hours} h ` : ''}${minutes % 60} min (${hour})`;
}

/** The percentage worth telling of, or undefined. */
export function savedPercent(usage: UsageSnapshot | null): number | undefined {
  const { pct = 0, wouldTokens = 0 } = usage?.savings ?? {};
  return wouldTokens >= FEW_TOKENS && pct >= SMALL_SAVING ? pct : undefined;
}
