// Which workspace an agent means. It writes the name, or the folder where several have that name.
import { beginningOf } from '../../base/prose.ts';
import { plain } from '../../plans/objective/letters.ts';
import type { Workspace } from '../../workspaces/records.ts';
import { called } from './targets.ts';

type Named = Pick<Workspace, 'name' | 'folder'>;

export type CalledWorkspace<One extends Named> = { workspace: One } | { refusal: string };

/** How much of the choices a refusal names. */
const CHOICES_MAX = 400;

const keyOf = (name: string) => plain(name.trim());

const pathOf = (folder: string) => keyOf(folder).replace(/\\/g, '/').replace(/\/+$/, '');

const listOf = (names: readonly string[]) => beginningOf(names.map(called).join(', '), CHOICES_MAX);

/**
 * The one workspace with this name, or else with this folder or the end of its path. A name that differs by case or
 * accents alone is a match, but gives way to one that is written so. Which of several is meant is never guessed.
 */
export function workspaceCalled<One extends Named>(workspaces: readonly One[], wished: string): CalledWorkspace<One> {
  const [key, path] = [keyOf(wished), pathOf(wished)];
  const isMeant: ((workspace: One) => boolean)[] = [
    ({ name }) => name === wished,
    ({ name }) => key !== '' && keyOf(name) === key,
    ({ folder }) => path !== '' && `/${pathOf(folder ?? '')}`.endsWith(`/${path}`),
  ];
  const found = isMeant.map((fits) => workspaces.filter(fits)).find(({ length }) => length > 0) ?? [];
  const [workspace, ...others] = found;
  if (!workspace) {
    const names = listOf([...new Set(workspaces.map(({ name }) => name))]);
    return { refusal: `there is no workspace ${called(wished)}, only ${names}` };
  }
  if (others.length === 0) return { workspace };
  const choices = listOf(found.map(({ name, folder }) => folder ?? name));
  return { refusal: `several workspaces are called ${called(wished)}: name one by its folder, ${choices}` };
}
