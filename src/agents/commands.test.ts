/*
 * `cmdInvokes` must find the program of each part of a command behind assignments and wrappers
 * such as `nohup`; `1A=b` is no assignment, so it counts as the program itself.
 */
import { expect, it } from 'vitest';
import { cmdInvokes } from './commands.ts';

it.each<[unknown, boolean]>([
  ['FOO=1 nohup /opt/bin/codex exec -', true],
  ['echo x | codex exec -', true],
  ['false || env A=b time command "codex" exec', true],
  ['cd a\n  codex', true],
  ['echo $(codex exec) `date`', true],
  ['which codex', false],
  ['rg codex src && cat codex.log', false],
  ['mycodex; codex.sh; 1A=b codex; TOOL=/bin/codex', false],
  [['codex'], false],
])('%j runs codex: %s', (command, expected) => {
  expect(cmdInvokes(command, 'codex')).toBe(expected);
});
