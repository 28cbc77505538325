// Which workspace an agent means. It writes the name, or the folder where several have that name.
import { plain } from '../../plans/objective/letters.ts';
import type { Workspace } from '../../workspaces/records.ts';
import type { Refusal } from './refusals.ts';
import { type Kind, meant } from './targets.ts';

type Named = Pick<Workspace, 'name' | 'folder'>;

export type CalledWorkspace<One extends Named> = { workspace: One } | Refusal;

const pathOf = (folder: string) => plain(folder.trim()).replace(/\\/g, '/').replace(/\/+$/, '');

const KIND: Kind<Named> = {
  words: ['workspace', 'workspaces'],
  inSpanish: ['ningún espacio', 'espacios'],
  nameOf: ({ name }) => name,
  mark: 'folder',
  markOf: ({ name, folder }) => folder ?? name,
  // The end of its path is enough.
  hasMark: ({ folder }, wished) => pathOf(wished) !== '' && `/${pathOf(folder ?? '')}`.endsWith(`/${pathOf(wished)}`),
};

/** The one workspace with this name, or else with this folder. */
export function workspaceCalled<One extends Named>(workspaces: readonly One[], wished: string): CalledWorkspace<One> {
  const found = meant(workspaces, wished, KIND as Kind<One>);
  return 'refusal' in found ? found : { workspace: found.one };
}
