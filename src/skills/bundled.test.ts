/*
 * Holds the folders under `skills` against the names that the application's code uses, then checks
 * each text's head and the shell command of the two review skills. The paths are relative, so the
 * tests must run from the folder that contains `skills`.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { cmdInvokes } from '../agents/commands.ts';
import { LOOP_TYPES } from '../loops/types.ts';
import { headOf } from './front-matter.ts';
import { ZUV_MANAGED_SKILLS, ZUV_SKILLS_DE_TERCEROS } from './origin.ts';

const textOf = (name: string) => readFileSync(`skills/${name}/SKILL.md`, 'utf8');

test('every skill that the application names comes with it, and reads well in the list', () => {
  const named = [...ZUV_MANAGED_SKILLS, ...ZUV_SKILLS_DE_TERCEROS, ...LOOP_TYPES.flatMap(({ skills }) => skills)];
  const names = readdirSync('skills');
  // Several lists may name the same skill, so the set drops repeats. A folder too many fails here
  // just as a missing one does.
  expect(names).toEqual([...new Set([...named, 'claude-review'])].sort());
  for (const name of names) {
    const { description, ...head } = headOf(textOf(name));
    const [icon, category] = [expect.stringMatching(/^\p{Emoji}[^\w\s]*$/u), expect.stringMatching(/^[A-Z][a-z]+$/)];
    expect(head, name).toEqual({ name, icon, category });
    expect(description, name).toMatch(/^[^:#"]{20,100}$/);
  }
  // It tells which of them an agent improves in vain.
  for (const name of ZUV_MANAGED_SKILLS) expect(textOf('skill-improver')).toContain(`\`${name}\``);
});

test.each(['codex', 'claude'])('the command of the %s review counts as its proof', (cli) => {
  // Without an `sh` block the command is undefined.
  const [, command] = /```sh\n([\s\S]+?)```/.exec(textOf(`${cli}-review`)) ?? [];
  expect(cmdInvokes(command, cli)).toBe(true);
});
