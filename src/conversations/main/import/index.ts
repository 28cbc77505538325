// Reads the chats of other tools for the page, which makes conversations and workspaces of them.
import type { MainContext } from '../../../bridge/main/context.ts';
import { type ImportPorts, importAssets } from './assets.ts';
import { readProjects, scanProjects } from './claude-projects.ts';
import { readCursorComposers } from './cursor.ts';

export type { ImportPorts } from './assets.ts';

/**
 * The declared types do not bind what arrives at run time. Anything but an array counts as nothing
 * asked for; the elements are not checked.
 */
const listOf = (names: string[] | undefined) => (Array.isArray(names) ? names : []);

export function registerImport({ services, registry }: MainContext, ports: ImportPorts): void {
  registry.handle('import:scan', async () => {
    const projects = await scanProjects(services);
    return { available: projects.length > 0, projects };
  });
  registry.handle('import:run', async (request) => ({
    ok: true,
    projects: await readProjects(services, listOf(request?.folders)),
  }));
  registry.handle('import:assets', (request) => importAssets(services.fs, ports, request?.source, request?.target));
  // Sends only the number of messages, although the texts had to be read to count them.
  registry.handle('cursor:scan', async () => {
    const chats = await readCursorComposers(services);
    return chats.map(({ id, name, messages }) => ({ id, name, msgs: messages.length }));
  });
  // Reads the databases again, as nothing is kept from the scan. Ids that are gone by then are
  // left out, and the newest chat still comes first.
  registry.handle('cursor:import', async (ids) => {
    const wanted = new Set(listOf(ids));
    return (await readCursorComposers(services)).filter(({ id }) => wanted.has(id));
  });
}
