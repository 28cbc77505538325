import type { SkillOrigin } from './channels.ts';

/** The file in a skill's folder that holds its origin. It is no part of the skill's content. */
export const CENTINELA = '.zuv-origin';

export const ORIGENES: ReadonlySet<string> = new Set<SkillOrigin>(['propia', 'importada']);

/** The skills that were written for the application. */
export const ZUV_SKILLS_PROPIAS: ReadonlySet<string> = new Set([
  'codex-review',
  'fable',
  'grok',
  'opus',
  'multimodel',
  'review-runtime',
]);

/** The skills that every start puts back whole, so that no mark in them lasts. */
export const ZUV_MANAGED_SKILLS: ReadonlySet<string> = new Set([...ZUV_SKILLS_PROPIAS, 'ponytail', 'caveman']);

/** The skills that others wrote and the application brings. */
export const ZUV_SKILLS_DE_TERCEROS: ReadonlySet<string> = new Set([
  'brainstorming',
  'caveman',
  'context-driven-development',
  'dispatching-parallel-agents',
  'multi-reviewer-patterns',
  'parallel-debugging',
  'parallel-feature-development',
  'ponytail',
  'requesting-code-review',
  'subagent-driven-development',
  'systematic-debugging',
  'task-coordination-strategies',
  'team-communication-protocols',
  'team-composition-patterns',
  'test-driven-development',
  'verification-before-completion',
  'workflow-patterns',
  'writing-plans',
]);

export const normalOrigin = (text: string) => text.trim().toLowerCase();

export const isOrigin = (text: string): text is SkillOrigin => ORIGENES.has(text);

/** Tells a skill's origin by its folder's name and what its mark says, if it has one. */
export function originOf(name: string, marked: SkillOrigin | undefined): SkillOrigin {
  if (ZUV_SKILLS_PROPIAS.has(name)) return 'propia';
  return marked ?? (ZUV_SKILLS_DE_TERCEROS.has(name) ? 'importada' : 'propia');
}
