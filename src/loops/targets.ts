// Which loops an agent means, by what it writes in a directive.
import type { Fields } from '../base/json.ts';
import { withoutTrailingSlashes } from '../base/paths.ts';
import { APP_NAME } from '../base/product.ts';
import { saidIn } from '../outcome/directives/directive.ts';
import type { Refusal } from '../outcome/directives/refusals.ts';
import { called, isCalled, type Kind, meant } from '../outcome/directives/targets.ts';
import { workspaceCalled } from '../outcome/directives/workspaces.ts';
import { GLOBAL } from '../turns/context/features.ts';
import type { Workspace } from '../workspaces/records.ts';
import type { Loop } from './records.ts';

/** The folder of a workspace, empty for the loops that belong to none. Null stands for all loops. */
export type Scope = string | null;

export const isInScope = ({ folder }: Pick<Loop, 'folder'>, scope: Scope): boolean =>
  scope === null || withoutTrailingSlashes(folder ?? '') === withoutTrailingSlashes(scope);

const NOT_HERE: Refusal = {
  refusal: 'this chat reaches only the loops of its own workspace',
  told: `es de otro espacio. Pídelo en un chat de allí, o a ${APP_NAME}.`,
};

/** The scope that a chat means which reaches `own`, and names a workspace or none. */
export function scopeCalled(workspaces: readonly Workspace[], own: Scope, wished: string | undefined): Scope | Refusal {
  if (!wished) return own;
  const isGlobal = isCalled(GLOBAL, wished) && !workspaces.some(({ name }) => isCalled(name, wished));
  if (isGlobal && !own) return '';
  if (own !== null) {
    const ones = workspaces.filter(({ folder = null }) => isInScope({ folder }, own));
    const isOwn = ones.some((one) => 'workspace' in workspaceCalled([one], wished));
    return isOwn ? own : NOT_HERE;
  }
  // Several workspaces may lie on one folder, and share its loops.
  const there = workspaces.find(({ folder }) => folder && isInScope({ folder }, wished));
  if (there?.folder) return there.folder;
  const found = workspaceCalled(workspaces, wished);
  return 'workspace' in found ? (found.workspace.folder ?? '') : found;
}

/** The id in a mark. An agent may copy all of it. */
const idIn = (mark: string) => mark.trim().split(/[\s(:]/, 1)[0];

const KIND: Kind<Loop> = {
  words: ['loop', 'loops'],
  inSpanish: ['ningún bucle', 'bucles'],
  nameOf: ({ name }) => name,
  mark: '"id"',
  // Nobody knows a loop by its id alone.
  markOf: ({ id, folder, task }) => `${id} (${folder?.split('/').slice(-2).join('/') ?? 'of no workspace'}): ${task}`,
  hasMark: ({ id }, wished) => id === idIn(wished),
};

/** The one with this name. Case and accents tell none from another: an agent writes a name as its user did. */
const named = (loops: readonly Loop[], written: string) =>
  meant(loops, written, { ...KIND, nameOf: ({ name }) => (written && isCalled(name, written) ? written : name) });

const withId = (loops: readonly Loop[], id: string) =>
  meant(
    loops.filter((loop) => KIND.hasMark(loop, id)),
    id,
    KIND,
  );

/** The one of these loops that a directive names, and how it calls it. */
export function loopCalled(loops: readonly Loop[], payload: Fields): { loop: Loop; name: string } | Refusal {
  const id = saidIn(payload.id);
  const written = saidIn(payload.name) ?? '';
  const found = id ? withId(loops, id) : named(loops, written);
  if ('refusal' in found) return found;
  const loop = found.one;
  // A name that nobody has any more does no harm.
  const others = written && !isCalled(loop.name, written) && loops.some(({ name }) => isCalled(name, written));
  if (others) {
    return {
      refusal: `that id belongs to the loop ${called(loop.name)}, and ${called(written)} is another`,
      told: `no sé si es ${called(loop.name)} o ${called(written)}. Dime cuál.`,
    };
  }
  return { loop, name: id ? loop.name : written };
}
