import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { sealEnvelope } from '../src/base/main/two-copy-envelope.ts';
import type { Conversation } from '../src/conversations/records.ts';
import { zuvPaths } from '../src/workspaces/main/index.ts';
import type { Workspace } from '../src/workspaces/records.ts';
import { chatFile } from './conversations.ts';
import { pointAtRoot } from './profile.ts';
import type { World } from './world.ts';

/** The chats that a workspace shows (null: an empty panel), by its name, which is also its id and its folder's. */
export type Spaces = Record<string, (string | null)[]>;

const layoutFile = ({ root }: World) => join(zuvPaths(root).data, 'ui-keys.json');

/** Leaves a world as a user left it who is signed in. A chat that no workspace shows belongs to the first. */
export function setDesk(world: World, spaces: Spaces, chats: Conversation[] = []): World {
  pointAtRoot(world);
  world.claude.signIn();
  const workspaces = Object.entries(spaces).map(([name, panels]) => {
    return { id: name, name, folder: join(world.root, name), panels, prompt: '' };
  });
  for (const folder of [zuvPaths(world.root).data, ...workspaces.map(({ folder }) => folder)]) {
    mkdirSync(folder, { recursive: true });
  }
  const folderOf = (id: string) => (workspaces.find(({ panels }) => panels.includes(id)) ?? workspaces[0])?.folder;
  chatFile(world).put(chats.map((chat) => ({ titleCustom: true, folder: folderOf(chat.id), ...chat })));
  const keys = { workspaces: JSON.stringify(workspaces), activeWorkspace: workspaces[0]?.id };
  writeFileSync(layoutFile(world), sealEnvelope(1, { keys, docId: 'desk' }));
  return world;
}

const storedLayout = (world: World) => JSON.parse(readFileSync(layoutFile(world), 'utf8'));

export const storedWorkspaces = (world: World): Workspace[] => JSON.parse(storedLayout(world).value.keys.workspaces);

export function storedSpaces(world: World): Spaces {
  return Object.fromEntries(storedWorkspaces(world).map(({ name, panels }) => [name, panels]));
}

/** Writes the layout as a sync client would, behind the application's back. */
export function rewriteLayout(world: World, workspaces: Partial<Workspace>[]): void {
  const { _zuvTgGen: gen, value } = storedLayout(world);
  value.keys.workspaces = JSON.stringify(workspaces);
  for (const ending of ['', '.bak']) writeFileSync(layoutFile(world) + ending, sealEnvelope(gen + 1, value));
}
