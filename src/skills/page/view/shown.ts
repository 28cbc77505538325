// What the view shows of the skills.
import { type CatalogSkill, SKILL_MARKET } from '../../catalog.ts';
import type { SkillEntry, SkillOrigin } from '../../channels.ts';

const UNCATEGORIZED = 'Uncategorized';

const NO_ICON = '🧩';
const PICTURE = /\.(?:png|jpe?g|gif|webp|svg)$/i;

export interface SkillGroup {
  category: string;
  skills: SkillEntry[];
}

/** What the user looks for. `text` is trimmed and in lower case. Without an origin, skills of both are found. */
export interface SkillFilter {
  text: string;
  origin?: SkillOrigin | undefined;
}

const categoryOf = ({ category }: SkillEntry) => category.trim() || UNCATEGORIZED;

const holds = (text: string, ...words: string[]) => words.join(' ').toLowerCase().includes(text);

const isFound = (skill: SkillEntry, { text, origin }: SkillFilter) =>
  holds(text, skill.name, skill.desc, categoryOf(skill)) && (!origin || skill.origin === origin);

const byName = ({ category: one }: SkillGroup, { category: other }: SkillGroup) =>
  Number(one === UNCATEGORIZED) - Number(other === UNCATEGORIZED) || one.localeCompare(other);

/** Puts the found skills into their categories: these by name, the skills of each as they came. */
export function groupsOf(skills: readonly SkillEntry[], filter: SkillFilter): SkillGroup[] {
  const found = skills.filter((skill) => isFound(skill, filter));
  const groups = new Map(found.map((skill) => [categoryOf(skill), [] as SkillEntry[]]));
  for (const skill of found) groups.get(categoryOf(skill))?.push(skill);
  return [...groups].map(([category, own]) => ({ category, skills: own })).sort(byName);
}

export const offersFor = (text: string): CatalogSkill[] =>
  SKILL_MARKET.filter(({ name, description, category }) => holds(text, name, description, category));

export const isInstalled = ({ name }: CatalogSkill, skills: readonly SkillEntry[]) =>
  skills.some((skill) => skill.name.toLowerCase() === name);

/**
 * The sign or picture of a skill. It may come from anybody, so only a file of this computer is ever asked for, and as a
 * picture, which runs nothing.
 */
export function iconOf(icon: string): { glyph: string; picture?: string } {
  if (!PICTURE.test(icon)) return { glyph: icon || NO_ICON };
  const isLocal = /^\/(?!\/)/.test(icon);
  return { glyph: NO_ICON, ...(isLocal && { picture: `file://${icon.split('/').map(encodeURIComponent).join('/')}` }) };
}
