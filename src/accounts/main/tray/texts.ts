// What the tray says of the plan behind the main model.
import { APP_NAME } from '../../../base/product.ts';
import { providerForModel } from '../../providers.ts';
import type { ModelId, UsageSnapshot } from '../../records.ts';

/** Percents used; null for unknown. */
export interface PlanUse {
  session: number | null;
  weekly: number | null;
}

export const READY = `${APP_NAME} — listo`;
export const WORKING = `${APP_NAME} — pensando…`;

/** The plan's use, as the application knows it by itself: no house ever shows another one's numbers. */
export function useOf(model: ModelId, { claude, openai, grok }: UsageSnapshot): PlanUse | null {
  const provider = providerForModel(model);
  if (provider === 'claude') return claude;
  if (provider === 'codex') return openai;
  return provider === 'grok' && grok.available ? { session: grok.usedPercent, weekly: null } : null;
}

const isNumber = (value: number | null): value is number => typeof value === 'number' && Number.isFinite(value);

/** The percent used of the window that ends the work first. */
export function usedPercent({ session, weekly }: PlanUse): number | null {
  const known = [session, weekly].filter(isNumber);
  return known.length > 0 ? Math.round(Math.min(100, Math.max(0, ...known))) : null;
}

const left = (used: number) => `${Math.max(0, 100 - Math.round(used))}% restante`;

/** `waits`: a session that is not known yet will be. */
export function tooltipOf({ session, weekly }: PlanUse, waits: boolean, isHot: boolean): string {
  const parts = [
    ...(isNumber(session) ? [`${left(session)} esta sesión`] : waits ? ['actualizando uso de sesión…'] : []),
    ...(isNumber(weekly) ? [`${left(weekly)} esta semana`] : []),
    ...(isHot ? ['⚠ tokens gastándose rápido'] : []),
  ];
  return `${APP_NAME} — ${parts.join(' · ')}`;
}

export function tooltipWithoutUse(model: ModelId): string {
  const provider = providerForModel(model);
  if (provider === 'claude') return READY;
  return `${APP_NAME} — ${provider === 'grok' ? 'Grok' : 'ChatGPT'}`;
}
