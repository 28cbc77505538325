// Where a turn works, and the instructions that it works under.
import type { ClaudeRun, ClaudeSetting } from '../../agents/main/claude/index.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { instructionsForClaude } from '../../prompts/main/index.ts';
import { dataRoot, folderIsThere } from '../../workspaces/main/index.ts';
import { renewMemory } from '../../workspaces/main/links/index.ts';
import { FOLDER_GONE } from '../folder-gone.ts';
import type { InstructionTexts } from '../instructions/index.ts';
import { langInstruction } from '../language.ts';
import { turnFailure } from './turn.ts';

export interface Setting {
  /** The folder that the direct tools last opened, for turns that name none. They alone write it. */
  project: { projectDir: string | null };
  /**
   * The turn's own folder: the named one, or the manager's data root. Throws a `TurnFailure` when that is not there,
   * because elsewhere the agent would change other files. A turn that has none works in the open project, else in the
   * home folder; with `homeFallback` false the answer is then empty.
   */
  carpetaDeTrabajo(cwd: string | undefined, mode: string | undefined, homeFallback?: boolean): string;
  systemText(mode: string | undefined): string;
  /** The system text of a turn, byte for byte the same while its three parts are: saved sessions depend on that. */
  systemString(mode: string | undefined, lang: string | undefined, instructions: string): string;
  /** What the Claude driver asks for at the launch. */
  turnSetting(run: ClaudeRun): ClaudeSetting;
}

export function createSetting(context: MainContext, texts: () => InstructionTexts): Setting {
  const { fs, folders } = context.services;
  const project: Setting['project'] = { projectDir: null };

  function carpetaDeTrabajo(cwd: string | undefined, mode: string | undefined, homeFallback = true): string {
    const own = cwd || (mode === 'manager' && dataRoot.zuvRootPath);
    if (own && !folderIsThere(context, own)) {
      throw turnFailure(FOLDER_GONE, { needsUser: true, safeToReplay: true, hadAction: false, actions: [] });
    }
    const { projectDir } = project;
    return own || (projectDir && folderIsThere(context, projectDir) ? projectDir : homeFallback ? folders.home : '');
  }

  const systemText: Setting['systemText'] = (mode) =>
    mode === 'manager' ? texts().ZUV_MANAGER_SYSTEM : texts().ZUV_CLI_SYSTEM;

  const systemString: Setting['systemString'] = (mode, lang, instructions) =>
    `${langInstruction(lang)} ${systemText(mode)}${instructions}`;

  return {
    project,
    carpetaDeTrabajo,
    systemText,
    systemString,
    turnSetting({ cwd, mode, langOv, carpetaDocs }) {
      // Looked at once more: the folder may have gone during the wait for a slot.
      const folder = carpetaDeTrabajo(cwd, mode);
      renewMemory(context, folder);
      const { instructions, unread } = instructionsForClaude(fs, carpetaDocs, folder);
      return { folder, system: systemString(mode, langOv, instructions), unread };
    },
  };
}
