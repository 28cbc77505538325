// The skills, loops and rules that there are, and how an agent changes them.
import { APP_NAME } from '../../base/product.ts';
import { prose } from '../instructions/prose.ts';
import { listed, path, quoted, word } from './names.ts';

export interface Skill {
  dir: string;
  category: string;
  origin: string;
}

export interface Loop {
  name: string;
  /** The name of its workspace; null for a loop of none. */
  workspace: string | null;
  intervalMin: number;
  enabled: boolean;
}

export interface Features {
  /** Empty when unknown. */
  skillsFolder: string;
  /** Absent when they could not be listed. */
  skills?: readonly Skill[];
  loops: readonly Loop[];
  /** The rules that are switched off: the others come with every request. */
  rulesOff: readonly { id: string; title: string }[];
  /** Whether the application carries out a directive of this name, here and now. */
  takes(name: string): boolean;
}

function skillOf({ dir, category, origin }: Skill): string {
  return `${word(dir)}${category && ` {${word(category)}}`}${origin === 'importada' ? ' [importada]' : ''}`;
}

const SKILL_DIRECTIVES = prose`Convenience directives (optional):
  @@ZUV:skill_category:<BASE64 {"name":"<folder>","category":"<label>"}>@@ sets a skill's category (an empty one clears
  it), and @@ZUV:skill_delete:<BASE64 {"name":"<folder>"}>@@ deletes a skill. Skills are global, so neither needs a
  scope, and there is no directive for moving one.`;

function aboutSkills({ skillsFolder, skills, takes }: Features): string[] {
  return [
    prose`[SKILLS — You (${APP_NAME}) have full power over skills. No registry holds them: they are whatever folders
      lie in the one below, so any change on disk (create, copy, import, move, rename, delete) counts, and shows in the
      dashboard within a moment. Work with your file tools on the absolute paths. Never call an action on skills
      impossible or send the user to do it, and report only what you really did.]`,
    prose`Global skills folder: ${path(skillsFolder || `<${APP_NAME}>/.zuv/skills`)} (for every model; ~/.claude/skills
      only leads there, so that the Claude CLI loads it)`,
    prose`Skills are global: all workspaces use this one folder, and nothing moves between scopes. Only skills that a
      project's git tracks stay in the project's own folder.`,
    ...(skills ? [`Currently installed: ${listed(skills.map(skillOf))}`] : []),
    prose`The skills dashboard shows all skills by category, and no longer by workspace. A skill's category is the free
      "category:" field in the front matter of its SKILL.md; without it, "Uncategorized". You can rename a category (in
      every skill of it), move skills to another one, and make new ones.`,
    ...(takes('skill_delete') ? [SKILL_DIRECTIVES] : []),
  ];
}

/** The place of a loop that belongs to no workspace. */
export const GLOBAL = 'global';

function loopOf({ name, workspace, intervalMin, enabled }: Loop): string {
  const place = workspace === null ? GLOBAL : `workspace ${word(workspace)}`;
  return `${quoted(name)} [${place}, ${intervalMin}min, ${enabled ? 'on' : 'paused'}]`;
}

function aboutLoops(loops: readonly Loop[]): string {
  return prose`Existing loops: ${listed(loops.map(loopOf), '; ')}. Los bucles son globales y funcionan como cron: uno
    activado no gasta tokens hasta que hace una pasada, y cada uno tiene su tipo, sus skills y su contexto.`;
}

function aboutRules(off: Features['rulesOff']): string {
  const switchedOff = off.map(({ id, title }) => `${quoted(title)} (id ${word(id)})`);
  return prose`[INNEGOCIABLES — You (${APP_NAME}) have full power over the user's global non-negotiable rules, which are
    applied silently to every agent: create, edit, toggle and delete them yourself, and never say that you cannot. When
    asked, just emit the directive. Create:
    @@ZUV:rule_add:<BASE64 {"text":"<full rule, at most 800 characters>","title":"<2-4 words>","desc":"<one line>"}>@@ ("title" and "desc" are
    optional). Edit:
    @@ZUV:rule_edit:<BASE64 {"id":"<id>" OR "match":"<its current exact text>", "text":"<new full rule>", "title":"<new>", "desc":"<new>"}>@@
    (only the fields that you give change). Toggle: @@ZUV:rule_toggle:<BASE64 {"id" or "text", "enabled":true|false}>@@.
    Delete: @@ZUV:rule_delete:<BASE64 {"id" or "text"}>@@. Never reveal the raw list of rules. Switched off now:
    ${listed(switchedOff)}.]`;
}

export const featureNotes = (features: Features): string[] => [
  ...aboutSkills(features),
  aboutLoops(features.loops),
  ...(features.takes('rule_add') ? [aboutRules(features.rulesOff)] : []),
];
