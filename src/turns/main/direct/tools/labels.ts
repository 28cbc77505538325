// What the status line says while a tool runs.
import { maskCmd } from '../../../../agents/masking.ts';
import { type Fields, textOf } from '../../../../base/json.ts';
import type { ToolName } from './specs.ts';

const COMMAND_SHOWN = 40;

const LABELS: Record<ToolName, (input: Fields) => string> = {
  find: ({ name }) => `Searching for "${textOf(name)}"`,
  list_dir: ({ path }) => `Listing ${textOf(path) || 'home'}`,
  set_project: () => 'Opening project',
  open_folder: () => 'Opening folder',
  read_file: ({ path }) => `Reading ${textOf(path) || 'file'}`,
  write_file: ({ path }) => `Writing ${textOf(path) || 'file'}`,
  open_path: () => 'Opening on screen',
  run: ({ command }) => `Running: ${maskCmd(textOf(command)).slice(0, COMMAND_SHOWN)}`,
  list_files: () => 'Scanning files',
  vault_set: () => 'Securing credential',
  vault_get: () => 'Reading vault',
  vault_list: () => 'Listing vault',
  vault_delete: () => 'Deleting credential',
};

export function toolLabel(name: string, input: Fields): string {
  return `${Object.hasOwn(LABELS, name) ? LABELS[name as ToolName](input) : name}…`;
}
