/*
 * Lays out two workspaces on disk, runs the real purge on one of them and compares whole file
 * trees with what should be left. `workspacesOf` holds the expected states, and `startPurge` wires
 * the purge to a context over the same world. Handing the returned `world` to another `startPurge`
 * goes on with the files the first one left, so a purge that was cut short can be followed into
 * the next start.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, vi } from 'vitest';
import { startedByAgents } from '../src/agents/main/processes/marked.ts';
import type { PurgeAnswer, PurgeOptions } from '../src/workspaces/channels.ts';
import { encodeProj } from '../src/workspaces/main/links/index.ts';
import type { DeletedRecords } from '../src/workspaces/main/ports.ts';
import { createWorkspacePurge } from '../src/workspaces/main/purge/index.ts';
import { testContext } from './context.ts';
import { NO_TURNS } from './crash/workspace-purge.ts';
import { type FileOperation, watchedFs } from './faults.ts';
import { type Files, put, treeOf } from './files.ts';
import { useRoot } from './profile.ts';
import { createWorld, type World } from './world.ts';

export const sessionId = (digit: number) => `${digit}`.repeat(36);

/** The name under which older versions linked a workspace. */
export const formerName = (cwd: string) => cwd.replace(/[/ .]/g, '-');

export const historyLine = (project: string) => `${JSON.stringify({ display: 'hola', project })}\n`;

/** The workspace "my_app", linked by an older version, and the neighbour "my_app2", which must stay. */
export function workspacesOf({ home, root, profile }: World) {
  const folder = join(root, 'my_app');
  // Its path begins with the whole path of `folder`, so a purge that compared paths by prefix
  // alone would take the neighbour too.
  const neighbour = `${folder}2`;
  const claude = join(home, '.claude');
  const trash = join(root, '.zuv/papelera-espacios');
  // `out` points from the doomed workspace to the neighbour: a deletion that followed it would
  // remove the neighbour's files, and `expectAtRest` would notice.
  const files: Files = { [`.zuv/${sessionId(1)}.jsonl`]: 'linked', out: `-> ${neighbour}` };
  const neighbourFiles: Files = { [`.zuv/${sessionId(3)}.jsonl`]: 'theirs' };
  const cliAfter: Files = {
    [`projects/${encodeProj(neighbour)}`]: `-> ${neighbour}/.zuv`,
    [`todos/${sessionId(3)}-agent.json`]: 'theirs',
    'history.jsonl': historyLine(neighbour),
  };
  // What belongs to `folder` is laid over what must survive. Session 1 is known from the
  // workspace's own folder and session 2 only from the one under `projects`, yet traces of both
  // have to go, while session 3 stays. The later `history.jsonl` replaces the spread one, so it
  // holds both lines before the purge and the neighbour's alone after it.
  const cliBefore: Files = {
    ...cliAfter,
    [`projects/${formerName(folder)}`]: `-> ${folder}/.zuv`,
    [`projects/${encodeProj(folder)}/${sessionId(2)}.jsonl`]: 'in the home folder',
    [`file-history/${sessionId(1)}`]: 'ours',
    [`todos/${sessionId(2)}-agent.json`]: 'ours',
    'history.jsonl': historyLine(folder) + historyLine(neighbour),
  };
  // A journal that was never written counts as an empty one, so both cases read as `[]{}` when
  // nothing is pending.
  const journal = (name: string, empty: string) =>
    existsSync(join(profile, name)) ? readFileSync(join(profile, name), 'utf8') : empty;
  const journals = () => journal('ws-purgadas.json', '[]') + journal('ws-purgas-motor.json', '{}');

  function expectAtRest(ownFiles: Files, cli: Files): void {
    expect([treeOf(folder), treeOf(claude), treeOf(neighbour)]).toEqual([ownFiles, cli, neighbourFiles]);
    expect([treeOf(trash), journals()]).toEqual([{}, '[]{}']);
  }

  return {
    folder,
    neighbour,
    claude,
    trash,
    files,
    cliBefore,
    cliAfter,
    journals,
    create() {
      put(folder, files);
      put(neighbour, neighbourFiles);
      put(claude, cliBefore);
    },
    expectUntouched: () => expectAtRest(files, cliBefore),
    expectPurged() {
      expectAtRest({}, cliAfter);
      // The tree of a folder that is there but empty could also be `{}`, so its absence is checked
      // separately.
      expect(existsSync(folder)).toBe(false);
    },
  };
}

/** A new start of the purge. Without a world, it makes one that holds the two workspaces. */
export function startPurge({
  world = undefined as World | undefined,
  turns = NO_TURNS,
  see = (_: FileOperation): void => {},
} = {}) {
  const context = testContext({ world: world ?? createWorld(), services: { fs: watchedFs(see) } });
  useRoot(context);
  const workspaces = workspacesOf(context.world);
  // A world that was passed in keeps its files as they are; creating them again would undo what an
  // earlier start had already deleted.
  if (!world) workspaces.create();
  const records = {
    unlist: vi.fn<DeletedRecords['unlist']>(() => []),
    deleteChats: vi.fn(() => ({ ok: true })),
    chatsSaved: vi.fn(async () => true),
  };
  const purge = createWorkspacePurge(context, turns, startedByAgents, records);
  purge.register();
  context.registry.handle('conv:delete-folder', records.deleteChats as never);
  /** Deletes the workspace's folder. Without options it does as the page: once the files are gone, the chats follow. */
  async function ask(options?: PurgeOptions, folder = workspaces.folder): Promise<PurgeAnswer> {
    const answer = (await context.invoke('ws:purge', folder, options)) as PurgeAnswer;
    // A refused purge leaves the chats alone. With any options, even an empty object, the test has
    // to send this second call itself.
    if (answer.ok && !options) await context.invoke('conv:delete-folder', folder);
    return answer;
  }
  return { ...workspaces, ...purge, context, world: context.world, records, ask };
}
