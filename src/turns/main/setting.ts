// Where a turn works, and the instructions that it works under.
import type { ClaudeRun } from '../../agents/main/claude/index.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { instruccionesDelProyecto } from '../../prompts/main/index.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import type { InstructionTexts } from '../instructions/index.ts';
import { langInstruction } from '../language.ts';

export interface Setting {
  /** The folder that the direct tools last opened, for turns that name none. They alone write it. */
  project: { projectDir: string | null };
  /** Empty when there is none and the home folder may not stand in. */
  carpetaDeTrabajo(cwd: string | undefined, mode: string | undefined, homeFallback?: boolean): string;
  systemText(mode: string | undefined): string;
  /** Byte for byte the same while its three parts are: saved sessions depend on that. */
  systemString(mode: string | undefined, lang: string | undefined, instructions: string): string;
  /** For the Claude driver, at the launch. */
  turnSetting(run: ClaudeRun): { folder: string; system: string };
}

export function createSetting({ services: { fs, folders } }: MainContext, texts: () => InstructionTexts): Setting {
  const project: Setting['project'] = { projectDir: null };

  function carpetaDeTrabajo(cwd: string | undefined, mode: string | undefined, homeFallback = true): string {
    if (cwd && fs.existsSync(cwd)) return cwd;
    return (mode === 'manager' && dataRoot.zuvRootPath) || project.projectDir || (homeFallback ? folders.home : '');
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
    turnSetting: ({ cwd, mode, langOv, carpetaDocs }) => ({
      // A folder that went during the wait for a slot fails the launch: elsewhere the agent would change other files.
      folder: cwd || carpetaDeTrabajo(undefined, mode),
      system: systemString(mode, langOv, instruccionesDelProyecto(fs, carpetaDocs)),
    }),
  };
}
