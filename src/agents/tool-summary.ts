/*
 * Turns a tool call into the one line that the user reads. The lower-cased name goes through tests
 * of which the first match wins, and file and command calls then take a detail from the input.
 * Without that detail a fixed phrase stands in.
 */
import { recordOf, textOf } from '../base/json.ts';
import { withoutTrailingSlashes } from '../base/paths.ts';
import { shownCommand } from './masking.ts';

const COMMAND_SHOWN = 60;

function fileSummary(verb: string, input: unknown): string {
  const { file_path, path, notebook_path } = recordOf(input);
  const file = withoutTrailingSlashes(textOf(file_path) || textOf(path) || textOf(notebook_path));
  // "/a/docs/" gives "docs"; a path without a slash stays whole, as -1 + 1 is 0.
  return file && `${verb} ${file.slice(file.lastIndexOf('/') + 1)}`;
}

function commandSummary(input: unknown): string {
  const command = textOf(recordOf(input).command);
  if (/\bcodex\b/i.test(command)) return 'Consulting ChatGPT';
  const shown = shownCommand(command, COMMAND_SHOWN);
  return shown ? `Running: ${shown}` : 'Running a command';
}

/** What the user reads while an agent makes this tool call. */
export function toolSummary(tool: string, input: unknown): string {
  const name = tool.toLowerCase();
  if (name.includes('todowrite')) return 'Planning the steps';
  if (/webfetch|websearch|^fetch$/.test(name)) return 'Searching the web';
  if (name.endsWith('read')) return fileSummary('Reading', input) || 'Reading files';
  if (/edit|write/.test(name)) return fileSummary('Editing', input) || 'Writing code';
  if (/glob|grep/.test(name) || (name.includes('search') && !name.includes('web'))) return 'Searching the project';
  if (/bash|shell|exec/.test(name)) return commandSummary(input);
  if (/task|agent/.test(name)) return 'Delegating to a helper';
  if (name.includes('skill')) return 'Using a skill';
  return tool ? `Using ${tool}` : 'Using a tool';
}
