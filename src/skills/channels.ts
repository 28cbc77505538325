import type { Answer } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';

export type SkillOrigin = 'propia' | 'importada';

/** A text that the skill's front matter does not give is empty. */
export interface SkillEntry {
  /** The name to show: the folder's own when the front matter has none. */
  name: string;
  desc: string;
  /** The folder's name: the skill's identity. */
  dir: string;
  /** A short text or the path of a picture. */
  icon: string;
  category: string;
  origin: SkillOrigin;
}

/** What a request about a skill may name. Its workspace folder is ignored: all workspaces share one skills folder. */
export interface SkillRequest {
  dir?: string | null;
}

export interface SkillPackFile {
  /** The path inside the skill's folder, with "/". */
  p: string;
  /** The content, as text. */
  c: string;
}

/** A skill as it travels to another person. */
export interface SkillPack {
  name: string;
  files: SkillPackFile[];
}

export interface ReceivedSkill extends SkillPack {
  /** Whether an earlier try may have installed it unheard. Then that one's folder is answered, and none is made. */
  again?: boolean;
}

export type SkillCreateAnswer =
  Answer<{ folder: string }, { exists?: undefined }> | { ok: false; exists: true; error?: undefined };

/** `isUnusable`: no later try can succeed, for its name or its files are of no use here. */
export type SkillInstallAnswer = Answer<{ dir: string }, { isUnusable?: true }>;

declare module '../bridge/channels.ts' {
  interface Invokes {
    'skills:list'(folder?: string | null): SkillEntry[];
    /** The text of `SKILL.md`; empty when it cannot be read. */
    'skill:read'(request: SkillRequest & { skillDir: string }): string;
    /** `name` is one of the built-in catalog; `content` is ignored. */
    'skill:create'(request: { name: string; content?: string }): SkillCreateAnswer;
    /** In these three, `name` is the folder's name. */
    'skill:delete'(request: SkillRequest & { name: string }): Answer;
    'skill:setCategory'(request: SkillRequest & { name: string; category: string }): Answer;
    'skill:setOrigin'(request: { name: string; origin: SkillOrigin }): Answer<{ origen: SkillOrigin }>;
    /** Packs a skill. `partial`: some of it stays behind, as pictures, programs and links do, and what is too much. */
    'skills:pack'(request: SkillRequest & { skillDir: string }): Answer<SkillPack & { partial: boolean }>;
    /** Answers the name of the new folder: an existing skill is never overwritten. */
    'skills:install'(skill: ReceivedSkill): SkillInstallAnswer;
    /** Replaces the watchers of the previous call. */
    'watch:dash'(folders: (string | undefined)[]): { ok: true };
  }

  interface Events {
    'dash:changed': undefined;
  }
}
