import { expect, test } from 'vitest';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { UsageSnapshot } from '../../records.ts';
import { levelOf, percentText, railMiniLine, resetText, savedPercent, usageWindows } from './usage-texts.ts';

/** A Monday, at noon here. */
const NOW = new Date(2026, 0, 5, 12).getTime();
const after = (ms: number) => new Date(NOW + ms).toISOString();

const SNAPSHOT: UsageSnapshot = {
  claude: { session: 40, weekly: 75, sessionReset: after(HOUR), weeklyReset: after(50 * HOUR), capped: [] },
  openai: { session: null, weekly: 92, sessionReset: null, weeklyReset: null },
  grok: { available: true, usedPercent: 37.6, remainingPercent: 62.4, tier: '', periodEnd: after(50 * HOUR) },
  burn: false,
  savings: { pct: 0 },
};

test.each([
  [3 * HOUR + 12 * MINUTE, 'Reinicia en 3 h 12 min (15:12)'],
  [45 * MINUTE, 'Reinicia en 45 min (12:45)'],
  [59.7 * MINUTE, 'Reinicia en 1 h 0 min (12:59)'],
  [-HOUR, 'Reinicia en 0 min (11:00)'],
  [20 * HOUR - 1, 'Reinicia en 20 h 0 min (07:59)'],
  [20 * HOUR, 'Reinicia mar (1d), 08:00'],
  [96 * HOUR, 'Reinicia vie (4d), 12:00'],
])('a reset %i ms ahead', (ms, text) => {
  expect(resetText(after(ms), NOW)).toBe(text);
});

test('a time that cannot be read is not told', () => {
  expect(resetText('pronto', NOW)).toBe('');
});

test('the folded line tells of the window that runs out first, or names the model', () => {
  const claude = (windows: object) => ({ ...SNAPSHOT, claude: { ...SNAPSHOT.claude, ...windows } }) as UsageSnapshot;
  const lines = [
    railMiniLine('claude', 'Opus 5', SNAPSHOT),
    railMiniLine('claude', 'Opus 5', claude({ session: 75 })),
    railMiniLine('claude', 'Opus 5', claude({ session: 130, sessionReset: null })),
    railMiniLine('claude', 'Opus 5', claude({ session: null, weekly: null })),
    railMiniLine('openai', 'GPT-5.5', SNAPSHOT),
    railMiniLine('grok', 'Grok 4.5', SNAPSHOT),
    railMiniLine('grok', 'Grok 4.5', { ...SNAPSHOT, grok: { available: false } }),
    railMiniLine('claude', 'Opus 5', null),
  ];
  expect(lines).toEqual([
    '25% restante · reinicia mié, 14:00',
    '25% restante · reinicia lun, 13:00',
    '0% restante',
    'Opus 5',
    '8% restante',
    '62% restante · reinicia mié, 14:00',
    'Grok 4.5',
    'Opus 5',
  ]);
});

test('what is not known is never shown as nothing used', () => {
  const labels = (house: 'claude' | 'openai' | 'grok', usage: UsageSnapshot | null) => {
    const windows = usageWindows(house, usage);
    return typeof windows === 'string' ? windows : windows.map(({ label, pct }) => `${label} ${percentText(pct)}`);
  };
  expect(labels('claude', SNAPSHOT)).toEqual(['Sesión 40%', 'Semanal 75%']);
  expect(labels('openai', SNAPSHOT)).toEqual(['Semanal 92%']);
  expect(labels('grok', SNAPSHOT)).toEqual(['Créditos de Grok Build 37.6%']);
  expect(labels('grok', null)).toBe('xAI no ha devuelto el porcentaje de la suscripción.');
  expect(labels('openai', { ...SNAPSHOT, openai: null })).toBe('Uso aún no disponible.');
  expect(percentText(null)).toBe('—');
  expect([null, 0, 69, 70, 89, 90].map(levelOf)).toEqual([
    'unknown',
    'normal',
    'normal',
    'warning',
    'warning',
    'critical',
  ]);
});

test('small savings are not worth a line', () => {
  const saved = (pct: number, wouldTokens?: number) => savedPercent({ ...SNAPSHOT, savings: { pct, wouldTokens } });
  expect([saved(20, 100_000), saved(19, 900_000), saved(50, 99_999), saved(50)]).toEqual([
    20,
    undefined,
    undefined,
    undefined,
  ]);
});
