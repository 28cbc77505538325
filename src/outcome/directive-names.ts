import type { MaybeText } from '../base/prose.ts';
import { protocolText } from './visible.ts';

/** The directives by which a reply speaks of its own task, and has nothing done. */
export const REPORTS = ['progreso', 'summary', 'await_user', 'delivery', 'end_delivery'];

/** The names of the reply's directives outside quotations, each once. */
export function directiveNames(text: MaybeText): Set<string> {
  const names = Array.from(protocolText(text).matchAll(/@@ZUV:(\w+)/g), ([, name = '']) => name.toLowerCase());
  return new Set(names.filter((name) => !REPORTS.includes(name)));
}
