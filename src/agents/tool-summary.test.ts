/*
 * Checks the line shown for a tool call against a table of names and inputs, among them odd ones:
 * no input, a number for a path, a blank command.
 */
import { expect, it } from 'vitest';
import { toolSummary } from './tool-summary.ts';

// In the `exec` row, 54 characters and six dots fill the limit of 60, so the long word is masked
// before the text is cut.
it.each<[string, unknown, string]>([
  ['TodoWrite', {}, 'Planning the steps'],
  ['WebSearch', {}, 'Searching the web'],
  ['mcp__files__read', { file_path: 7, path: '/a/docs/' }, 'Reading docs'],
  ['Read', null, 'Reading files'],
  ['NotebookEdit', { notebook_path: '/a/b.ipynb' }, 'Editing b.ipynb'],
  ['Write', {}, 'Writing code'],
  ['ToolSearch', {}, 'Searching the project'],
  ['web_search', {}, 'Using web_search'],
  ['Bash', { command: 'which Codex' }, 'Consulting ChatGPT'],
  ['Bash', { command: ' \n' }, 'Running a command'],
  ['shell', { command: ' cd a &&\n  TOKEN="a b" make ' }, 'Running: cd a && TOKEN="••••••" make'],
  ['exec', { command: `${'ab '.repeat(18)}${'k'.repeat(40)} more` }, `Running: ${'ab '.repeat(18)}••••••`],
  ['Agent', {}, 'Delegating to a helper'],
  ['Skill', {}, 'Using a skill'],
  ['', undefined, 'Using a tool'],
])('%s with %j', (tool, input, expected) => {
  expect(toolSummary(tool, input)).toBe(expected);
});
