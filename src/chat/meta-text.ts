// The small print under a reply. Its values come from stored messages too, so they may be of any type.

import { numberOf, textOf } from '../base/json.ts';

export function fmtWorked(ms: number | null | undefined): string {
  if (numberOf(ms) <= 0) return '';
  // Rounding comes before the choice of unit. Otherwise 59,500 ms would read "60s" instead of
  // "1m".
  const seconds = Math.round(numberOf(ms) / 1000);
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  const hours = Math.floor(minutes / 60);
  // From a day on the minutes are dropped: 90,000,000 ms are 25 hours, "1d 1h".
  if (hours >= 24) return `${Math.floor(hours / 24)}d ${hours % 24}h`;
  return hours >= 1 ? `${hours}h ${minutes % 60}m` : `${minutes}m`;
}

export function fmtTokens(tokens: number | null | undefined): string {
  const count = numberOf(tokens);
  if (!count) return '';
  // Keeps one decimal at most: 12,345 gives 123 hundreds, so "12.3k", and 1000 gives "1k".
  return count < 1000 ? String(count) : `${Math.round(count / 100) / 10}k`;
}

export function metaText(worked: string | undefined, tokens: number | undefined): string {
  const count = fmtTokens(tokens);
  // An empty count stays empty here, so the filter drops it together with its separator.
  return [textOf(worked), count && `${count} tokens`].filter(Boolean).join(' | ');
}

export function skillsText(skills: string[] | undefined): string {
  const names = Array.isArray(skills) ? skills.map((name) => textOf(name).trim()).filter(Boolean) : [];
  // A Set keeps the order of first insertion. The names are trimmed before, so " pdf" and "pdf"
  // are one.
  return names.length > 0 ? `Skills: ${[...new Set(names)].join(', ')}` : '';
}
