// The tools by their names. No failure of a tool breaks its turn: the model reads it and decides.
import { messageOf } from '../../../../base/answer.ts';
import type { Fields } from '../../../../base/json.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { DirectPorts } from '../ports.ts';
import { fileTools } from './files.ts';
import { folderTools } from './folders.ts';
import { commandTool } from './run.ts';
import type { ToolName } from './specs.ts';
import type { Tool, ToolScope } from './tool.ts';
import { vaultTools } from './vault.ts';

/** Runs the tool of this name. Never rejects. */
export type RunTool = (name: string, input: Fields, scope: ToolScope) => Promise<string>;

export function createTools(context: MainContext, ports: DirectPorts): RunTool {
  const TOOLS: Record<ToolName, Tool> = {
    ...folderTools(context, ports),
    ...fileTools(context),
    run: commandTool(context, ports),
    ...vaultTools(ports),
  };

  return async (name, input, scope) => {
    try {
      if (!Object.hasOwn(TOOLS, name)) throw new Error(`There is no tool named "${name}".`);
      return await TOOLS[name as ToolName](input, scope);
    } catch (failure) {
      return `Error: ${messageOf(failure)}`;
    }
  };
}
