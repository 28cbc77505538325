// A repository that others share, some of whom have the application and some not: none of them may notice it.
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { MODELS } from '../../../test/agent-work.ts';
import { answered } from '../../../test/at-desk.ts';
import { setDesk, storedWorkspaces } from '../../../test/desk.ts';
import { type Files, put } from '../../../test/files.ts';
import { git } from '../../../test/git.ts';
import { startHeadless } from '../../../test/headless.ts';
import { openLoops, storedLoop } from '../../../test/loops.ts';
import { createWorld } from '../../../test/world.ts';

const FORMER_RULES = `# Telvano: lo que guardan aquí los agentes puede contener contraseñas. Solo esto se comparte.
/*
!/loops.json
!/prompts/
!/skills/
`;

/** What an earlier version has left in a working tree. */
const LEFT = {
  'PROMPT.md': '-> CLAUDE.md',
  '.zuv/.gitignore': FORMER_RULES,
  '.zuv/loops.json': JSON.stringify([storedLoop({ agentPlan: { workers: 1, reviewers: 1, why: '' } })]),
};

/** An agent's own name for the file that holds its instructions. */
const toldOf = (name: string, text: string) => expect.stringContaining(`${name})\n${text}`);

/** A repository with a clone of a colleague's, who has no such application, and one that is a workspace here. */
async function openShared(files: Files) {
  const world = setDesk(createWorld(), { app: ['a', 'b'] }, [
    { ...answered('a'), model: MODELS.claude },
    { ...answered('b'), model: MODELS.codex },
  ]);
  world.codex.signIn();
  const [source, theirs, app] = [join(world.folder, 'team.git'), join(world.folder, 'theirs'), join(world.root, 'app')];
  git(world.folder, 'init', '-q', '--bare', source);
  git(world.folder, 'clone', '-q', source, theirs);
  const publish = (changes: Files) => {
    put(theirs, changes);
    git(theirs, 'add', '-A');
    git(theirs, 'commit', '-qm', 'x');
    git(theirs, 'push', '-q', 'origin', 'HEAD');
  };
  publish(files);
  git(world.root, 'clone', '-q', source, 'app');
  put(app, LEFT);
  // The application finds none.
  writeFileSync(join(world.folder, 'bin/git'), '#!/bin/sh\nexit 127\n', { mode: 0o755 });
  const started = await startHeadless(world);
  onTestFinished(started.context.agents.processes.killAllRuns);
  const { api, openChat } = started;
  const link = (...folders: string[]) => api.linkProjects([app, ...folders]);
  await api.wsMeet(storedWorkspaces(world));
  await api.wsDecide(['app'], true);
  await link();

  const { loopsLoad, loopsSave } = api;
  const { LOOPS, passes, asked } = await openLoops({ folders: [app], api: { loopsLoad, loopsSave } });

  return {
    world,
    app,
    theirs,
    publish,
    link,
    changes: (folder = app) => git(folder, 'status', '--porcelain'),
    /** Has an agent answer, and tells what it was told. */
    async ask(house: 'claude' | 'codex') {
      const { write, texts, host } = await openChat(house === 'claude' ? 'a' : 'b');
      host.folder = () => app;
      const before = texts().length;
      await write('Hola');
      await expect.poll(() => texts().slice(before), { timeout: 20_000 }).toEqual(['Hola', 'Done.']);
      const { rules = '', stdin = '', cwd } = world[house].runs('turn').at(-1) ?? {};
      expect(cwd).toBe(app);
      return rules + stdin;
    },
    /** Lets the workspace's loop work once, and store what it did. */
    async loop() {
      const [loop] = LOOPS;
      if (!loop) throw new Error('No loop');
      const passing = passes.runLoop(loop, true);
      for (const answer of ['Hecho', 'VEREDICTO: BIEN']) {
        await expect.poll(() => asked.length).toBeGreaterThan(0);
        await asked.pop()?.answer(answer);
      }
      await passing;
    },
  };
}

test("a team's repository stays as it is while agents and loops work there, and takes every change of the team", async () => {
  const { app, theirs, world, publish, link, changes, ask, loop } = await openShared({
    'CLAUDE.md': 'Usa tabuladores.',
    'src/a': '1',
  });
  await loop();
  expect(await ask('codex')).toEqual(toldOf('CLAUDE.md', 'Usa tabuladores.'));
  // It reads that file by itself.
  expect(await ask('claude')).not.toContain('Usa tabuladores.');
  expect(changes()).toEqual([]);

  // A colleague has such an application, too.
  git(theirs, 'mv', 'CLAUDE.md', 'PROMPT.md');
  publish({ '.zuv/prompts/deploy.md': 'Sube' });
  git(app, 'pull', '-q');
  await link();
  expect(await ask('codex')).toEqual(toldOf('PROMPT.md', 'Usa tabuladores.'));

  git(app, 'checkout', '-q', '-b', 'before', 'HEAD~1');
  await link();
  expect(await ask('codex')).toEqual(toldOf('CLAUDE.md', 'Usa tabuladores.'));
  put(app, { 'src/a': '2' });
  git(app, 'commit', '-qam', 'x');
  git(app, 'rebase', '-q', '@{-1}');
  const tree = join(world.root, 'tree');
  git(app, 'worktree', 'add', '-q', tree, 'HEAD~2');
  await link(tree);
  git(tree, 'checkout', '-q', '--detach', 'before');
  git(app, 'clean', '-fdxq');
  await loop();
  await expect.poll(() => existsSync(join(app, '.zuv/loops.json'))).toBe(true);
  expect([changes(), changes(tree)]).toEqual([[], []]);
});
