// Whether a reply reports progress at all. Only the form of a report counts here, never its numbers.

import type { MaybeText } from '../base/prose.ts';
import type { MaybeScopes } from './scopes.ts';
import { protocolText } from './visible.ts';

const REPORT = /@@ZUV:progreso:(?:\[([A-Za-z0-9]+)\]:)?\s*\d[\d., \u00a0\u202f]*\/\s*\d[\d., \u00a0\u202f]*(?:\||@@)/g;

/** `reportedFor` for many questions about one text, which is read only once. */
export function reportsIn(text: MaybeText): (scopes?: MaybeScopes) => boolean {
  const addressed = new Set(Array.from(protocolText(text).matchAll(REPORT), ([, id]) => id));
  return (scopes) => {
    const ids = (scopes ?? []).flatMap((scope) => [scope.cardId ?? '', scope.owner]).filter(Boolean);
    if (ids.length === 0) return addressed.size > 0;
    return addressed.has(undefined) || ids.some((id) => addressed.has(id));
  };
}

/**
 * Whether the reply reports progress on one of these scopes. A report without an id counts for any scope, and without
 * scopes any report counts.
 */
export function reportedFor(text: MaybeText, scopes?: MaybeScopes): boolean {
  return reportsIn(text)(scopes);
}

export function reportedProgress(text: MaybeText): boolean {
  return reportedFor(text);
}
