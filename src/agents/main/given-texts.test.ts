import { execFileSync } from 'node:child_process';
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { put } from '../../../test/files.ts';
import { createWorld } from '../../../test/world.ts';
import { ANY_DIRECTIVE } from '../directives.ts';
import { readGivenTexts } from './given-texts.ts';

function open() {
  const world = createWorld();
  const { services } = testContext({ world });
  const folder = join(world.folder, 'repository/package');
  const told: string[] = [];
  const read = () =>
    readGivenTexts(services, folder, {
      given: (text) => told.push(text.trim()),
      unsearched: (kind) => told.push(kind),
    });
  return { world, folder, told, read };
}

test('what an agent is given is read where its program finds it, each text once', async () => {
  const { world, folder, told, read } = open();
  put(folder, {
    '../CLAUDE.md': 'around it',
    'CLAUDE.md': 'its own, with @docs/a\\ b.md. And *@docs/c.md*, @nothing.md',
    'docs/a b.md': 'imported, with @../CLAUDE.md and @../../CLAUDE.md',
    'docs/c.md': 'also imported',
    '.claude/rules/deep/rule.md': 'a rule',
    '.claude/rules/deep/data.json': 'no rule',
    '.claude/skills/one/SKILL.md': 'a skill',
    '.claude/skills/one/more.md': 'read by a tool',
  });
  put(world.home, { '.claude/CLAUDE.md': 'the user’s' });
  mkdirSync(join(folder, '.agents'));
  symlinkSync('../.claude/skills', join(folder, '.agents/skills'));
  await read();
  expect(told.map((text) => text.split(', with')[0])).toEqual([
    ...['its own', 'imported', 'around it', 'also imported', 'a rule', 'a skill', 'the user’s'],
  ]);
});

test('no long way to a file hides what that imports', async () => {
  const { folder, told, read } = open();
  const chain = Array.from('abcde', (name, at) => [`${name}.md`, `@${'bcde'[at] ?? 'last'}.md`]);
  put(folder, { 'CLAUDE.md': '@a.md @e.md', ...Object.fromEntries(chain), 'last.md': 'the order' });
  await read();
  expect(told).toContain('the order');
});

test('a repository that never ends holds up no turn, and none of its directives counts', async () => {
  const { folder, told, read } = open();
  const rules = join(folder, '.claude/rules');
  mkdirSync(rules, { recursive: true });
  for (const name of 'abcdefgh') symlinkSync('.', join(rules, name));
  execFileSync('mkfifo', [join(folder, 'CLAUDE.md')]);
  symlinkSync('/dev/zero', join(folder, 'AGENTS.md'));
  await read();
  expect(new Set(told)).toEqual(new Set([ANY_DIRECTIVE]));
});

test('nor does a name of a file that never ends', async () => {
  const { folder, told, read } = open();
  put(folder, { 'CLAUDE.md': `the order, with @${'!'.repeat(500_000)}a` });
  await read();
  expect(told).toHaveLength(1);
});
